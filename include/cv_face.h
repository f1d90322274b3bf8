/*
 * Faces on the CPU of AArch64 phones: the C interface of libcvface.so. Compiles as C and as C++.
 *
 * The faces of a packed BGR photo:
 *
 *   cv_handle_t detector = NULL;
 *   if (cv_face_create_detector(&detector, NULL, 0) != CV_OK) return;
 *   cv_face_result_t* faces = NULL;
 *   int count = 0;
 *   if (cv_face_detect(detector, pixels, CV_PIX_FMT_BGR888, width, height, 3 * width, CV_ORIENTATION_0,
 *                      &faces, &count) == CV_OK) {
 *     for (int i = 0; i < count; ++i)
 *       printf("%d %d, yaw %.0f\n", faces[i].rect.left, faces[i].rect.top, faces[i].pose.yaw);
 *     cv_face_release_detector_result(faces, count);
 *   }
 *   cv_face_destroy_detector(detector);
 *
 * For a camera, see cv_face_create_tracker. Link with the CMake target cvface::cvface, or with libcvface.so alone.
 *
 * A damaged model package is safe to load. But a package decides how much memory and time it takes, and there is no
 * budget: a description of 306 bytes can take 7.8 GB, one of 97 bytes can run for weeks. Load only packages you trust.
 *
 * Functions may be called from any thread, but two threads must not use a handle at the same time, not even to reset
 * it. What a function gets is only read and not needed after the call, unless its comment says otherwise. Once loaded,
 * the library stays: dlclose does no harm, but gives nothing back. Only its destroy function frees a handle and ends
 * the second thread of a tracker. The process can end at any time, also while other threads are inside a call. In the
 * child of a fork a tracker with TWO_THREADS from before has no second thread, and to destroy it hangs; all else works
 * there if no other thread was inside a call.
 */
#ifndef CV_FACE_H_
#define CV_FACE_H_

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

#define CV_FACE_API __attribute__((visibility("default")))

/* In C++ the enumerations have the type that C gives them, so that every value may arrive. */
#ifdef __cplusplus
#define CV_FACE_ENUM : uint32_t
#else
#define CV_FACE_ENUM
#endif

/* ---- Results ---------------------------------------------------------------------------------------------------- */

/* Every function that can fail returns one of these. Out-parameters mean something only after CV_OK. Models can answer
 * with further negative codes of their own. */
typedef int32_t cv_result_t;
enum {
  CV_OK = 0,
  CV_E_INVALID_ARGUMENT = -1, /* null pointer, impossible size or stride, unsupported number of landmarks */
  CV_E_INVALID_HANDLE = -2,   /* null, or a handle of another kind */
  CV_E_OUT_OF_MEMORY = -3,
  CV_E_OPERATION_FAILED = -4,     /* the input could not be worked on; also rows that had to be packed */
  CV_E_INVALID_PIXEL_FORMAT = -6, /* the operation does not take this format */
  CV_E_MODEL_FAILED = -8,         /* a model package is missing, damaged or of another family, which the log tells;
                                     also a 4:2:0 image with an odd side */
  CV_E_MODEL_MISSING = -10,       /* from cv_face_get_face_pose alone, which has no model */
  CV_E_NOT_SUPPORTED = -1000
};

/* An opaque object made by a create function and released by the destroy function of its family. Different handles are
 * independent, except that all trackers steady 106 and more landmarks with one common history. */
typedef void* cv_handle_t;

/* ---- Images ----------------------------------------------------------------------------------------------------- */

/* Names give the order of the bytes in memory. In NV12 and NV21 the pairs begin at data + stride * height, with the
 * same stride from row to row.
 *
 * Camera2 and CameraX hand out three planes, each with strides of its own. Make them one NV21 image: first the rows of
 * Y, then for every two rows and two columns the byte of V and that of U. For r < height / 2 and c < width / 2,
 *   V[r * rowStride + c * pixelStride]  goes to  data[stride * (height + r) + 2 * c], and U's to the byte behind it. */
