// The stored forms of a template. Features are never stored: a load makes them anew, from the
// stored curves or from the image that carries the template.
#include "geometricmatching/matching/template_model.h"
#include "geometricmatching/models/templates.h"
#include "geometricmatching/scoring/stored_points.h"
#include "patternmatching/store/extra_info.h"

namespace GeometricMatching {
namespace {

using Scope = PropertyExchangeVersionScope;

constexpr int32_t kModelVersion = 0x71010, kWithSamples = 0x71011, kCurvesVersion = 0x80000;

// An absent curve is one without points.
void ExchangeModelCurveEntry(PropertyExchange& exchange, ModelCurve& curve) {
  bool present = !curve.points.empty();
  exchange(present);
  if (!present) return;
  double length = PolylineLength(curve.points);
  exchange(curve.closed, curve.points, length);
}

void ExchangeCurves(PropertyExchange& exchange, ImageTemplateModelData& model) {
  const Scope scope(exchange, kCurvesVersion, kDataTooNew);
  std::vector<ModelCurve>& curves = model.features.curves;
  for (size_t i = 0, count = Lumeno::ExchangeCount(exchange, curves.size()); i < count; ++i)
    ExchangeModelCurveEntry(exchange, exchange.IsLoading() ? curves.emplace_back() : curves[i]);
  exchange(model.curveSignature, model.templateSize);
}

// Neighbouring points of a traced curve come from neighbouring pixels, and have moved onto the edge
// by a pixel or two. Only the two ends of a nearly closed curve may lie further apart, and become
// neighbours where a mask cuts it open elsewhere. Points that jump about would each make lines and
// corners of their own.
bool JumpsAbout(const ModelCurve& curve) {
  constexpr double kLongestStep = 8;
  int jumps = 0;
  for (size_t i = 1; i < curve.points.size(); ++i)
    jumps += PointLength(curve.points[i] - curve.points[i - 1]) > kLongestStep;
  return jumps > 1;
}

void CheckLoadedCurves(const ImageTemplateModelData& model) {
  constexpr double kMargin = 8;
  const auto [width, height] = model.templateSize;
  RequireSound(width >= 1 && height >= 1 && IsNear(width) && IsNear(height) &&
               width * height <= INT32_MAX);
  for (const ModelCurve& curve : model.features.curves) {
    for (const auto [x, y] : curve.points)
      RequireSound(x >= -kMargin && y >= -kMargin && x <= width + kMargin && y <= height + kMargin);
    RequireSound(!JumpsAbout(curve));
  }
}

void ExchangeSamples(PropertyExchange& exchange, std::optional<TemplateSamples>& stored) {
  TemplateSamples none;
  TemplateSamples& samples = exchange.IsLoading() ? stored.emplace() : stored ? *stored : none;
  exchange(samples.points, samples.values);
  RequireSound(samples.points.size() == samples.values.size() &&
               std::ranges::all_of(samples.values, IsNear));
}

void ExchangeModelData(PropertyExchange& exchange, ImageTemplateModelData& model, bool withCurves) {
  const Scope scope(exchange, kWithSamples, kDataTooNew);
  ExchangeOptions(exchange, model.learnOptions.block);
  if (withCurves) {
    ExchangeCurves(exchange, model);
  } else {
    ThrowIfError(DoImagePropertyExchange(model.mask, exchange));
  }
  exchange(model.originOffset);
  if (exchange.IsVersionAtLeast(kWithSamples)) ExchangeSamples(exchange, model.samples);
}

// `image` is read only when the form without curves is loaded.
void ExchangeModel(PropertyExchange& exchange, SharedTemplateModel& model, bool withCurves,
                   const GRImage_struct* image) {
  const Scope scope(exchange, kModelVersion, kDataTooNew);
  bool hasData = true;
  exchange(hasData);
  RequireSound(hasData);
  if (!exchange.IsLoading())
    return ExchangeModelData(exchange, const_cast<ImageTemplateModelData&>(*model->data),
                             withCurves);

  auto data = std::make_unique<ImageTemplateModelData>();
  ExchangeModelData(exchange, *data, withCurves);
  if (withCurves) {
    CheckLoadedCurves(*data);
    data->RebuildFeatures();
  } else {
    ThrowUnless(image, kNotAnImage);
    data->Build(image);
  }
  model = std::make_shared<const TemplateModel>(std::move(data));
}

}  // namespace

void ExchangeTemplateModelWithCurves(PropertyExchange& exchange, SharedTemplateModel& model) {
  bool present = model != nullptr;
  exchange(present);
  if (present) return ExchangeModel(exchange, model, /*withCurves=*/true, nullptr);
  model = nullptr;
}

}  // namespace GeometricMatching

Status PatternMatching::ExchangeStoredTemplateModel(PropertyExchange& exchange,
                                                    SharedTemplateModel& model,
                                                    const GRImage_struct* image) {
  return StatusOf(
      [&] { GeometricMatching::ExchangeModel(exchange, model, /*withCurves=*/false, image); });
}
