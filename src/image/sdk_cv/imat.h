// The image and tensor record of the image operations.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "image/sdk_cv/device.h"
#include "image/sdk_cv/types.h"

namespace sdk_cv {

// In place of steps: dense ones, or for images padded ones when the Context asks for alignment.
inline DimArray DefaultSteps() { return {-1, 0, 0, 0}; }

// How a new record lies in memory that is made like another.
enum class StepMode { kDense, kDefault, kSame };
enum class BufferMode { kOne, kSeparate, kSame };

// A block of elements with up to 8 dimensions: a batch of images when it has a pixel format, else a plain tensor.
// Copies share the elements; CopyTo and To copy them.
//
// An image has the dims {number, rows, cols, channels}, or {number, channels, rows, cols} with planar formats. A 4:2:0
// image is one channel of rows / 2 * 3 rows. `steps` are byte distances, one for each dim; empty means dense. What a
// request can break throws base::ImageError.
class IMat {
 public:
  struct Rep {
    int rows_ = 0, cols_ = 0, channels_ = 0;  // 0 for a tensor
    PixelFormat format_ = PIX_FMT_NONE;
    IMatDevice device_ = DEV_NONE;
    ElementType element_type_ = ELEMENT_TYPE_NONE;
    bool contiguous_ = true;  // the outermost step is the dense one
    bool region_ = false;     // a part of something larger: what lies between its rows is not its own
    DimArray dims_, steps_;
    std::vector<Buffer> buffers_;  // one for everything, or one for each index of the outermost dimension

    void SetImageDims(int number);
  };

  IMat();
  // New memory; `separate` gives every image its own block.
  IMat(IMatDevice device, const DimArray& dims, ElementType type, const DimArray& steps = {}, bool separate = false);
  IMat(IMatDevice device, int number, int rows, int cols, PixelFormat format, const DimArray& steps = {},
       bool separate = false);
  // Over memory of the caller.
  IMat(IMatDevice device, const DimArray& dims, ElementType type, void* data, const DimArray& steps = {});
  IMat(IMatDevice device, int number, int rows, int cols, PixelFormat format, void* data, const DimArray& steps = {});
  // One block for each image. Without owners the memory is the caller's.
  IMat(IMatDevice device, int rows, int cols, PixelFormat format, const std::vector<void*>& planes,
       const std::vector<std::shared_ptr<void>>& owners = {}, const DimArray& steps = {});

  int Rows() const { return rep_->rows_; }
  int Cols() const { return rep_->cols_; }
  int Channels() const { return rep_->channels_; }
  PixelFormat Format() const { return rep_->format_; }
  IMatDevice Device() const { return rep_->device_; }
  ElementType ElemType() const { return rep_->element_type_; }
  const DimArray& Dims() const { return rep_->dims_; }
  int Dim(int i) const { return rep_->dims_[i]; }
  const DimArray& Steps() const { return rep_->steps_; }
  int Number() const { return rep_->dims_[0]; }
  bool Contiguous() const { return rep_->contiguous_; }
  bool Separate() const { return rep_->buffers_.size() > 1; }
  bool Empty() const { return !rep_ || rep_->buffers_.empty(); }  // also after a move
  bool IsImage() const { return rep_->format_ != PIX_FMT_NONE; }
  Rep* GetRep() const { return rep_.get(); }

  // First byte of index i of the outermost dimension.
  uint8_t* Data(int i = 0) const;
  template <class T>
  T* Data(int i = 0) const {
    return reinterpret_cast<T*>(Data(i));
  }
  size_t ByteSize() const;  // of the elements alone
  DimArray DenseSteps() const;

  // Equal dims and element types, and for YUV420P equal row steps. Between whole images with equal steps the gaps are
  // copied too.
  void CopyTo(IMat& m, bool* pending = nullptr) const;
  // A record of the same kind with new memory, and one that holds a copy of the elements as well. DEV_NONE: on the
  // same device.
  IMat CreateLike(IMatDevice device, StepMode steps = StepMode::kDense, BufferMode buffers = BufferMode::kSame) const;
  IMat To(IMatDevice device, StepMode steps = StepMode::kDense, BufferMode buffers = BufferMode::kSame,
          bool* pending = nullptr) const;
  // A view of a part.
  IMat Region(const DimArray& indices, const DimArray& sizes) const;
  IMat GetImage(int index) const;

  void Sync(bool access_from_deviceside);
  void SyncWrite(bool write_from_deviceside, bool write_asyncly);
  bool IsSyncDone();
  void AddDependency(IMat m);
  void ClearDependencies();

 private:
  IMat(Rep rep, bool separate);
  IMat(Rep rep, std::vector<Buffer> buffers);
  void InitSteps();
  void ResetSyncObject();

  std::shared_ptr<Rep> rep_;
  std::shared_ptr<SyncObject> sync_;
};

}  // namespace sdk_cv