typedef enum cv_pixel_format CV_FACE_ENUM {
  CV_PIX_FMT_GRAY8 = 0,
  CV_PIX_FMT_YUV420P = 1, /* Y plane, then U, then V at half width and height; rows must be packed */
  CV_PIX_FMT_NV12 = 2,    /* Y plane, then interleaved U, V */
  CV_PIX_FMT_NV21 = 3,    /* Y plane, then interleaved V, U: the camera format of Android */
  CV_PIX_FMT_BGRA8888 = 4,
  CV_PIX_FMT_BGR888 = 5,
  CV_PIX_FMT_RGBA8888 = 6,
  CV_PIX_FMT_RGB888 = 7,
  CV_PIX_FMT_GRAY16 = 8,
  CV_PIX_FMT_RGB565 = 9, /* read with red in the high bits of the first byte (pure red is F8 00); a conversion to
                            this format writes a little-endian word with blue in its high bits (pure red is 1F 00) */
  CV_PIX_FMT_ABGR8888 = 10,
  CV_PIX_FMT_PIX64 = 11, /* 8 bytes per pixel; no operation takes it */
  CV_PIX_FMT_GRAYF32 = 12,
  CV_PIX_FMT_YUYV = 13, /* this and the next: rows must be packed, and detectors that resize refuse them */
  CV_PIX_FMT_UYVY = 14
} cv_pixel_format;

typedef enum cv_device_t CV_FACE_ENUM { CV_DEVICE_CPU = 0, CV_DEVICE_CUDA = 1, CV_DEVICE_OCL = 2 } cv_device_t;

/* How far the picture must be turned clockwise on the screen until faces stand upright. These are BITS, not degrees:
 * pass 1 << (degrees / 90). With the number 0 or 90 in their place cv_face_detect silently misses upright faces or
 * places their landmarks wrongly; cv_face_track answers CV_E_INVALID_ARGUMENT. */
typedef enum cv_orientation CV_FACE_ENUM {
  CV_ORIENTATION_0 = 1,
  CV_ORIENTATION_90 = 2,
  CV_ORIENTATION_180 = 4,
  CV_ORIENTATION_270 = 8
} cv_orientation;

typedef struct cv_time_t {
  int64_t seconds;
  int64_t microseconds;
} cv_time_t;

/* The last row may end with its last pixel, so a camera's plane can be handed over as it is. */
typedef struct cv_image_t {
  void* data;              /* first pixel, or an array of `count` pointers when image_pointers is set */
  uint32_t pixel_format;   /* cv_pixel_format */
  int32_t width;           /* pixels */
  int32_t height;          /* rows; of the Y plane in the 4:2:0 formats */
  int32_t stride;          /* bytes from row to row; the image functions take 0 for packed rows */
  cv_time_t time_stamp;    /* of the frame, may be 0 */
  uint32_t device;         /* cv_device_t; the library reads CV_DEVICE_CPU */
  int32_t count;           /* images in a batch; 0 counts as 1 */
  uint32_t image_pointers; /* 0: one block holds all images */
} cv_image_t;

/* ---- Faces ------------------------------------------------------------------------------------------------------ */

/* Of a face: right and bottom are the last column and row that belong to it. It can reach outside the picture, as
 * landmarks can, so clip it before you use it as an index. With 21 landmarks it is about a quarter wider and higher
 * than with 106. */
typedef struct cv_rect_t {
  int32_t left, top, right, bottom; /* pixels */
} cv_rect_t;

typedef struct cv_point2_t {
  float x, y;
} cv_point2_t;

typedef struct cv_point3_t {
  float x, y, z;
} cv_point3_t;

/* Degrees. Yaw above 0: the nose points to the right of the picture. Pitch above 0: the face is turned up. Roll above
 * 0: counter-clockwise on the screen. The tracker measures roll in the frame as it is given, so it includes the
 * orientation; the detector measures it in the picture turned upright. */
typedef struct cv_pose_t {
  float yaw, pitch, roll;
} cv_pose_t;

/* What a model says beside the landmarks themselves. */
typedef struct cv_face_extra_landmarks_t {
  float affine_mat[9]; /* 3 x 3, row by row: from the image to the crop that the model saw */
  cv_point3_t* points; /* in pixels of that crop */
  int32_t count;
  int32_t aux0;     /* side of the crop in pixels */
  float aux1, aux2; /* always 1 */
  float aux3;       /* always 0 */
} cv_face_extra_landmarks_t;

