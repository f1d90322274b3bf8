// Masks of mouths: the segmentation family.
#include <algorithm>
#include <memory>
#include <optional>

#include "api/guard.h"
#include "face/pose/mouth_stage.h"
#include "image/cimage/image.h"
#include "image/cimage/working_image.h"
#include "image/sdk_framework/warp.h"
#include "sdk_model/open_package.h"

namespace {

constexpr char kFile[] = "face_segment";

struct SegmentHandle : HandleBase {
  static constexpr HandleKind kKind = HandleKind::kSegmentation;
  SegmentHandle() : HandleBase(kKind) {}

  std::unique_ptr<kvsdk::AlignmentLandmarkMouthMask> mouth_mask;
};

struct SegmentsDeleter {
  int count;
  void operator()(cv_face_segment_t* segments) const { cv_face_segment_release(segments, count); }
};

// The brightness of image 0: the caller's own pixels where they hold it.
int WrapGray(const base::ApiLog& log, const cv_image_t& image, WorkingImage* gray) {
  if (image.device != CV_DEVICE_CPU) return CV_E_INVALID_ARGUMENT;
  uint32_t format = image.pixel_format;
  if (format == CV_PIX_FMT_YUV420P || format == CV_PIX_FMT_NV12 || format == CV_PIX_FMT_NV21) format = CV_PIX_FMT_GRAY8;
  const int code = gray->Wrap(cv_image_get_data(&image, 0), format, image.width, image.height, image.stride);
  if (code || format == CV_PIX_FMT_GRAY8) return code;
  log(1, "FACE_SDK face track should covert image\n");
  return base::Timed(log, "cv_common_image_color_convert", [&] { return gray->Convert(CV_PIX_FMT_GRAY8); });
}

int CutMouth(const base::ApiLog& log, kvsdk::AlignmentLandmarkMouthMask* stage, const cv_image_t& gray,
             const cv_face_extra_landmarks_t* landmarks, int index, cv_face_segment_t* segment) {
  cv_image_t map{};
  float image_to_map[9] = {}, map_to_image[9] = {};
  const int code = base::Timed(log, "cv_common_alignment_get_mask_affine_mat", [&] {
    return cv_common_alignment_get_mask_affine_mat(stage, &gray, landmarks, 0, &map, image_to_map, map_to_image);
  });
  if (code) return code;
  const std::unique_ptr<float[]> probabilities(static_cast<float*>(map.data));
  log(1, "Mask index:%d %p %d %d %d %d %d\n", index, static_cast<void*>(&map),
      static_cast<int>(reinterpret_cast<intptr_t>(map.data)), map.width, map.height, map.stride, map.pixel_format);
  const std::optional<kvsdk::MapBox> box = kvsdk::LocateMap(map.width, map.height, image_to_map, map_to_image);
  if (!box) return CV_E_INVALID_ARGUMENT;
  segment->offset_x = static_cast<float>(box->left);
  segment->offset_y = static_cast<float>(box->top);
  log(0, "offset x:%f y:%f\n", segment->offset_x, segment->offset_y);
  log(0, "height_out:%d width_out:%d\n", box->height, box->width);
  if (const int failed = cv_image_allocate(box->width, box->height, CV_PIX_FMT_GRAY8, &segment->mask)) return failed;

  imgbase::OwnedImage<float> placed(box->width, box->height);
  constexpr float kOutside = 1;
  imgbase::WarpPerspectiveBilinear<float>({map.data, map.width, map.height}, placed, box->to_map,
                                          imgbase::kWarpConstant, &kOutside);
  std::transform(placed.data, placed.data + size_t(box->width) * box->height,
                 static_cast<uint8_t*>(segment->mask->data), kvsdk::ProbabilityToByte);
  log(1, "Reset data size:%d %d --> %d %d\n", box->width, box->height, box->width, box->height);
  return cv_common_alignment_get_mask_threshold(stage, &segment->mask_threshold[0], &segment->mask_threshold[1]);
}

}  // namespace

