#include "sdk_model/value_models.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <numeric>

#include "base/parse.h"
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

std::string_view NextLine(std::string_view* text) {
  const std::string_view line = text->substr(0, text->find('\n'));
  text->remove_prefix(std::min(line.size() + 1, text->size()));
  return line;
}

std::string_view NextWord(std::string_view* line) {
  line->remove_prefix(std::min(line->find_first_not_of(" \t\r"), line->size()));
  const std::string_view word = line->substr(0, line->find_first_of(" \t\r"));
  line->remove_prefix(word.size());
  return word;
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

// libsvm's own reader trusts the text, so it is read here. Each line of the head is a key and its values; "SV" starts
// the support vectors.
bool SVMModel::Read(std::string_view text) {
  constexpr std::string_view kTypes[] = {"c_svc", "nu_svc", "one_class", "epsilon_svr", "nu_svr"};
  constexpr std::string_view kKernels[] = {"linear", "polynomial", "rbf", "sigmoid"};
  constexpr std::string_view kKeys[] = {"svm_type", "kernel_type", "degree", "gamma", "coef0", "nr_class",
                                        "total_sv", "rho",         "label",  "nr_sv", "probA", "probB"};
  const size_t length = text.size();
  std::map<std::string_view, std::string_view> head;
  while (true) {
    if (text.empty()) return false;
    std::string_view line = NextLine(&text);
    const std::string_view key = NextWord(&line);
    if (key == "SV") break;
    if (std::ranges::find(kKeys, key) == std::end(kKeys)) return false;
    head[key] = line;
  }
  const auto name = [&head](std::string_view key, const auto& names, int* value) {
    const auto* found = std::ranges::find(names, NextWord(&head[key]));
    *value = static_cast<int>(found - names);
    return found != std::end(names);
  };
  const auto number = [&head](std::string_view key, auto* value) {
    return base::ParseWord(NextWord(&head[key]), value);
  };
  const auto numbers = [&head](std::string_view key, auto* values) {
    for (std::string_view word = NextWord(&head[key]); !word.empty(); word = NextWord(&head[key]))
      if (!base::ParseWord(word, &values->emplace_back())) return false;
    return true;
  };

  svm_parameter& param = model_.param;
  int &classes = model_.nr_class, &count = model_.l;
  if (!name("svm_type", kTypes, &param.svm_type) || !name("kernel_type", kKernels, &param.kernel_type)) return false;
  const bool classifies = param.svm_type == C_SVC || param.svm_type == NU_SVC;
  const bool polynomial = param.kernel_type == POLY, shifted = polynomial || param.kernel_type == SIGMOID;
  if ((param.kernel_type != LINEAR && !number("gamma", &param.gamma)) || (shifted && !number("coef0", &param.coef0)) ||
      (polynomial && !number("degree", &param.degree)) || !number("nr_class", &classes) || !number("total_sv", &count))
    return false;
  // Each coefficient takes at least a digit and a blank, so memory stays in proportion to the text.
  if (classes < 2 || classes > 1000 || count < 1 || int64_t{count} * (classes - 1) > static_cast<int64_t>(length))
    return false;
  const auto wanted = static_cast<size_t>(classes);
  if (!numbers("rho", &rho_) || rho_.size() != wanted * (wanted - 1) / 2) return false;
  if (classifies) {
    if (!numbers("label", &labels_) || !numbers("nr_sv", &counts_)) return false;
    if (labels_.size() != wanted || counts_.size() != wanted || std::ranges::min(counts_) < 0 ||
        std::accumulate(counts_.begin(), counts_.end(), int64_t{0}) != count)
      return false;
  }

  coefficients_.resize((wanted - 1) * count);
  std::vector<size_t> starts;
  for (int i = 0; i < count; ++i) {
    std::string_view line = NextLine(&text);
    for (size_t k = 0; k < wanted - 1; ++k)
      if (!base::ParseWord(NextWord(&line), &coefficients_[k * count + i])) return false;
    starts.push_back(nodes_.size());
    int last = 0;
    for (std::string_view word = NextWord(&line); !word.empty(); word = NextWord(&line)) {
      const size_t colon = std::min(word.find(':'), word.size() - 1);
      svm_node node{};
      if (!base::ParseWord(word.substr(0, colon), &node.index) || !base::ParseWord(word.substr(colon + 1), &node.value))
        return false;
      if (node.index <= last) return false;
      last = node.index;
      nodes_.push_back(node);
    }
    nodes_.push_back({-1, 0});
  }

  for (size_t start : starts) vectors_.push_back(&nodes_[start]);
  for (size_t k = 0; k < wanted - 1; ++k) rows_.push_back(&coefficients_[k * count]);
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