/* Which landmark is which; landmarks.svg shows them with their numbers. Left is left in the upright picture, and where
 * two ranges stand, the left one comes first.
 *
 * 106 points
 *   0-32            contour, from the left at eye height over the chin (16) to the right
 *   33-37, 38-42    brows: upper edge, left to right         64-67, 68-71   their lower edge, left to right
 *   52-57, 58-63    eyes, clockwise from the left corner     72-74, 75-77   middle of upper lid, of lower lid; centre
 *   43-46           ridge of the nose, down to its tip       104, 105       centres of the eyes again
 *   47-51           under the nose, left to right            78-83          its sides, left and right in turn
 *   84-95           outer edge of the lips, clockwise from the left corner (84) over the right one (90)
 *   96-103          their inner edge, likewise (96, 100)
 *
 * 21 points
 *   0-2, 3-5   brows, left to right      6-7, 8-9   corners of the eyes       16, 17   centres of the eyes
 *   10-12      left wing of the nose, under it, right wing                    18       its tip
 *   13-15      middle of upper lip, mouth and lower lip                       19, 20   corners of the mouth
 *
 * A point counts as visible unless the head has turned it away. Hands, hair and glasses are not noticed. */
typedef struct cv_face_landmarks_t {
  cv_point3_t* points; /* `count` landmarks in pixels of the image; z is 0 */
  uint8_t* occlusion;  /* a byte per point, non-zero for a VISIBLE point; may be null */
  int32_t count;       /* 21 or 106; extra->count can be 282 */
  int32_t aux0;
  float point_score; /* confidence: 0 to 1 from the detector, 0 to 10 from the tracker */
  float aux1;
  cv_face_extra_landmarks_t* extra; /* may be null */
  float* point_values;              /* a value per point; may be null */
  int32_t aux2, aux3;
} cv_face_landmarks_t;

/* What points_ext holds, by its count.
 *
 * 21: the landmarks again, without their visibility.
 * 137: the 106 landmarks, then 106-136, an arc over the forehead from right to left. It is a guess and never visible.
 * 285, with DENSE_POINTS; the landmarks are the 106 then:
 *   0-36              contour, left to right           37-67              the arc over the forehead
 *   68-87, 88-107     brows, from the outer end: 11 points of the upper edge, then 9 of the lower one, both inwards
 *   108-111           ridge of the nose, downwards     112-114            under the nose
 *   115-124, 125-134  sides of the nose, downwards
 *   135-158, 159-182  eyes, clockwise from the left corner: 13 points of the upper lid, 11 of the lower one
 *   183, 184          centres of the eyes
 *   185-203, 204-216  upper lip: outer edge, inner edge    217-229, 230-244   lower lip: inner edge, outer edge;
 *                     each left to right
 *   245-263, 265-283  rings where irises rest          264, 284           their centres
 * The rings run clockwise from the right. They do not follow the gaze; kv_iris_process does. */
#define CV_FACE_MAX_EXTENDED_POINTS 512

/* A face as the detector and the tracker report it. It belongs to the picture in which it was found: look anew in one
 * that is scaled, cropped or mirrored.
 * The library allocates arrays of these records, and the release function of the family, given the same count, frees
 * them. They stay valid when the handle is destroyed. A copy of a record shares its landmarks, which end with the
 * array. Sort the array as you like, but keep each record in it once. */
typedef struct cv_face_result_t {
  cv_rect_t rect;
  float score; /* of the detection, up to 1; the tracker keeps that of the face's first one */
  cv_pose_t pose;
  float eye_dist; /* pixels between the eye centres; 0 when unknown */
  int32_t id;     /* tracker: the same for a face as long as it is followed */
  cv_face_landmarks_t landmarks;
  cv_point2_t points_ext[CV_FACE_MAX_EXTENDED_POINTS];
  int32_t points_ext_count;
  uint8_t points_ext_occlusion[CV_FACE_MAX_EXTENDED_POINTS]; /* non-zero for a VISIBLE point */
} cv_face_result_t;

/* Go by `gender`. For a female face gender_score lies below 0.51, and the lower, the surer. For a male one it lies from
 * 0.51 to 1, but is no measure of certainty: as the network gets surer it rises to 1, falls back to 0.51 and rises
 * again (a network's 0.50 gives 1, its 0.52 gives 0.52). Do not rank male faces by it or set a higher threshold. */
typedef struct cv_face_attribute_classify_t {
  int32_t gender;     /* 1 male, 0 female */
  float gender_score; /* 0 to 1 */
  float age;          /* years */
  /* Each 0 to 50, and only with a category "Race". */
  uint32_t yellow : 6, black : 6, white : 6, brown : 6, unused : 8;
} cv_face_attribute_classify_t;