cv_result_t cv_face_segment_create_handle(cv_handle_t* handle, const char* model_path) {
  return Guard(
      [&]() -> cv_result_t {
        const base::ApiLog log(kFile, "cv_face_segment_create_handle");
        if (!handle) return CV_E_INVALID_ARGUMENT;
        log(1, "Face segment create hanlde in:%s\n", model_path ? model_path : "(null)");
        const lockHelper lock(face_sdk_mutex);
        HandlePtr<SegmentHandle, cv_face_destroy_segment> made(new (std::nothrow) SegmentHandle);
        if (!made) return CV_E_OUT_OF_MEMORY;
        if (!model_path) return CV_E_INVALID_ARGUMENT;

        Package package;
        int code = package.Open(model_path);
        log(1, "Load mouth segment model return:%d %p\n", code, static_cast<void*>(package.get()));
        if (code) return code;
        code = package.SetEngine(KV_COMPILED_GRAPH);
        log(3, "VRK3 CHANGE FACE_SDK attribute_classify cv_common_set_model_config ret:%d\n", code);
        kvsdk::AlignmentLandmarkMouthMask* stage = nullptr;
        code = cv_common_alignment_mouth_mask_create(package.get(), &stage);
        made->mouth_mask.reset(stage);
        log(1, "Load mouth segment handle return:%d %p\n", code, static_cast<void*>(stage));
        if (code) return code;
        log.In("release_model")(1, "Release mouth model memory\n");
        *handle = static_cast<HandleBase*>(made.release());
        return CV_OK;
      },
      CV_E_MODEL_FAILED);
}

void cv_face_destroy_segment(cv_handle_t handle) {
  Guard([&] {
    base::ApiLog(kFile, "cv_face_destroy_segment")(1, "Destroy face segment handle in:%p\n", handle);
    DestroyHandle<SegmentHandle>(handle, [](auto& segment) { segment.mouth_mask.reset(); });
  });
}

cv_result_t cv_face_segment_process(cv_handle_t handle, const cv_image_t* image, const cv_face_result_t* faces,
                                    int face_count, cv_face_segment_t** segments) {
  return Guard([&]() -> cv_result_t {
    const base::ApiLog log(kFile, "cv_face_segment_process");
    log(1, "Face segment process in:%p %p %p %d\n", handle, static_cast<const void*>(image),
        static_cast<const void*>(faces), face_count);
    const lockHelper lock(face_sdk_mutex);
    auto* segment = FromHandle<SegmentHandle>(handle);
    if (!segment || !image || !faces || face_count < 1 || !segments) return CV_E_INVALID_ARGUMENT;
    log(1, "Image width:%d height:%d stride:%d format:%d\n", image->width, image->height, image->stride,
        image->pixel_format);
    WorkingImage gray;
    if (const int code = WrapGray(log, *image, &gray)) return code;

    log(1, "Process\n");
    std::unique_ptr<cv_face_segment_t[], SegmentsDeleter> made(new cv_face_segment_t[face_count](), {face_count});
    for (int i = 0; i < face_count; ++i)
      if (const int code = CutMouth(log, segment->mouth_mask.get(), gray.get(), faces[i].landmarks.extra, i, &made[i]))
        return code;
    log(1, "m_imageOut size:%d\n", face_count);
    *segments = made.release();
    return CV_OK;
  });
}

void cv_face_segment_release(cv_face_segment_t* segments, int count) {
  Guard([&] {
    const base::ApiLog log(kFile, "cv_face_segment_release");
    log(1, "Release segment mask memory:%p %d\n", static_cast<void*>(segments), count);
    if (!segments || count < 1) return;
    for (int i = 0; i < count; ++i) {
      log(1, "Release index:%d\n", i);
      cv_image_release(segments[i].mask);
    }
    delete[] segments;
  });
}

cv_result_t cv_face_segment_get_mask_threshold(cv_handle_t handle, float* first, float* second) {
  const auto* segment = FromHandle<SegmentHandle>(handle);
  if (!segment) return CV_E_INVALID_HANDLE;
  return cv_common_alignment_get_mask_threshold(segment->mouth_mask.get(), first, second);
}
