/* What a camera application does with the library. Standard input stands in for the camera: packed NV21 frames.
 *
 *   camera MODELS WIDTH HEIGHT DEGREES [live]
 *
 * MODELS is the folder of the package files. DEGREES is how far the frames must be turned clockwise to stand upright,
 * as Android tells it: 0, 90, 180 or 270.
 *
 * With "live" a second thread looks for new faces, which suits a camera: they come a few frames late, and no frame
 * waits. Frames from a file come faster: they would be over before that thread has found anybody.
 */
#include <cv_face.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* An application would skip the frame or switch the feature off. */
#define CHECK(call)                                          \
  do {                                                       \
    const cv_result_t result = (call);                       \
    if (result != CV_OK) {                                   \
      fprintf(stderr, "%s failed with %d\n", #call, result); \
      exit(1);                                               \
    }                                                        \
  } while (0)

/* Handles are slow to make, so they are made once. Leave out those that you do not need. */
typedef struct {
  cv_handle_t tracker, detector, attributes, classifier, matrix, lips;
} Handles;

static Handles OpenHandles(const char* models, int live) {
  Handles handles;
  char path[4096];
  const uint32_t search = CV_FACE_TRACK_RESIZE_320 | (live ? CV_FACE_TRACK_TWO_THREADS : 0);
  CHECK(cv_face_create_tracker(&handles.tracker, NULL, CV_FACE_TRACK_106_POINTS | search));
  CHECK(cv_face_create_detector(&handles.detector, NULL, 0));
  CHECK(kv_iris_create_handle());
  snprintf(path, sizeof path, "%s/attribute_detector.kv", models);
  CHECK(cv_face_create_attribute_detector(&handles.attributes, path, 0));
  snprintf(path, sizeof path, "%s/attribute_classify.kv", models);
  CHECK(cv_face_create_attribute_handle(&handles.classifier, path, 0));
  snprintf(path, sizeof path, "%s/attribute_matrix.kv", models);
  CHECK(cv_face_create_matrix_attribute_detector(&handles.matrix, path, 0));
  snprintf(path, sizeof path, "%s/mouth_mask.kv", models);
  CHECK(cv_face_segment_create_handle(&handles.lips, path));
  return handles;
}

static void CloseHandles(const Handles* handles) {
  cv_face_destroy_segment(handles->lips);
  cv_face_destroy_matrix_attribute_detector(handles->matrix);
  cv_face_destroy_attribute_handle(handles->classifier);
  cv_face_destroy_attribute_detector(handles->attributes);
  kv_iris_destroy();
  cv_face_destroy_detector(handles->detector);
  cv_face_destroy_tracker(handles->tracker);
}

/* For every frame. */
static void Preview(const Handles* handles, const cv_image_t* frame, int orientation) {
  cv_face_result_t* faces = NULL;
  int count = 0;
  CHECK(cv_face_track(handles->tracker, frame->data, CV_PIX_FMT_NV21, frame->width, frame->height, frame->stride,
                      orientation, &faces, &count));
  printf("followed %d", count);
  for (int i = 0; i < count; ++i) {
    const cv_point3_t nose = faces[i].landmarks.points[46];
    printf("  id %d nose %.0f %.0f yaw %.0f", faces[i].id, nose.x, nose.y, faces[i].pose.yaw);
  }
  printf("\n");
  fflush(stdout);
  cv_face_release_tracker_result(faces, count);
}

/* Three families guess at a face; an application takes the one that suits it. */
static void PrintAttributes(const Handles* handles, const cv_image_t* photo, const cv_face_result_t* face) {
  int attributes[CV_FACE_ATTRIBUTE_ENTRIES], emotions[CV_FACE_ATTRIBUTE_ENTRIES];
  CHECK(cv_face_attribute_detector_detect(handles->attributes, photo->data, CV_PIX_FMT_BGR888, photo->width,
                                          photo->height, photo->stride, face, attributes, emotions));
  printf("attributes age %d male %d smile %d\n", attributes[0], attributes[1], attributes[5]);

  cv_face_attribute_classify_t classified, *classified_array = &classified;
  CHECK(cv_face_attribute_classify_detect(handles->classifier, photo->data, CV_PIX_FMT_BGR888, photo->width,
                                          photo->height, photo->stride, face, 1, &classified_array));
  printf("classified age %.0f gender %d\n", classified.age, classified.gender);

  cv_face_matrix_attribute_t matrix, *matrix_array = &matrix;
  CHECK(cv_face_matrix_attribute_detect(handles->matrix, photo->data, CV_PIX_FMT_BGR888, photo->width, photo->height,
                                        photo->stride, face, 1, &matrix_array, 1));
  printf("matrix age %.0f gender %d\n", matrix.age, matrix.gender);
}

static void PrintIrises(const cv_image_t* photo, const cv_face_result_t* face) {
  float* points = NULL;
  CHECK(kv_iris_process(NULL, photo, &points, face, 1));
  if (points) printf("irises %.0f %.0f %.0f %.0f\n", points[0], points[1], points[5 * 3], points[5 * 3 + 1]);
  free(points);
}

static void PrintLips(const Handles* handles, const cv_image_t* photo, const cv_face_result_t* face) {
  cv_face_segment_t* mouth = NULL;
  CHECK(cv_face_segment_process(handles->lips, photo, face, 1, &mouth));
  const cv_image_t* mask = mouth->mask;
  int pixels = 0;
  for (int y = 0; y < mask->height; ++y)
    for (int x = 0; x < mask->width; ++x)
      pixels += ((const uint8_t*)mask->data)[y * mask->stride + x] < mouth->mask_threshold[0] * 255;
  printf("lips %d pixels\n", pixels);
  cv_face_segment_release(mouth, 1);
}

/* When the shutter is pressed there is time for a closer look. */
static void TakePhoto(const Handles* handles, const cv_image_t* frame, int orientation) {
  cv_image_t photo = {.pixel_format = CV_PIX_FMT_BGR888, .width = frame->width, .height = frame->height};
  photo.stride = 3 * photo.width;
  photo.data = malloc((size_t)photo.stride * photo.height);
  CHECK(cv_common_image_color_convert(frame, &photo));

  cv_face_result_t* faces = NULL;
  int count = 0;
  CHECK(cv_face_detect(handles->detector, photo.data, CV_PIX_FMT_BGR888, photo.width, photo.height, photo.stride,
                       orientation, &faces, &count));
  for (int i = 0; i < count; ++i) {
    const cv_face_result_t* face = &faces[i];
    printf("face %d %d %d %d\n", face->rect.left, face->rect.top, face->rect.right, face->rect.bottom);
    PrintAttributes(handles, &photo, face);
    PrintIrises(&photo, face);
    PrintLips(handles, &photo, face);
  }
  cv_face_release_detector_result(faces, count);
  free(photo.data);
}

int main(int argc, char** argv) {
  const int live = argc == 6 && strcmp(argv[5], "live") == 0;
  if (argc != 5 && !live) {
    fprintf(stderr, "usage: camera MODELS WIDTH HEIGHT DEGREES [live] < FRAMES\n");
    return 2;
  }
  cv_image_t frame = {.pixel_format = CV_PIX_FMT_NV21, .width = atoi(argv[2]), .height = atoi(argv[3])};
  frame.stride = frame.width;
  const size_t bytes = (size_t)frame.stride * frame.height * 3 / 2;
  frame.data = malloc(bytes);
  if (!frame.data) return 1;
  const int orientation = 1 << (atoi(argv[4]) / 90 & 3); /* a bit, not degrees */

  printf("library %s\n", cv_face_get_version());
  const Handles handles = OpenHandles(argv[1], live);
  int frames = 0;
  for (; fread(frame.data, bytes, 1, stdin) == 1; ++frames) Preview(&handles, &frame, orientation);
  if (frames > 0) TakePhoto(&handles, &frame, orientation);
  CloseHandles(&handles);
  free(frame.data);
  return 0;
}