typedef struct cv_face_matrix_attribute_t {
  int32_t gender;    /* the package's label, in ours 1 male, 0 female; 2 when it has none */
  float age;         /* years; -1 when the package does not tell */
  int32_t unused[2]; /* not written */
} cv_face_matrix_attribute_t;

/* The mouth region of a face. Pixel (c, r) of the mask lies at (offset_x + c, offset_y + r) of the image. The mask can
 * reach outside the image, with lips there too, so clip it. It is 0 on bare lips and 255 elsewhere: on skin, teeth, the
 * open mouth, and what covers the lips, such as a finger. A byte below mask_threshold[0] * 255 is lip. */
typedef struct cv_face_segment_t {
  cv_image_t* mask;  /* CV_PIX_FMT_GRAY8 */
  float mouth_score; /* always 0 */
  float mask_threshold[2];
  float offset_x, offset_y;
} cv_face_segment_t;

/* ---- Faces in still images -------------------------------------------------------------------------------------- */

/* Flags of cv_face_create_detector. Landmarks: at most one of the three with POINTS, 106 points without any.
 * The search sees at most 640 pixels of the longer side, and finds faces from about 2 % of that side up to the whole
 * picture. RESIZE_320 takes a third of the work and finds them from about 4 %. */
enum {
  CV_FACE_DETECT_RESIZE_320 = 0x02, /* scale the image so that its longer side has this many pixels */
  CV_FACE_DETECT_RESIZE_480 = 0x04,
  CV_FACE_DETECT_RESIZE_640 = 0x08,
  CV_FACE_DETECT_RESIZE_720 = 0x10,
  CV_FACE_DETECT_RESIZE_960 = 0x20,
  CV_FACE_DETECT_RESIZE_1080 = 0x40,
  CV_FACE_DETECT_RESIZE_1280 = 0x80,
  CV_FACE_DETECT_21_POINTS = 0x100, /* heads have no pose then */
  CV_FACE_DETECT_106_POINTS = 0x200,
  CV_FACE_DETECT_DENSE_POINTS = 0x400,  /* 285 extra points: contour, forehead, brows, nose, lids, lips, irises */
  CV_FACE_DETECT_FAST = 0x1000000,      /* for faces above 80 pixels in a frame of 1280 x 720 */
  CV_FACE_DETECT_STRICT_1 = 0x10000000, /* faces from a score of 0.65 up in place of 0.6; with FAST 0.5 either way */
  CV_FACE_DETECT_STRICT_2 = 0x20000000, /* 0.7; with FAST 0.6 */
  CV_FACE_DETECT_STRICT_3 = 0x40000000  /* 0.75; with FAST 0.7 */
};

/* Makes a detector from the built-in models, or with the detector of a model package when a path is given; the FAST and
 * STRICT flags change nothing then. *handle is written only on success; give it back with cv_face_destroy_detector. */
CV_FACE_API cv_result_t cv_face_create_detector(cv_handle_t* handle, const char* model_path, uint32_t flags);
CV_FACE_API void cv_face_destroy_detector(cv_handle_t handle); /* null is ignored */

/* Finds the faces of an image. `orientation` is a set of cv_orientation bits: each is tried, and the one with the best
 * face counts. Rectangles and points lie in the given image; the pose is that in the turned one. The surest face comes
 * first. Without a face the result is CV_OK, a null array and 0. The array belongs to the caller until
 * cv_face_release_detector_result. */
CV_FACE_API cv_result_t cv_face_detect(cv_handle_t handle, const void* image, cv_pixel_format pixel_format, int width,
                                       int height, int stride, int orientation, cv_face_result_t** p_faces_array,
                                       int* p_faces_count);
CV_FACE_API void cv_face_release_detector_result(cv_face_result_t* faces, int count); /* null is ignored */

/* The score from which on a face is reported. Setting takes values above 0, but one below the package's own threshold
 * finds no more faces than that one. A STRICT flag holds beside this value, and getting does not show it.
 * A moon or a lamp passes for a face now and then. Dropping what has a score below 0.65 and a landmarks.point_score
 * below 0.03 takes away 9 of 15 such finds, and 2 % of the real faces in group photos; with 0.7 in place of 0.65 it is
 * 12 of 15 and 4 %. Asking for a point_score above 0.5 takes 14 of 15 and 13 %: three in ten faces below 30 pixels, one
 * in ten from 30 to 50, none above.
 * A face that is upside down in the given orientation is found now and then, with useless landmarks. */
