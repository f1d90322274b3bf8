/*
 * Faces on the CPU of AArch64 phones: the C interface of libcvface.so. Compiles as C and as C++.
 */
#ifndef CV_FACE_H_
#define CV_FACE_H_

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

#define CV_FACE_API __attribute__((visibility("default")))

/* ---- Results ---------------------------------------------------------------------------------------------------- */

/* Every function that can fail returns one of these. Out-parameters mean something only after CV_OK. Models can answer
 * with further negative codes of their own. */
typedef int32_t cv_result_t;
enum {
  CV_OK = 0,
  CV_E_INVALID_ARGUMENT = -1,      /* null pointer, impossible size or stride, unsupported number of landmarks */
  CV_E_INVALID_HANDLE = -2,        /* null, or a handle of another kind */
  CV_E_OUT_OF_MEMORY = -3,
  CV_E_OPERATION_FAILED = -4,      /* a model could not work on its input */
  CV_E_INVALID_PIXEL_FORMAT = -6,  /* the operation does not take this format */
  CV_E_MODEL_FAILED = -8,          /* a model package cannot be used; also a 4:2:0 image with an odd side */
  CV_E_MODEL_MISSING = -10,
  CV_E_NOT_SUPPORTED = -1000
};

/* An opaque object made by a create function and released by the destroy function of its family. It serves one call at
 * a time; different handles are independent. */
typedef void* cv_handle_t;

/* ---- Images ----------------------------------------------------------------------------------------------------- */

/* Names give the order of the bytes in memory. */
typedef enum cv_pixel_format {
  CV_PIX_FMT_GRAY8 = 0,
  CV_PIX_FMT_YUV420P = 1,  /* Y plane, then U, then V at half width and height; rows must be packed */
  CV_PIX_FMT_NV12 = 2,     /* Y plane, then interleaved U, V */
  CV_PIX_FMT_NV21 = 3,     /* Y plane, then interleaved V, U: the camera format of Android */
  CV_PIX_FMT_BGRA8888 = 4,
  CV_PIX_FMT_BGR888 = 5,
  CV_PIX_FMT_RGBA8888 = 6,
  CV_PIX_FMT_RGB888 = 7,
  CV_PIX_FMT_GRAY16 = 8,
  CV_PIX_FMT_RGB565 = 9,   /* read with red in the high bits of the first byte (pure red is F8 00); a conversion to
                              this format writes a little-endian word with blue in its high bits (pure red is 1F 00) */
  CV_PIX_FMT_ABGR8888 = 10,
  CV_PIX_FMT_PIX64 = 11,   /* 8 bytes per pixel; no operation takes it */
  CV_PIX_FMT_GRAYF32 = 12,
  CV_PIX_FMT_YUYV = 13,
  CV_PIX_FMT_UYVY = 14
} cv_pixel_format;

typedef enum cv_device_t { CV_DEVICE_CPU = 0, CV_DEVICE_CUDA = 1, CV_DEVICE_OCL = 2 } cv_device_t;

/* How far the picture must be turned clockwise on the screen until faces stand upright. */
typedef enum cv_orientation {
  CV_ORIENTATION_0 = 1,
  CV_ORIENTATION_90 = 2,
  CV_ORIENTATION_180 = 4,
  CV_ORIENTATION_270 = 8
} cv_orientation;

typedef struct cv_time_t {
  int64_t seconds;
  int64_t microseconds;
} cv_time_t;

typedef struct cv_image_t {
  void* data;                /* first pixel, or an array of `count` pointers when image_pointers is set */
  uint32_t pixel_format;     /* cv_pixel_format */
  int32_t width;             /* pixels */
  int32_t height;            /* rows; of the Y plane in the 4:2:0 formats */
  int32_t stride;            /* bytes from row to row; the image functions take 0 for packed rows */
  cv_time_t time_stamp;      /* of the frame, may be 0 */
  uint32_t device;           /* cv_device_t; the library reads CV_DEVICE_CPU */
  int32_t count;             /* images in a batch; 0 counts as 1 */
  uint32_t image_pointers;   /* 0: one block holds all images */
} cv_image_t;

/* ---- Faces ------------------------------------------------------------------------------------------------------ */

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
 * 0: counter-clockwise on the screen. */
typedef struct cv_pose_t {
  float yaw, pitch, roll;
} cv_pose_t;

