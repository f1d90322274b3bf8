#include "face/detect/vostrel_class_pair.h"

#include <algorithm>
#include <cstdlib>
#include <span>

#include "face/common/json.h"

namespace kvsdk::detection {
namespace {

// The edge of `whole` to which `part` is nearest: 0 top, 1 left, 2 bottom, 3 right.
int NearestEdge(const cv_rect_t& whole, const cv_rect_t& part) {
  const auto distance = [](int a, int b) { return std::abs(int64_t{a} - b); };
  const int64_t left = distance(whole.left, part.left), right = distance(whole.right, part.right);
  const int64_t top = distance(whole.top, part.top), bottom = distance(whole.bottom, part.bottom);
  if (std::abs(left - right) > std::abs(bottom - top)) return left < right ? 1 : 3;
  return top < bottom ? 0 : 2;
}

}  // namespace

bool ParseOrientationParameters(const std::string&, std::istream& in, void* context) {
  auto* pair = static_cast<ClassPairParameters*>(context);
  const auto json = Json::Parse(in);
  if (!json) return false;
  const Json orient = (*json)["extend_process_param"]["orient"];
  if (!orient.IsObject()) return true;
  if (!orient["classtypes"].IsList()) return false;
  AppendTexts(orient["classtypes"], &pair->classtypes);
  if (const Json name = orient["detect_label"]; name.IsText()) {
    const auto found = std::find(pair->classtypes.begin(), pair->classtypes.end(), name.Text());
    if (found == pair->classtypes.end()) return false;
    pair->detect_label = static_cast<int>(found - pair->classtypes.begin());
  }
  pair->orient = true;
  return true;
}

bool DetectorVostrelLicenseAdapter::Init(protector::ModelLoader& loader) {
  return ReadParameterEntry(loader, "parameters", ParseOrientationParameters, &pair) && DetectorVostrel::Init(loader);
}

void DetectorVostrelLicenseAdapter::Detect(const cv_image_t* image, cv_detection_result_t** results, int* count) {
  cv_detection_result_t* found = nullptr;
  int found_count = 0;
  DetectorVostrel::Detect(image, &found, &found_count);
  *results = found;
  *count = found_count;
  const bool is_pair = pair.detect_label == 1 || pair.detect_label == 2;
  if (!pair.orient || pair.classtypes.size() < 3 || !is_pair || found_count == 0) return;

  const cv_detection_result_t* best[3]{};  // by label
  for (const cv_detection_result_t& record : std::span(found, found_count)) {
    if (record.label != 1 && record.label != 2) continue;
    const cv_detection_result_t*& known = best[record.label];
    if (record.score > (known ? known->score : 0)) known = &record;
  }
  if (!best[pair.detect_label]) {
    delete[] found;
    *results = nullptr;
    *count = 0;
    return;
  }
  cv_detection_result_t result = *best[pair.detect_label];
  result.label = 1;
  if (best[1] && best[2]) {
    result.orientation = NearestEdge(best[1]->rect, best[2]->rect);
    result.label = result.orientation + 1;
  }
  found[0] = result;
  *count = 1;
}

}  // namespace kvsdk::detection