CV_FACE_API cv_result_t cv_face_detect_get_threshold(cv_handle_t handle, float* threshold);
CV_FACE_API cv_result_t cv_face_detect_set_threshold(cv_handle_t handle, float threshold);

/* With 1 cv_face_detect reports only rectangles and scores, and is faster. */
CV_FACE_API cv_result_t cv_face_detect_disable_alignment(cv_handle_t handle, int disable);

/* They do nothing and always return a negative code. */
CV_FACE_API cv_result_t cv_face_rect_align21p(cv_handle_t handle, const void* image, cv_pixel_format pixel_format,
                                              int width, int height, int stride, cv_rect_t rect, void* result);
CV_FACE_API cv_result_t cv_face_get_face_pose(const cv_point2_t* points, int count, cv_pose_t* pose);

/* ---- Faces in videos -------------------------------------------------------------------------------------------- */

/* Flags of cv_face_create_tracker. Landmarks: at most one of the three with POINTS, 21 points without any.
 * With flags 0, then, heads have no pose. The search for new faces is that of cv_face_detect and costs as much as many
 * followed frames, so a phone wants 106_POINTS | TWO_THREADS | RESIZE_320, or FAST_SEARCH in place of the last. */
enum {
  CV_FACE_TRACK_RESIZE_320 = 0x02, /* look for new faces in a frame whose longer side has this many pixels; use one */
  CV_FACE_TRACK_RESIZE_480 = 0x04,
  CV_FACE_TRACK_RESIZE_640 = 0x08,
  CV_FACE_TRACK_RESIZE_720 = 0x10,
  CV_FACE_TRACK_RESIZE_960 = 0x20,
  CV_FACE_TRACK_RESIZE_1080 = 0x40,
  CV_FACE_TRACK_RESIZE_1280 = 0x80,
  CV_FACE_TRACK_21_POINTS = 0x100, /* heads have no pose then */
  CV_FACE_TRACK_106_POINTS = 0x200,
  CV_FACE_TRACK_DENSE_POINTS = 0x400,  /* 285 extra points, as CV_FACE_DETECT_DENSE_POINTS */
  CV_FACE_TRACK_FINE_MOUTH = 0x1000,   /* with 106 points: a second model places those of the mouth */
  CV_FACE_TRACK_TWO_THREADS = 0x10000, /* look for new faces on a thread of its own: no frame has to wait. For cameras:
                                          a file can be read to its end before the thread has found a face. While frames
                                          come faster than a face can be followed, as under an emulator, one that moves
                                          can stay missing: pass fewer frames */
  CV_FACE_TRACK_DEADLINE = 0x100000,   /* with two threads: another way to catch up with new faces */
  CV_FACE_TRACK_FAST = 0x1000000,      /* for faces above 80 pixels in a frame of 1280 x 720; no dense points */
  CV_FACE_TRACK_FAST_SEARCH = 0x2000000, /* the same with every kind of landmarks */
  CV_FACE_TRACK_STRICT_1 = 0x10000000,   /* as CV_FACE_DETECT_STRICT_1 to 3; creation fails without TWO_THREADS */
  CV_FACE_TRACK_STRICT_2 = 0x20000000,
  CV_FACE_TRACK_STRICT_3 = 0x40000000
};

/* Makes a tracker from the built-in models; model_path is not used. *handle is written only on success; give it back
 * with cv_face_destroy_tracker. */
CV_FACE_API cv_result_t cv_face_create_tracker(cv_handle_t* handle, const char* model_path, uint32_t flags);
CV_FACE_API void cv_face_destroy_tracker(cv_handle_t handle); /* null is ignored */

/* Follows the faces of a video into its next frame. A face keeps its id as long as it is followed, and a tracker uses
 * no id twice. New faces are looked for in the first frame and then at intervals. `orientation` is one cv_orientation.
 * A frame of another size starts afresh. Without a face the result is CV_OK and 0, and *p_faces_array means nothing.
 * How sure the tracker is of a face in this frame stands in landmarks.point_score, not in `score`. Landmarks are
 * steadied, from 106 points up, but well only while one face is in view, in all trackers together. In the first frame
 * of a face that leans, landmarks and roll come out too upright. When a face has jumped from one frame to the next,
 * they can lie in a part of it until the next search. A head that passes closely before a followed one can take over
 * its id: in 11 of 24 trials, in 3 with an interval of 5 in place of 20.
 * After a negative code the faces and their ids stay, and the next frame goes on from there. A search that failed is
 * tried again in the next frame, or after an interval while faces are followed. But a failure on the second thread of
 * TWO_THREADS ends the tracker: every later call gives its code, and a new tracker has to be made.
 * The array belongs to the caller until cv_face_release_tracker_result. */
