#include "sdk_model/value_models.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <map>
#include <string>

#include "sdk_model/package.h"

int cv_common_feature_map_score_by_table(const float* thresholds, const float* values, int count, float* out,
                                         float score) {
  if (!out || count < 1) return -1;
  const auto above = [score](float threshold) { return score < threshold; };
  const auto i = std::find_if(thresholds, thresholds + count, above) - thresholds;
  if (i == 0)
    *out = values[0];
  else if (i == count)
    *out = score == score ? values[count - 1] : score;
  else
    *out =
        values[i - 1] + (score - thresholds[i - 1]) * (values[i] - values[i - 1]) / (thresholds[i] - thresholds[i - 1]);
  return 0;
}

namespace protector {
namespace {

const ByteView* FirstFile(const TarModelResource& resource, const kv_model::ModelFile& entry) {
  return entry.file_size() ? resource.FindFile(entry.file(0)) : nullptr;
}

bool ReadMatrix(const kv_model::Matrix& matrix, std::vector<float>* out) {
  out->assign(matrix.data().begin(), matrix.data().end());
  return out->size() == uint64_t{matrix.rows()} * matrix.cols();
}

// A projection without rows has no data that would bound its width.
constexpr uint32_t kMaxColumns = 1 << 16;

}  // namespace

bool PCAModel::Init(const TarModelResource& resource, const kv_model::ModelFile& entry) {
  const ByteView* file = FirstFile(resource, entry);
  kv_model::PCAParam param;
  if (!file || !param.ParseFromArray(file->data(), static_cast<int>(file->size()))) return false;
  columns_ = param.projection().cols();
  return columns_ <= kMaxColumns && ReadMatrix(param.mean(), &mean_) && ReadMatrix(param.projection(), &projection_) &&
         (param.projection().rows() == 0 || param.projection().rows() == mean_.size());
}

std::vector<float> PCAModel::Project(const std::vector<float>& x) const {
  if (x.size() != mean_.size()) return {};
  std::vector<float> out(columns_);
  if (!projection_.empty())
    for (size_t i = 0; i < x.size(); ++i)
      for (size_t j = 0; j < columns_; ++j) out[j] += (x[i] - mean_[i]) * projection_[i * columns_ + j];
  return out;
}

bool NormModel::Init(const TarModelResource&, const kv_model::ModelFile& entry) {
  const auto& param = entry.normalization_param();
  thresholds_.assign(param.threshold_src().begin(), param.threshold_src().end());
  values_.assign(param.threshold_dst().begin(), param.threshold_dst().end());
  return thresholds_.size() == values_.size();
}

void NormModel::Run(float& score) const {
  cv_common_feature_map_score_by_table(thresholds_.data(), values_.data(), static_cast<int>(values_.size()), &score,
                                       score);
}

bool SVMModel::Init(const TarModelResource& resource, const kv_model::ModelFile& entry) {
  const ByteView* file = FirstFile(resource, entry);
  return file && Read({reinterpret_cast<const char*>(file->data()), file->size()});
}

// libsvm's own reader trusts the text, so it is read here. A line of the head is a key and its values; "SV" starts the
// support vectors.
bool SVMModel::Read(std::string_view text) {
  const size_t length = text.size();
  const auto next_line = [&text] {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
  };
  const auto next_word = [](std::string_view* line) {
    line->remove_prefix(std::min(line->find_first_not_of(" \t\r"), line->size()));
    const std::string_view word = line->substr(0, line->find_first_of(" \t\r"));
    line->remove_prefix(word.size());
    return word;
  };
  const auto parse = [](std::string_view word, auto* value) {
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), *value);
    return error == std::errc() && end == word.data() + word.size();
  };
  const auto index_of = [](const auto& names, std::string_view name) {
    return static_cast<int>(std::ranges::find(names, name) - names.begin());
  };

  constexpr std::array<std::string_view, 5> kTypes = {"c_svc", "nu_svc", "one_class", "epsilon_svr", "nu_svr"};
  constexpr std::array<std::string_view, 4> kKernels = {"linear", "polynomial", "rbf", "sigmoid"};
  svm_parameter& param = model_.param;
  std::map<std::string_view, int> seen;
  while (true) {
    if (text.empty()) return false;
    std::string_view line = next_line();
    const std::string_view key = next_word(&line);
    if (key == "SV") break;
    ++seen[key];
    bool good = true;
    const auto read_one = [&](auto* value) { good = parse(next_word(&line), value); };
    const auto read_all = [&](auto* values) {
      values->clear();
      for (std::string_view word = next_word(&line); good && !word.empty(); word = next_word(&line))
        good = parse(word, &values->emplace_back());
    };
    if (key == "svm_type") {
      param.svm_type = index_of(kTypes, next_word(&line));
      good = param.svm_type < static_cast<int>(kTypes.size());
    } else if (key == "kernel_type") {
      param.kernel_type = index_of(kKernels, next_word(&line));
      good = param.kernel_type < static_cast<int>(kKernels.size());
    } else if (key == "degree") {
      read_one(&param.degree);
    } else if (key == "gamma") {
      read_one(&param.gamma);
    } else if (key == "coef0") {
      read_one(&param.coef0);
    } else if (key == "nr_class") {
      read_one(&model_.nr_class);
    } else if (key == "total_sv") {
      read_one(&model_.l);
    } else if (key == "rho") {
      read_all(&rho_);
    } else if (key == "label") {
      read_all(&labels_);
    } else if (key == "nr_sv") {
      read_all(&counts_);
    } else {
      good = key == "probA" || key == "probB";
    }
    if (!good) return false;
  }

  const bool classifies = param.svm_type == C_SVC || param.svm_type == NU_SVC;
  std::vector<std::string_view> needed = {"svm_type", "kernel_type", "nr_class", "total_sv", "rho"};
  if (classifies) needed.insert(needed.end(), {"label", "nr_sv"});
  if (param.kernel_type != LINEAR) needed.push_back("gamma");
  if (param.kernel_type == POLY || param.kernel_type == SIGMOID) needed.push_back("coef0");
  if (param.kernel_type == POLY) needed.push_back("degree");
  for (std::string_view key : needed)
    if (!seen.contains(key)) return false;

  const int classes = model_.nr_class, count = model_.l;
  if (classes < 2 || classes > 1000 || count < 1) return false;
  // Each coefficient takes at least a digit and a blank, so memory stays in proportion to the text.
  if (int64_t{count} * (classes - 1) > static_cast<int64_t>(length)) return false;
  if (rho_.size() != static_cast<size_t>(classes) * (classes - 1) / 2) return false;
  if (classifies) {
    int64_t sum = 0;
    for (int n : counts_) {
      if (n < 0) return false;
      sum += n;
    }
    const auto wanted = static_cast<size_t>(classes);
    if (sum != count || counts_.size() != wanted || labels_.size() != wanted) return false;
  }

  coefficients_.resize(static_cast<size_t>(count) * (classes - 1));
  std::vector<size_t> starts;
  for (int i = 0; i < count; ++i) {
    std::string_view line = next_line();
    for (int k = 0; k < classes - 1; ++k)
      if (!parse(next_word(&line), &coefficients_[static_cast<size_t>(k) * count + i])) return false;
    starts.push_back(nodes_.size());
    int last = 0;
    for (std::string_view word = next_word(&line); !word.empty(); word = next_word(&line)) {
      const size_t colon = std::min(word.find(':'), word.size() - 1);
      svm_node node{};
      if (!parse(word.substr(0, colon), &node.index) || !parse(word.substr(colon + 1), &node.value)) return false;
      if (node.index <= last) return false;
      last = node.index;
      nodes_.push_back(node);
    }
    nodes_.push_back({-1, 0});
  }

  for (size_t start : starts) vectors_.push_back(&nodes_[start]);
  for (int k = 0; k < classes - 1; ++k) rows_.push_back(&coefficients_[static_cast<size_t>(k) * count]);
  model_.SV = vectors_.data();
  model_.sv_coef = rows_.data();
  model_.rho = rho_.data();
  model_.label = labels_.data();
  model_.nSV = counts_.data();
  return true;
}

double SVMModel::Predict(const std::vector<float>& x) const {
  std::vector<svm_node> nodes;
  for (float value : x) nodes.push_back({static_cast<int>(nodes.size()) + 1, value});
  nodes.push_back({-1, 0});
  return svm_predict(&model_, nodes.data());
}

}  // namespace protector
