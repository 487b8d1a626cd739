/*
 * Sets the classifiers beside LIBSVM and OpenCV on the same data, and tries the particle
 * classifier on drawn silhouettes. The loaders turn letters and digits into labelled vectors,
 * split into training and trial samples. Each comparison trains both sides on the first part, lets
 * them name the second, and prints times and the share of right answers. Answers are kept as
 * strings with one character for each trial sample, so every label must be a single character.
 */
#include <dlfcn.h>
#include <libsvm/svm.h>

#include <fstream>
#include <opencv2/ml.hpp>
#include <sstream>

#include "ovra/particle_classifier.h"
#include "testing/classifiers.h"
#include "testing/peer.h"

namespace {

struct DataSet {
  std::string name;
  LabelledVectors training, trial;
  double gamma;
};

// Rows from 16000 on are the trial, so a trainingCount of at most 16000 keeps the two sets apart.
DataSet Letters(size_t trainingCount) {
  DataSet set{"letters", {}, {}, 3};
  std::ifstream file(PhotographPath("letter-recognition.data"));
  size_t row = 0;
  for (std::string line; std::getline(file, line); ++row) {
    LabelledVector sample{line.substr(0, 1), {}};
    std::istringstream fields(line.substr(1));
    char comma;
    // Each round takes a comma and a number, and the loop ends when the line has no more. A line
    // "T,2,8" gives the label T and the features 2 / 15 and 8 / 15.
    for (int value; fields >> comma >> value;) sample.features.push_back(value / 15.0);
    if (row < trainingCount) set.training.push_back(sample);
    if (row >= 16000) set.trial.push_back(sample);
  }
  return set;
}

// One large problem, whose columns overflow the cache.
DataSet HalvesOfTheAlphabet() {
  DataSet set = Letters(8000);
  set.name = "halves";
  for (LabelledVectors* samples : {&set.training, &set.trial}) {
    // Labels up to "M" become "A" and the others "N". The comparison reads the old label before
    // the assignment replaces it.
    for (LabelledVector& sample : *samples) sample.label[0] = sample.label < "N" ? 'A' : 'N';
  }
  return set;
}

// Cells of 20 pixels, five rows of each digit.
DataSet Digits() {
  DataSet set{"digits", {}, {}, 0.03};
  const TestImage sheet = Photograph("digits.png");
  for (int cell = 0; cell < 5000; ++cell) {
    // The sheet has 100 cells in a row, so 500 cells make the five rows of a digit. Cell 1234 is a
    // 2 in column 34 of row 12, and its pixels start at x = 680, y = 240.
    LabelledVector sample{std::to_string(cell / 500), {}};
    for (int i = 0; i < 400; ++i) {
      const uint8_t grey = sheet.at<PixelU8>(cell % 100 * 20 + i % 20, cell / 100 * 20 + i / 20);
      sample.features.push_back(grey / 255.0);
    }
    // The split is by columns: the first 20 train and the last 20 are the trial, 1000 cells each
    // with all digits equally often. The columns between are not used.
    if (cell % 100 < 20) set.training.push_back(sample);
    if (cell % 100 >= 80) set.trial.push_back(sample);
  }
  return set;
}

// It has no pkg-config file.
#define LIBSVM(function) \
  reinterpret_cast<decltype(&function)>(dlsym(dlopen("libsvm.so", RTLD_NOW), #function))

// Samples in the sparse form that LIBSVM reads: nodes of an index counted from 1 and a value,
// without the zeros, and closed by the index -1. The features 0, 0.5 become {2, 0.5}, {-1, 0}.
// `rows` points into `nodes`, so a copy of this object would still point into the nodes of the
// first.
struct SparseRows {
  explicit SparseRows(const LabelledVectors& samples) {
    for (const auto& [label, features] : samples) {
      std::vector<svm_node>& row = nodes.emplace_back();
      for (size_t i = 0; i < features.size(); ++i) {
        if (features[i] != 0) row.push_back({int(i + 1), features[i]});
      }
      row.push_back({-1, 0});
      // The pointer is taken only once the row is complete, since push_back may move its buffer.
      // Growth of `nodes` itself moves the inner vectors but leaves their buffers in place.
      rows.push_back(row.data());
      // The character code serves as the number of the class, and the prediction is cast back to a
      // character.
      labels.push_back(label[0]);
    }
  }

  std::vector<std::vector<svm_node>> nodes;
  std::vector<svm_node*> rows;
  std::vector<double> labels;
};

std::string Answers(const OwnedSession& session, const LabelledVectors& samples) {
  std::string answers;
  for (const LabelledVector& s : samples) answers += ClassifyVector(session, s.features)->className;
  return answers;
}

// Compares position by position, so b must be at least as long as a. "ABCA" and "ABDA" agree in 3
// of 4 places, which gives 75.
double PercentEqual(std::string_view a, std::string_view b) {
  const int equal =
      std::inner_product(a.begin(), a.end(), b.begin(), 0, std::plus(), std::equal_to());
  return 100.0 * equal / double(a.size());
}

std::string Labels(const LabelledVectors& samples) {
  std::string labels;
  for (const LabelledVector& sample : samples) labels += sample.label;
  return labels;
}

// The two libraries break a tie of votes by different rules.
bool EndsInTie(const svm_model* model, const svm_node* row) {
  const int classes = LIBSVM(svm_get_nr_class)(model);
  // One decision for each pair of classes: 26 classes have 325.
  std::vector<double> decisions(classes * (classes - 1) / 2);
  LIBSVM(svm_predict_values)(model, row, decisions.data());
  std::vector<int> votes(classes);
  for (int i = 0, pair = 0; i < classes; ++i) {
    // The pairs come in the order 0-1, 0-2 and so on up to the last two classes, and a positive
    // decision is a vote for the first of the pair.
    for (int j = i + 1; j < classes; ++j) ++votes[decisions[pair++] > 0 ? i : j];
  }
  return std::ranges::count(votes, std::ranges::max(votes)) > 1;
}

// Trains both libraries on one data set with one choice of machine and kernel, then compares
// speed, right answers, agreement and the number of support vectors.
void CompareMachines(const DataSet& set, bool byNu, bool cubic) {
  const std::string work =
      set.name + (byNu ? ", nu" : ", C") + (cubic ? ", cubic: " : ", radial: ");
  const SVMModelOptions_struct model = SVMModelOf(byNu ? OVRA_SVM_NU : OVRA_SVM_C, 10, 0.05);
  const SVMKernelOptions_struct kernel{
      cubic ? OVRA_KERNEL_POLYNOMIAL : OVRA_KERNEL_RADIAL_BASIS, 3, set.gamma, 1, 1, 10};
  svm_parameter parameters{};
  // Everything that shapes the solution is copied from our own options, so that both sides solve
  // the same problem.
  parameters.svm_type = byNu ? NU_SVC : C_SVC;
  parameters.kernel_type = cubic ? POLY : RBF;
  parameters.degree = kernel.degree;
  parameters.gamma = kernel.gamma;
  parameters.coef0 = kernel.coefficient;
  parameters.cache_size = kernel.cacheSize;
  parameters.eps = model.tolerance;
  parameters.C = model.cost;
  parameters.nu = model.nu;
  parameters.shrinking = 1;

  const OwnedSession session = CustomSessionOf(set.training);
  CallerResult<SVMTrainingReport_struct> report;
  // A model from svm_train points into the nodes of its problem, so `training` has to outlive
  // theirModel.
  SparseRows training(set.training), trial(set.trial);
  const svm_problem problem{int(training.rows.size()), training.labels.data(),
                            training.rows.data()};
  svm_model* theirModel = nullptr;
  CompareTimes(
      work + "training", [&] { report = TrainMachine(session, model, kernel); }, "svm_train",
      [&] {
        // Frees the model of an earlier run, if the lambda is called more than once; on the first
        // call the pointer is null and nothing happens.
        LIBSVM(svm_free_and_destroy_model)(&theirModel);
        theirModel = LIBSVM(svm_train)(&problem, &parameters);
      });

  std::string ours, theirs;
  const auto predict = LIBSVM(svm_predict);
  CompareTimes(
      work + "classifying", [&] { ours = Answers(session, set.trial); }, "svm_predict",
      [&] {
        // Without this a repeated run would append its answers to those of the run before.
        theirs.clear();
        for (const svm_node* row : trial.rows) theirs += char(predict(theirModel, row));
      });
  const std::string truth = Labels(set.trial);
  CompareFigures(work + "right", PercentEqual(ours, truth), "libsvm", PercentEqual(theirs, truth),
                 "%");
  PrintFigure(work + "same answers", PercentEqual(ours, theirs), "%");
  // Takes our answer where LIBSVM had a tie, so that the next figure counts only real
  // disagreement. This overwrites `theirs` and must therefore come after the figures for right and
  // same answers.
  for (size_t i = 0; i < ours.size(); ++i) {
    if (ours[i] != theirs[i] && EndsInTie(theirModel, trial.rows[i])) theirs[i] = ours[i];
  }
  PrintFigure(work + "the same or tied", PercentEqual(ours, theirs), "%");
  double count = 0;
  for (uint32_t c = 0; c < report->classCount; ++c) count += report->classes[c].supportVectorCount;
  CompareFigures(work + "support vectors", count, "libsvm", LIBSVM(svm_get_nr_sv)(theirModel), "");
  LIBSVM(svm_free_and_destroy_model)(&theirModel);
}

cv::Mat FloatRows(const LabelledVectors& samples) {
  cv::Mat rows;
  // The inner Mat is a column over the features; transposed, it becomes one row of the matrix.
  // KNearest takes its samples as 32-bit floats, hence the conversion below.
  for (const LabelledVector& sample : samples)
    rows.push_back(cv::Mat(cv::Mat(sample.features).t()));
  rows.convertTo(rows, CV_32F);
  return rows;
}

// Of 100 random poses of each class; draw(class, random) makes one.
double PercentNamed(int classCount, float areaWeight, auto draw) {
  const OwnedSession session(ovraCreateClassifier(OVRA_CLASSIFIER_PARTICLE));
  const ParticleBinarizationRecord2_struct options{0, {125, 255}, {}, {}, 0, 0};
  const ParticleFeatureWeights_struct weights{areaWeight, 0};
  ovraSetParticleClassifierOptions2(session.get(), &options, &weights);
  // The default seed makes every run draw the same poses.
  std::mt19937 random;
  // Three samples for each class, with the classes taking turns.
  for (int i = 0; i < 3 * classCount; ++i) {
    ovraAddClassifierSample(draw(i % classCount, random), session.get(), nullptr,
                            std::to_string(i % classCount).c_str(), nullptr, 0);
  }
  TrainNeighbours(session);
  double right = 0;
  for (int i = 0; i < 100 * classCount; ++i) {
    const auto report =
        Owned(ovraClassify(draw(i % classCount, random), session.get(), nullptr, nullptr, 0));
    right += report->className == std::to_string(i % classCount);
  }
  // 100 trials for each class make this a percentage: with 7 classes, 693 right of 700 give 99.
  return right / classCount;
}

}  // namespace

COMPARISON(SupportVectorMachine) {
  // Silences the progress that LIBSVM prints while it trains. The library is never closed, so the
  // setting holds for all the trainings below.
  LIBSVM(svm_set_print_string_function)([](const char*) {});
  for (const DataSet& set : {Letters(4000), Digits()}) {
    for (const bool cubic : {false, true}) {
      for (const bool byNu : {false, true}) CompareMachines(set, byNu, cubic);
    }
  }
  CompareMachines(HalvesOfTheAlphabet(), /*byNu=*/false, /*cubic=*/false);
}

COMPARISON(NearestSample) {
  const DataSet set = Letters(16000);
  const OwnedSession session = CustomSessionOf(set.training);
  TrainNeighbours(session, {OVRA_NEAREST_SAMPLE, OVRA_METRIC_EUCLIDEAN, 3});
  const auto peer = cv::ml::KNearest::create();
  const std::string labels = Labels(set.training);
  // The labels are character codes as floats, which the string built from `theirs` below turns
  // back into characters.
  peer->train(FloatRows(set.training), cv::ml::ROW_SAMPLE,
              std::vector<float>(labels.begin(), labels.end()));
  const cv::Mat trial = FloatRows(set.trial);
  std::string ours;
  std::vector<float> theirs;
  // Our side is called once for each trial vector, while the peer gets all of them in a single
  // call.
  CompareTimes(
      "nearest of 16,000 letters, 4,000 times", [&] { ours = Answers(session, set.trial); },
      "cv::ml::KNearest", [&] { peer->findNearest(trial, 1, theirs); });
  CompareFigures("nearest letter: right", PercentEqual(ours, Labels(set.trial)), "cv::ml::KNearest",
                 PercentEqual(std::string(theirs.begin(), theirs.end()), Labels(set.trial)), "%");
}

COMPARISON(Silhouettes) {
  using Uniform = std::uniform_real_distribution<double>;
  // The scale varies freely, so size says nothing about the class, and the weight of the area is 0
  // for this test.
  const auto anyPose = [](int shape, std::mt19937& random) {
    const double scale = Uniform(0.7, 1.4)(random), degrees = Uniform(0, 360)(random);
    return SilhouetteImage(shape, 160, scale, degrees, random());
  };
  // One shape at the scales 0.8, 1.0 and 1.2: only the size tells these classes apart, so here the
  // area has weight.
  const auto anyAngle = [](int size, std::mt19937& random) {
    const double degrees = Uniform(0, 360)(random);
    return SilhouetteImage(3, 160, 0.8 + 0.2 * size, degrees, random());
  };
  PrintFigure("seven silhouettes: named", PercentNamed(7, 0, anyPose), "%");
  PrintFigure("three sizes, area weight 500: named", PercentNamed(3, 500, anyAngle), "%");
}