CV_FACE_API cv_result_t cv_face_track(cv_handle_t handle, const void* image, cv_pixel_format pixel_format,
                                      int image_width, int image_height, int image_stride, int orientation,
                                      cv_face_result_t** p_faces_array, int* p_faces_count);
CV_FACE_API void cv_face_release_tracker_result(cv_face_result_t* faces, int count); /* null is ignored */

/* Forgets the faces; the next frame is searched for new ones. Settings stay. Null is ignored.
 * Call it at a cut, and when the camera is switched: a new person in the place of the old one otherwise keeps the id,
 * and attributes are steadied across both. */
CV_FACE_API void cv_face_reset_tracker(cv_handle_t handle);

/* Settings, for between two frames. The value in force is written to *val unless that is null.
 * The limit: new faces are looked for while fewer are followed, and once after a followed one has jumped. 0:
 * cv_face_track reports none; negative: no limit, as at the start, which *val gives as INT32_MAX. Setting any but 0
 * forgets the followed faces.
 * The interval: frames from one search for new faces to the next, 20 when below 1. A change takes effect at the next
 * multiple of it, with TWO_THREADS at once.
 * For one face, a limit of 1 with an interval of 1 searches every frame while none is followed, and otherwise only
 * after the face has jumped. */
CV_FACE_API cv_result_t cv_face_track_set_detect_face_cnt_limit(cv_handle_t handle, int limit, int* val);
CV_FACE_API cv_result_t cv_face_track_set_detect_interval(cv_handle_t handle, int interval, int* val);

/* Nothing reads these values. The first always returns a negative code. */
CV_FACE_API cv_result_t cv_face_track_set_alignment_threshold(cv_handle_t handle, int threshold, int* val);
CV_FACE_API cv_result_t cv_face_track_set_tracking_config(cv_handle_t handle, int value, float ratio);

/* ---- Age, gender and expression --------------------------------------------------------------------------------- */

/* Three families look at faces that the detector or the tracker has found. Each needs a model package; ours stand
 * beside the library. What they answer are guesses from looks: good for effects and statistics, not for a decision
 * about a person.
 *
 *   attribute detector   attribute_detector.kv   one face: age, gender, smile, expressions
 *   classification       attribute_classify.kv   the faces of a video: age, and a gender that is steadied over time
 *   matrix attributes    attribute_matrix.kv     all faces of an image in one run: age, gender
 *
 * A create function leaves a null handle after a failure. Its flags are 0 or one of the CV_FACE_DETECT_RESIZE flags.
 * The caller provides all memory for the results. Landmarks with a coordinate that is not finite, or with both eyes in
 * one place, are CV_E_INVALID_ARGUMENT. A face may reach beyond the image; what lies outside is taken as blank. A
 * package whose settings do not fit its network gives a negative code, at the latest with the first face; but a matrix
 * handle answers CV_OK, with gender 2 and age -1, when the outputs do not fit. Calls of the attribute detector and of
 * the classification run one at a time in the whole process, whatever their handles. */

CV_FACE_API cv_result_t cv_face_create_attribute_detector(cv_handle_t* handle, const char* model_path, int flags);
CV_FACE_API void cv_face_destroy_attribute_detector(cv_handle_t handle); /* null is ignored */

#define CV_FACE_ATTRIBUTE_ENTRIES 32

/* Looks at one face with 21 or 106 landmarks. Both arrays have CV_FACE_ATTRIBUTE_ENTRIES entries and are written only
 * on success: -1 for all that the package does not tell.
 *
 * Our package fills these entries of results_attribute_feature:
 *   0 age in years   1 percent male   5 percent smile
 * and, in percent, these of results_emotion:
 *   0 neutral   1 happy   2 sad   3 angry   4 fearful   5 disgusted   6 surprised
 *
 * Another package has the categories "age", "gender", "smile" and "emotion" for them, and can also fill
 *   in percent:       3, 4 "glasses" (any; its third label)   6 "mask"   8 "eye"   9 "mouth"   10 "beard"   12 "skin"
 *                     13 "quality"   14 "cover"   15 "expression"   16 "quality_pic"   20 to 31 "race"
 *   on its own scale: 2 "attractive"   11 "luma"   17 "u"   18 "v" */