/* What a model says beside the landmarks themselves. */
typedef struct cv_face_extra_landmarks_t {
  float affine_mat[9];  /* 3 x 3, row by row: the crop that the model saw */
  cv_point3_t* points;
  int32_t count;
  int32_t aux0;         /* side of the model's input in pixels */
  float aux1, aux2;     /* scores of the two eyes */
  float aux3;           /* score of the mouth */
} cv_face_extra_landmarks_t;

typedef struct cv_face_landmarks_t {
  cv_point3_t* points;               /* `count` landmarks in pixels of the image; z belongs to the model */
  uint8_t* occlusion;                /* a byte per point, non-zero for a VISIBLE point; may be null */
  int32_t count;                     /* 21, 106 or 282 */
  int32_t aux0;
  float point_score;                 /* confidence of the landmarks */
  float aux1;
  cv_face_extra_landmarks_t* extra;  /* may be null */
  float* point_values;               /* a value per point; may be null */
  int32_t aux2, aux3;
} cv_face_landmarks_t;

#define CV_FACE_MAX_EXTENDED_POINTS 512

/* A face as the detector and the tracker report it. The library allocates arrays of these records, and the release
 * function of the family frees them. They stay valid when the handle is destroyed. */
typedef struct cv_face_result_t {
  cv_rect_t rect;
  float score;
  cv_pose_t pose;
  float eye_dist;                /* pixels between the eye centres; 0 when unknown */
  int32_t id;                    /* tracker: the same for a face as long as it is followed */
  cv_face_landmarks_t landmarks;
  cv_point2_t points_ext[CV_FACE_MAX_EXTENDED_POINTS];
  int32_t points_ext_count;
  uint8_t points_ext_occlusion[CV_FACE_MAX_EXTENDED_POINTS]; /* non-zero for a VISIBLE point */
} cv_face_result_t;

typedef struct cv_face_attribute_classify_t {
  int32_t gender;      /* 1 male, 0 female */
  float gender_score;
  float age;           /* years */
  uint32_t yellow : 6, black : 6, white : 6, brown : 6, unused : 8; /* each 0 to 50 */
} cv_face_attribute_classify_t;

typedef struct cv_face_matrix_attribute_t {
  int32_t gender;
  float age;
  int32_t unused[2];
} cv_face_matrix_attribute_t;

/* The mouth region of a face. Pixel (c, r) of the mask lies at (offset_x + c, offset_y + r) of the image. */
typedef struct cv_face_segment_t {
  cv_image_t* mask;         /* CV_PIX_FMT_GRAY8 */
  float mouth_score;        /* always 0 */
  float mask_threshold[2];
  float offset_x, offset_y;
} cv_face_segment_t;

/* ---- Image functions -------------------------------------------------------------------------------------------- */

/* They work on single images or on two batches of equal count, in memory that the caller provides. An error found in
 * the arguments leaves dst as it was. */

/* Converts src to the pixel format of dst; both have the same size. Nearly every pair of GRAY8, 8-bit colour and 4:2:0
 * formats is served; RGB565, ABGR8888, YUYV and UYVY give GRAY8 and BGR888; GRAY16 gives GRAY8 with its brightness
 * stretched. CV_E_INVALID_PIXEL_FORMAT for any other pair, CV_E_MODEL_FAILED for a 4:2:0 image with an odd side. */
CV_FACE_API cv_result_t cv_common_image_color_convert(const cv_image_t* src, cv_image_t* dst);

/* Copies the window rect of src (right and bottom exclusive), which has the size of dst. Same pixel format. */
CV_FACE_API cv_result_t cv_common_image_size_crop(const cv_image_t* src, const cv_rect_t* rect, cv_image_t* dst);

/* Frees an image record, with its pixels, that the library has allocated. Null is ignored. */
CV_FACE_API void cv_common_image_release(cv_image_t* image);

/* ---- The library ------------------------------------------------------------------------------------------------ */

/* A constant text such as "v6.11.10-vrk". */
CV_FACE_API const char* cv_face_get_version(void);

/* Logs every call (1) or only failures (0, the default) to the Android log, elsewhere to standard error. */
CV_FACE_API void cv_face_open_log(uint8_t on);

/* Write the built-in models of the detector, of the tracker, or of both to the log. */
CV_FACE_API void cv_face_detector_info(void);
CV_FACE_API void cv_face_track_info(void);
CV_FACE_API void cv_face_algorithm_info(void);

#ifdef __cplusplus
}
#endif

#endif /* CV_FACE_H_ */
