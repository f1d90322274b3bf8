#include "face/detect/refine.h"

#include <algorithm>
#include <cmath>

#include "base/errors.h"
#include "base/numeric.h"
#include "face/common/outputs.h"
#include "face/common/refusal.h"

namespace kvsdk::detection {
namespace {

using Blobs = std::vector<protector::ShadowBlob>;

// Among the values of a proposal keypoints start here, however many classes there are.
constexpr int kFirstKeypoint = 8;

// Boxes and scores.
void CheckTwoOutputs(const Blobs& outputs) {
  if (outputs.size() < 2) throw core::CV_Common_Exception("a second-stage network has too few outputs", -4);
}

// In pixels of the image, both edges limited to it.
Box InImage(const Box& box, const VostrelModel& model, const SecondStage& stage) {
  const auto low = [&](float edge) { return edge / stage.per_image > 0 ? edge / stage.per_image : 0; };
  const auto high = [&](float edge, int size) {
    const auto end = static_cast<float>(size);
    return edge / stage.per_image < end ? edge / stage.per_image : end;
  };
  return {low(box.left), low(box.top), high(box.right, model.image_width), high(box.bottom, model.image_height)};
}

// Offsets from the centre of a box, in widths and heights of it.
std::vector<float> Keypoints(const Box& box, const float* values, const VostrelModel& model, const SecondStage& stage) {
  std::vector<float> points(2 * model.params.kp_nums);
  for (size_t j = 0; j < points.size(); ++j) {
    const bool x = j % 2 == 0;
    const float low = x ? box.left : box.top, size = (x ? box.right : box.bottom) - low + 1;
    const float centre = static_cast<float>(low + 0.5 * (size - 1));
    const float value = std::fma(size, values[j] * model.params.detection_stds[j % 4], centre) / stage.per_image;
    points[j] = std::clamp(value, 0.0f, static_cast<float>(x ? model.image_width : model.image_height));
  }
  return points;
}

// The proposal with its box moved by the four deltas of a class.
DetectionRecord Moved(DetectionRecord face, const float* deltas, const VostrelModel& model, const SecondStage& stage) {
  float scaled[4];
  for (int k = 0; k < 4; ++k) scaled[k] = deltas[k] * model.params.detection_stds[k];
  static_cast<Box&>(face) = InImage(DecodeDelta(face, scaled), model, stage);
  return face;
}

// A face for each class of each proposal that reaches the threshold. The background is the last class.
std::vector<DetectionRecord> FacesOfEveryClass(const VostrelModel& model, const std::vector<DetectionRecord>& proposals,
                                               const Blobs& outputs, const SecondStage& stage) {
  const int count = static_cast<int>(proposals.size()), classes = outputs[1].shape[1] - 1;
  if (classes < 1) return {};
  const size_t point_values = model.params.with_keypoint ? size_t{2} * std::max(model.params.kp_nums, 0) : 0;
  const FaceOutput scores(outputs[1], count, classes + 1);
  const FaceOutput deltas(outputs[0], count,
                          std::max(size_t{4} * classes, point_values ? kFirstKeypoint + point_values * classes : 0));
  std::vector<DetectionRecord> faces;
  for (int i = 0; i < count; ++i)
    for (int c = 0; c < classes; ++c) {
      if (!(scores[i][c] >= stage.threshold)) continue;
      DetectionRecord& face = faces.emplace_back(Moved(proposals[i], &deltas[i][4 * c], model, stage));
      face.score = scores[i][c];
      face.label = c + 1;
      face.orientation = c + 2;
      if (point_values)
        face.keypoints = Keypoints(proposals[i], &deltas[i][kFirstKeypoint + point_values * c], model, stage);
    }
  return faces;
}

// Gives each proposal its best class, and returns those that reach the threshold. The background is the first class.
std::vector<DetectionRecord> FacesOfBestClass(const VostrelModel& model, std::vector<DetectionRecord>& proposals,
                                              const Blobs& outputs, const SecondStage& stage) {
  const int count = static_cast<int>(proposals.size()), classes = outputs[1].shape[1];
  const FaceOutput scores(outputs[1], count, classes), deltas(outputs[0], count, classes > 1 ? size_t{4} * classes : 0);
  std::vector<DetectionRecord> faces;
  for (int i = 0; i < count; ++i) {
    DetectionRecord& face = proposals[i];
    face.score = -1;
    face.label = -1;
    for (int c = 1; c < classes; ++c) {
      if (!(scores[i][c] > face.score)) continue;
      face.score = scores[i][c];
      face.label = c;
    }
    face.orientation = face.label - 1;
    if (face.label < 0) continue;
    face = Moved(face, &deltas[i][4 * face.label], model, stage);
    if (face.score >= stage.threshold) faces.push_back(face);
  }
  return faces;
}

// A part of an image, right and bottom exclusive, in place. Of a 4:2:0 image it is the gray one.
cv_image_t Part(const cv_image_t& image, const cv_rect_t& rect) {
  const bool colour = image.pixel_format == CV_PIX_FMT_BGR888;
  cv_image_t part{};
  part.pixel_format = colour ? CV_PIX_FMT_BGR888 : CV_PIX_FMT_GRAY8;
  part.width = rect.right - rect.left;
  part.height = rect.bottom - rect.top;
  part.stride = static_cast<int>(RowStride(image));
  part.data = cv_image_get_data(&image, 0) + int64_t{rect.top} * part.stride + int64_t{rect.left} * (colour ? 3 : 1);
  return part;
}

// The part of an image drawn over all of the patch.
void DrawPatch(const cv_image_t& part, cv_image_t* patch) {
  RequireOk(cv_common_image_resize(&part, patch, CV_IMAGE_RESIZE_BILINEAR), "the box is resized");
}

void SortByScore(std::vector<DetectionRecord>* records) {
  std::stable_sort(records->begin(), records->end(),
                   [](const DetectionRecord& a, const DetectionRecord& b) { return a.score > b.score; });
}

}  // namespace

std::vector<DetectionRecord> RunDetNet(const VostrelModel& model, std::vector<DetectionRecord>& proposals,
                                       const SecondStage& stage) {
  if (proposals.empty()) return {};
  Blobs inputs;
  for (const std::string& name : model.params.shared_rpn_layer) {
    inputs.push_back(model.rpn_net->GetBlobByName(name, stage.native));
    inputs.back().reshape_mode = protector::BLOB_RESHAPE_INPUT;
  }
  std::vector<float> regions;  // the image of the batch, then the box
  for (const Box& box : proposals)
    regions.insert(regions.end(), {0, box.left * stage.to_input, box.top * stage.to_input, box.right * stage.to_input,
                                   box.bottom * stage.to_input});
  const int count = static_cast<int>(proposals.size());
  inputs.emplace_back(regions.data(), count, 5, 1, 1);
  const Blobs outputs = RequireOutputs(model.det_net->Run(inputs, stage.native));
  CheckTwoOutputs(outputs);
  if (outputs[1].num() != count)
    throw core::CV_Common_Exception("a second-stage network does not answer for each proposal", -4);

  std::vector<DetectionRecord> faces = stage.every_class ? FacesOfEveryClass(model, proposals, outputs, stage)
                                                         : FacesOfBestClass(model, proposals, outputs, stage);
  SortByScore(&faces);
  return Pick(faces,
              NmsSuppressRecords(faces, stage.every_class ? Measure::kUnion : Measure::kSmaller, model.params.det_nms));
}

std::vector<DetectionRecord> VostrelCore::RefineProposals(std::vector<DetectionRecord> proposals, float factor) {
  const bool every_class = params.velquorn2;  // then the proposals come in pixels of the network input
  const SecondStage stage = {.threshold = Choose(params.det_thres, params.det_thres_low, params.det_thres_low2),
                             .to_input = every_class ? 1 : factor,
                             .per_image = every_class ? factor : 1,
                             .every_class = every_class};
  std::vector<DetectionRecord> faces = RunDetNet(*this, proposals, stage);
  if (params.det_external_nms == -1) return faces;
  std::vector<DetectionRecord> unlabelled = faces;  // now all classes suppress each other
  for (DetectionRecord& face : unlabelled) face.label = -1;
  return Pick(faces, NmsSuppressRecords(unlabelled, every_class ? Measure::kUnion : Measure::kSmaller,
                                        params.det_external_nms));
}

std::vector<DetectionRecord> VostrelCore::RunSecondStage(std::vector<DetectionRecord>& proposals, float factor) {
  if (proposals.empty()) return {};
  if (!det_net) throw core::CV_Common_Exception("\"faster_rcnn\" without \"det\"", -4);
  return RunDetNet(*this, proposals, {.threshold = params.det_thres, .per_image = factor});
}

std::vector<DetectionRecord> VostrelCore::RcnnDetect(const std::vector<DetectionRecord>& proposals,
                                                     const cv_image_t& image) {
  std::vector<DetectionRecord> faces;
  for (const DetectionRecord& proposal : proposals) {
    const cv_rect_t rect = ToRect(proposal);
    if (rect.left >= 0 && rect.top >= 0 && rect.left < rect.right && rect.top < rect.bottom &&
        rect.right <= image.width && rect.bottom <= image.height)
      faces.push_back(proposal);
  }
  if (faces.empty()) return {};

  ImagePtr converted;
  if (image.pixel_format != CV_PIX_FMT_BGR888) converted = ConvertedImage(image, CV_PIX_FMT_BGR888);
  const cv_image_t& colour = converted ? *converted : image;
  const int side = stage2->input_size, count = static_cast<int>(faces.size());
  Blobs inputs{protector::ShadowBlob({count, 3, side, side})};
  float* input = reinterpret_cast<float*>(inputs[0].data.get());
  const ImagePtr patch = NewImage(side, side, CV_PIX_FMT_BGR888);
  for (const DetectionRecord& face : faces) {
    DrawPatch(Part(colour, ToRect(face)), patch.get());
    const uint8_t* pixel = cv_image_get_data(patch.get(), 0);
    for (int c = 0; c < 3; ++c) {
      for (int i = 0; i < side * side; ++i) input[i] = pixel[3 * i + c] - stage2->image_means[c];
      input += side * side;
    }
  }
  const Blobs outputs = RequireOutputs(stage2->net->Run(inputs, false));
  CheckTwoOutputs(outputs);

  // The second of background and face.
  const FaceOutput scores(outputs[1], count, 2), deltas(outputs[0], count, 8);
  std::vector<DetectionRecord> confirmed;
  for (int i = 0; i < count; ++i) {
    const float score = scores[i][1];
    if (!(score > stage2->score_threshold && score >= stage2->nms_threshold)) continue;
    static_cast<Box&>(faces[i]) =
        DecodeStage2Box(faces[i], &deltas[i][4], stage2->box_means.data(), stage2->box_stds.data());
    faces[i].score = score;
    confirmed.push_back(std::move(faces[i]));
  }
  SortByScore(&confirmed);
  return Pick(confirmed, Survivors(static_cast<int>(confirmed.size()), [&](int better, int i) {
                return Overlap(confirmed[better], confirmed[i], Measure::kSmaller) > stage2->overlap_threshold;
              }));
}

std::vector<DetectionRecord> VostrelCore::Filter(const std::vector<DetectionRecord>& records, const cv_image_t& image) {
  constexpr int kSide = 48;
  const float low = params.filter_lower_thres, high = params.det_thres_high;
  std::vector<DetectionRecord> certain, doubtful;
  std::vector<float> input;
  const ImagePtr patch = NewImage(kSide, kSide, CV_PIX_FMT_GRAY8);
  for (const DetectionRecord& record : records) {
    if (record.score > high) certain.push_back(record);
    if (!(record.score > low && record.score <= high)) continue;

    // A quarter more on every side, with even edges.
    const float width = record.right - record.left, height = record.bottom - record.top;
    const auto edge = [](float position, float size, float margin, int last) {
      return std::clamp(base::Saturate<int>(std::fma(size, margin, position)), 0, last) & ~1;
    };
    const cv_rect_t rect{
        edge(record.left, width, -0.25f, image.width - 1), edge(record.top, height, -0.25f, image.height - 1),
        edge(record.right, width, 0.25f, image.width - 1), edge(record.bottom, height, 0.25f, image.height - 1)};
    if (rect.left >= rect.right || rect.top >= rect.bottom) continue;
    const cv_image_t part = Part(image, rect);
    ImagePtr gray;
    if (part.pixel_format != CV_PIX_FMT_GRAY8) gray = ConvertedImage(part, CV_PIX_FMT_GRAY8);
    DrawPatch(gray ? *gray : part, patch.get());
    if (params.equalize_hist && !params.equalize_hist_global) EqualizeIfDark(patch.get());
    const uint8_t* pixels = cv_image_get_data(patch.get(), 0);
    for (int i = 0; i < kSide * kSide; ++i) input.push_back(static_cast<float>(pixels[i] - 128));
    doubtful.push_back(record);
  }
  if (doubtful.empty()) return certain;

  Blobs inputs{{input.data(), static_cast<int>(doubtful.size()), 1, kSide, kSide}};
  const Blobs outputs = RequireOutputs(filter_net->Run(inputs, false));
  const FaceOutput scores(outputs[0], static_cast<int>(doubtful.size()), 2);
  const float threshold = Choose(params.filter_thres, params.filter_thres_low, params.filter_thres_low2);
  for (size_t i = 0; i < doubtful.size(); ++i) {
    doubtful[i].score = std::fma(high - low, scores[static_cast<int>(i)][1], low);
    if (doubtful[i].score > threshold) certain.push_back(std::move(doubtful[i]));
  }
  return certain;
}

}  // namespace kvsdk::detection