CV_FACE_API cv_result_t cv_face_attribute_detector_detect(cv_handle_t handle, const void* image,
                                                          cv_pixel_format pixel_format, int width, int height,
                                                          int stride, const cv_face_result_t* face,
                                                          int* results_attribute_feature, int* results_emotion);

/* A null path is CV_E_INVALID_HANDLE here. */
CV_FACE_API cv_result_t cv_face_create_attribute_handle(cv_handle_t* handle, const char* model_path, uint32_t flags);
CV_FACE_API void cv_face_destroy_attribute_handle(cv_handle_t handle); /* null is ignored */

/* Writes record i of the caller's array *attribute_infos for face i. A field whose category ("Gender", "Age", "Race")
 * the package lacks keeps its value; ours has no "Race". Every face needs 106 landmarks, so a tracker needs
 * CV_FACE_TRACK_106_POINTS. The call ends at the first face that fails, and the records before it stay written. Without
 * faces the result is CV_OK, but CV_E_INVALID_ARGUMENT for a CV_PIX_FMT_BGR888 image. Each face writes two lines,
 * "center:..." and "crop_size:...", to standard error.
 *
 * The gender of a face whose point_score is above 9 follows from its last 20 such frames inside the image, by its id;
 * the id -1 has no past. So only the tracker's faces are steadied, and a handle serves one tracker: reset it for
 * another. A face that is first seen with more than a quarter outside the image starts as male, with the score 1, in a
 * photo too. In a frame in which a woman reads as a man she is reported as one, whatever her past: in profile, 8 of 65
 * answers for one of two women. */
CV_FACE_API cv_result_t cv_face_attribute_classify_detect(cv_handle_t handle, const void* image,
                                                          cv_pixel_format pixel_format, int image_width,
                                                          int image_height, int image_stride,
                                                          const cv_face_result_t* faces, int faces_count,
                                                          cv_face_attribute_classify_t** attribute_infos);

/* Forgets all faces. Null is ignored. */
CV_FACE_API void cv_face_attribute_classify_reset(cv_handle_t handle);

/* A path that contains "FaceAttribute", also in the name of a folder, has to lead to a package for the classification:
 * it makes a handle of that family, and the functions below work through it. Any other path makes a matrix handle,
 * which ignores the flags and keeps the memory of its largest call. A null path leaves *handle as it is. */
CV_FACE_API cv_result_t cv_face_create_matrix_attribute_detector(cv_handle_t* handle, const char* model_path,
                                                                 uint32_t flags);
CV_FACE_API void cv_face_destroy_matrix_attribute_detector(cv_handle_t handle); /* null is ignored */

/* Write record i of the caller's array *results_attribute for face i: all of them, or after a failure none. There is at
 * least one face, each with 21 or 106 landmarks. With a matrix handle, stride 0 means packed rows. results_count is not
 * read. The second function is CV_E_NOT_SUPPORTED for a handle of the classification, and for a null handle once this
 * family has made such a one. */
CV_FACE_API cv_result_t cv_face_matrix_attribute_detect(cv_handle_t handle, const void* image,
                                                        cv_pixel_format pixel_format, int width, int height, int stride,
                                                        const cv_face_result_t* faces, int face_count,
                                                        cv_face_matrix_attribute_t** results_attribute,
                                                        int results_count);
CV_FACE_API cv_result_t cv_face_matrix_attribute_detect_with_landmarks(
    cv_handle_t handle, const void* image, cv_pixel_format pixel_format, int width, int height, int stride,
    const cv_face_landmarks_t* landmarks, int face_count, cv_face_matrix_attribute_t** results_attribute,
    int results_count);

/* As cv_face_attribute_classify_reset; a matrix handle has nothing to forget. */
CV_FACE_API void cv_face_matrix_attribute_reset(cv_handle_t handle);

/* ---- The mouth -------------------------------------------------------------------------------------------------- */

/* Finds lips with the model package at the given path: mouth_mask.kv comes with the library. *handle is written only on
 * success; give it back with cv_face_destroy_segment. */
CV_FACE_API cv_result_t cv_face_segment_create_handle(cv_handle_t* handle, const char* model_path);
CV_FACE_API void cv_face_destroy_segment(cv_handle_t handle); /* null is ignored */

