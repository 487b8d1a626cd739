/*
 * Trains an engine on a clone of the session and moves the clone into the caller's pointer as the
 * very last step. The clone's ranges and statistics are prepared before the engine is built from
 * it. The report is also made from the clone, so that an exception there still leaves the old
 * session in use.
 */
#include "classification/sessions/training.h"

namespace Classification {
namespace {

std::vector<ClassReport> ReportClasses(const Session& session,
                                       std::span<const uint32_t> supportVectorCounts = {}) {
  std::vector<ClassReport> reports;
  for (const ClassRecord& record : session.classes())
    reports.push_back({record.name, session.LargestDeviation(record), record.count, 0});
  // Counts go by class index, so there may be fewer of them than classes but not more. Classes
  // without one keep 0.
  for (size_t i = 0; i < supportVectorCounts.size(); ++i)
    reports[i].supportVectorCount = supportVectorCounts[i];
  return reports;
}

}  // namespace

TrainingReport TrainKNN(std::unique_ptr<Session>& session, const KNNOptions& options) {
  std::unique_ptr<Session> trained = session->Clone();
  // The engine refuses any other metric.
  const bool known = options.metric <= OVRA_METRIC_EUCLIDEAN;
  trained->PrepareTraining(known ? DistanceMetricFromCode(options.metric) : DistanceMetric::kNone);
  const auto engine = std::make_shared<KNN>(*trained, options);
  trained->SetEngine(engine);
  TrainingReport report{ReportClasses(*trained), engine->ClassDistanceTable(*trained)};
  session = std::move(trained);
  return report;
}

TrainingReport TrainSVM(std::unique_ptr<Session>& session, const SVMOptions& options,
                        const SVMKernelOptions& kernel) {
  // Refuses a classify-only session before anything is copied.
  session->CheckNotCompacted();
  std::unique_ptr<Session> trained = session->Clone();
  trained->PrepareTraining(DistanceMetric::kNone);
  const auto engine = std::make_shared<SVM>(*trained, options, kernel);
  trained->SetEngine(engine);
  TrainingReport report{ReportClasses(*trained, engine->SupportVectorCounts(*trained)),
                        engine->PairScoreTable(*trained)};
  session = std::move(trained);
  return report;
}

}  // namespace Classification