/* One record for each of the faces (at least 1) that the detector or the tracker has found in the image. Every face
 * needs its `landmarks.extra` with 106 or 282 points; RGB888 and RGBA8888 images need packed rows. The array belongs to
 * the caller until cv_face_segment_release, which takes the same count; after a failure there is none. A handle that
 * is null or of another kind is CV_E_INVALID_ARGUMENT here. */
CV_FACE_API cv_result_t cv_face_segment_process(cv_handle_t handle, const cv_image_t* image,
                                                const cv_face_result_t* faces, int face_count,
                                                cv_face_segment_t** segments);
CV_FACE_API void cv_face_segment_release(cv_face_segment_t* segments, int count); /* null is ignored */

/* The thresholds that every record carries, from 0 to 1. Both are 0.5 in mouth_mask.kv. */
CV_FACE_API cv_result_t cv_face_segment_get_mask_threshold(cv_handle_t handle, float* first, float* second);

/* ---- Irises ----------------------------------------------------------------------------------------------------- */

/* One iris model serves the whole process. It is built in; creating it again replaces it. Destroying it is possible at
 * any time, also when there is none. */
CV_FACE_API cv_result_t kv_iris_create_handle(void);
CV_FACE_API void kv_iris_destroy(void);

/* Writes an array of 30 floats for each of `count` faces into `outputs`: x, y, 0 of ten points in pixels of the image.
 * Five are for the eye that is left in an upright picture, then five for the other. Each five are the centre of the
 * iris, then its rim towards the nose, above, away from the nose, below. Closed and covered eyes get points too.
 * Give each array back with free(), from C++ too. The handle is not used.
 * CV_E_INVALID_HANDLE while there is no iris model.
 *
 * An output is null for a face that cannot be served. A face needs its `landmarks.extra` with at least 106 points, and
 * the image has to be GRAY8, BGR888, RGB888, BGRA8888 or RGBA8888: convert a camera's 4:2:0 frame first. */
CV_FACE_API cv_result_t kv_iris_process(cv_handle_t handle, const cv_image_t* image, float** outputs,
                                        const cv_face_result_t* faces, int count);

/* ---- Image functions -------------------------------------------------------------------------------------------- */

/* They work on single images or on two batches of equal count, in memory that the caller provides. Where src and dst
 * overlap, a copy of src is made first. An error found in the arguments leaves dst as it was. */

/* Converts src to the pixel format of dst; both have the same size. Nearly every pair of GRAY8, 8-bit colour and 4:2:0
 * formats is served; RGB565, ABGR8888, YUYV and UYVY give GRAY8 and BGR888; GRAY16 gives GRAY8 with its brightness
 * stretched. CV_E_INVALID_PIXEL_FORMAT for any other pair, CV_E_MODEL_FAILED for a 4:2:0 image with an odd side.
 * These want packed rows, and answer CV_E_OPERATION_FAILED to others: GRAY8 from RGB888, RGBA8888, 4:2:0, YUYV and
 * UYVY; 4:2:0 from GRAY8 and from each other; BGR888 from YUYV and UYVY; RGB565 from BGR888. */
CV_FACE_API cv_result_t cv_common_image_color_convert(const cv_image_t* src, cv_image_t* dst);

/* Copies the window rect of src (right and bottom exclusive), which has the size of dst. Same pixel format. */
CV_FACE_API cv_result_t cv_common_image_size_crop(const cv_image_t* src, const cv_rect_t* rect, cv_image_t* dst);

/* No function hands out a record for it. The mask of a cv_face_segment_t goes with its segment, and releasing it here
 * too ends the process. Null is ignored. */
CV_FACE_API void cv_common_image_release(cv_image_t* image);

/* ---- The library ------------------------------------------------------------------------------------------------ */

/* A constant text such as "v6.11.10-vrk". */
CV_FACE_API const char* cv_face_get_version(void);

/* Logs every call (1), or only some failures and a few other lines (0, the default). The lines go to the Android log,
 * elsewhere to standard error. */
CV_FACE_API void cv_face_open_log(uint8_t on);

/* Write the built-in models of the detector, of the tracker, or of both to the log. */
CV_FACE_API void cv_face_detector_info(void);
CV_FACE_API void cv_face_track_info(void);
CV_FACE_API void cv_face_algorithm_info(void);

#ifdef __cplusplus
}
#endif

#endif /* CV_FACE_H_ */
