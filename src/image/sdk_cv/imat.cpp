/*
 * Builds the records behind images and tensors: it works out dims and byte steps, allocates or
 * borrows the blocks, and makes copies and views. The public constructors with arguments fill a
 * Rep through Tensor or Image and hand it to one of two private constructors, which allocate
 * memory or take the caller's. Both run InitSteps before the buffers are set and ResetSyncObject
 * after. CreateLike allocates anew, while Region copies the Rep and shifts its pointers, so a view
 * shares elements, owners and sync object with its source.
 */
#include "image/sdk_cv/imat.h"

#include <limits>
#include <new>
#include <utility>

#include "image/sdk_cv/engine.h"
#include "image/sdk_cv/formats.h"

namespace sdk_cv {
namespace {

IMat::Rep Tensor(IMatDevice device, const DimArray& dims, ElementType type, const DimArray& steps) {
  IMat::Rep rep;
  rep.device_ = device;
  rep.dims_ = dims;
  rep.element_type_ = type;
  rep.steps_ = steps;
  return rep;
}

// Rows, cols and format have to be set before SetImageDims, which derives dims, channels and
// element type from them; the values passed to Tensor for those are placeholders.
IMat::Rep Image(IMatDevice device, int number, int rows, int cols, PixelFormat format, const DimArray& steps) {
  IMat::Rep rep = Tensor(device, {}, ELEMENT_TYPE_NONE, steps);
  rep.rows_ = rows;
  rep.cols_ = cols;
  rep.format_ = format;
  rep.SetImageDims(number);
  return rep;
}

std::vector<Buffer> Borrow(const std::vector<void*>& planes, const std::vector<std::shared_ptr<void>>& owners = {}) {
  std::vector<Buffer> buffers;
  for (size_t i = 0; i < planes.size(); ++i) {
    buffers.emplace_back(planes[i], i < owners.size() ? owners[i] : nullptr);
  }
  return buffers;
}

// The steps of elements that lie without gaps in a block of these extents.
DimArray StepsOf(const DimArray& extents, ElementType type) {
  // Works from the innermost dim outwards: {2, 480, 640, 3} in bytes gives {921600, 1920, 3, 1}.
  // The outermost extent is not multiplied in, so the int limit holds for one image, not for the
  // whole batch.
  DimArray steps(extents.size());
  int64_t step = ElementSize(type);
  for (size_t i = steps.size(); i-- > 0;) {
    steps[i] = static_cast<int>(step);
    if (i > 0) step *= extents[i];
    if (step > std::numeric_limits<int>::max()) throw std::bad_alloc();
  }
  return steps;
}

// Rounds up to a multiple of 1 << exponent: 637 with exponent 4 gives (637 + 15) / 16 * 16 = 640.
// The sum is taken in 64 bits so that it cannot wrap before the check.
int RoundUp(int extent, int exponent) {
  const int64_t unit = int64_t{1} << exponent, rounded = (extent + unit - 1) / unit * unit;
  if (rounded > std::numeric_limits<int>::max()) throw std::bad_alloc();
  return static_cast<int>(rounded);
}

// Pads a copy of the extents, so the gaps show in the steps alone and Dims() keeps the real sizes.
// Tensors get dense steps, whatever the Context asks for.
DimArray DefaultStepsOf(const IMat& m) {
  DimArray extents = m.Dims();
  if (const Context& context = Context::Instance(); context.align && m.IsImage()) {
    const int rows = InfoOf(m.Format()).layout == PixelLayout::kPlanar ? 2 : 1;  // the columns follow
    extents[rows] = RoundUp(extents[rows], context.row_exponent);
    extents[rows + 1] = RoundUp(extents[rows + 1], context.column_exponent);
  }
  return StepsOf(extents, m.ElemType());
}

AbstractDeviceContext& ContextOf(const IMat& m) { return Context::Instance().Device(m.Device()); }

}  // namespace

void IMat::Rep::SetImageDims(int number) {
  const FormatInfo& info = InfoOf(format_);
  if (info.layout == PixelLayout::kNone) throw base::ImageError("invalid format");
  const bool subsampled = info.layout == PixelLayout::kSubsampled;
  if (subsampled && rows_ % 2 != 0) throw base::ImageError("420P/NV12/NV21 format rows should be even");
  // Keeps rows_ / 2 * 3 below within int: the largest rows_ let through, 1431655764, gives
  // 2147483646.
  if (subsampled && rows_ > std::numeric_limits<int>::max() / 3 * 2) throw std::bad_alloc();
  channels_ = info.channels;
  element_type_ = info.element;
  if (info.layout == PixelLayout::kPlanar) {
    dims_ = {number, channels_, rows_, cols_};
  } else {
    dims_ = {number, subsampled ? rows_ / 2 * 3 : rows_, cols_, channels_};
  }
}

IMat::IMat() : rep_(std::make_shared<Rep>()) {}

IMat::IMat(IMatDevice device, const DimArray& dims, ElementType type, const DimArray& steps, bool separate)
    : IMat(Tensor(device, dims, type, steps), separate) {}

IMat::IMat(IMatDevice device, int number, int rows, int cols, PixelFormat format, const DimArray& steps, bool separate)
    : IMat(Image(device, number, rows, cols, format, steps), separate) {}

IMat::IMat(IMatDevice device, const DimArray& dims, ElementType type, void* data, const DimArray& steps)
    : IMat(Tensor(device, dims, type, steps), Borrow({data})) {}

IMat::IMat(IMatDevice device, int number, int rows, int cols, PixelFormat format, void* data, const DimArray& steps)
    : IMat(Image(device, number, rows, cols, format, steps), Borrow({data})) {}

IMat::IMat(IMatDevice device, int rows, int cols, PixelFormat format, const std::vector<void*>& planes,
           const std::vector<std::shared_ptr<void>>& owners, const DimArray& steps)
    : IMat(Image(device, static_cast<int>(planes.size()), rows, cols, format, steps), Borrow(planes, owners)) {}

IMat::IMat(Rep rep, bool separate) : rep_(std::make_shared<Rep>(std::move(rep))) {
  if (rep_->device_ == DEV_DEFAULT) rep_->device_ = Context::Instance().DefaultDevice();
  base::Check(rep_->device_ != DEV_NONE, "rep_->device_ != DEV_NONE");
  InitSteps();
  rep_->buffers_.resize(separate ? Number() : 1);
  // Steps()[0] spans one image with its padding, so a separate block needs it once and a common
  // block once per image.
  const size_t bytes = size_t{1} * Steps()[0] * (separate ? 1 : Number());
  for (Buffer& buffer : rep_->buffers_) ContextOf(*this).Allocate(buffer, bytes);
  ResetSyncObject();
}

IMat::IMat(Rep rep, std::vector<Buffer> buffers) : rep_(std::make_shared<Rep>(std::move(rep))) {
  base::Check(rep_->device_ != DEV_NONE && rep_->device_ != DEV_DEFAULT, "device != DEV_NONE && device != DEV_DEFAULT");
  for (const Buffer& buffer : buffers) base::Check(buffer.first, "data");
  InitSteps();
  rep_->buffers_ = std::move(buffers);
  ResetSyncObject();
}

DimArray IMat::DenseSteps() const { return StepsOf(Dims(), ElemType()); }

void IMat::InitSteps() {
  base::Check(Dims().size() > 1, "dims.size() > 1");
  base::Check(Dim(0) > 0, "rep_->dims_[0] != 0");
  for (int dim : Dims()) base::Check(dim > 0 && ElementSize(ElemType()) > 0, "auto_steps[0] != 0");
  const DimArray dense = DenseSteps();
  // The marker is known by its size and first entry. The steps that replace it have one entry per
  // dim, so it also works for tensors that do not have four dims.
  if (Steps().size() == 4 && Steps()[0] == -1) rep_->steps_ = DefaultStepsOf(*this);
  if (rep_->steps_.empty()) rep_->steps_ = dense;
  base::Check(Steps().size() == Dims().size(), "rep_->steps_.size() == rep_->dims_.size()");
  // Looks at the outermost step alone. A region with fewer rows or columns keeps the wider steps
  // of its source and comes out false; one that only leaves out images stays true.
  rep_->contiguous_ = Steps()[0] == dense[0];
}

uint8_t* IMat::Data(int i) const {
  if (Separate()) return static_cast<uint8_t*>(rep_->buffers_[i].first);
  return static_cast<uint8_t*>(rep_->buffers_[0].first) + ptrdiff_t{i} * Steps()[0];
}

size_t IMat::ByteSize() const {
  size_t size = ElementSize(ElemType());
  for (int dim : Dims()) size *= dim;
  return size;
}

void IMat::CopyTo(IMat& m, bool* pending) const {
  if (&m == this) return;
  base::Check(ElemType() == m.ElemType(), "GetRep()->element_type_ == m.rep_->element_type_");
  base::Check(Dims() == m.Dims(), "GetRep()->dims_ == m.rep_->dims_");
  // Its chroma rows are half a step apart: a copy row by row would mix them up.
  base::Check(Format() != PIX_FMT_YUV420P || Steps()[1] == m.Steps()[1], "Steps()[1] == m.Steps()[1]");
  // The other device knows how to copy from and to the CPU.
  const IMat& worker = Device() == DEV_CPU ? m : *this;
  // One side has to be on the CPU, or both on the same device. Between two other devices a copy
  // has to go through the CPU in two steps.
  base::Check(m.Device() == DEV_CPU || m.Device() == worker.Device(), "dev == m.rep_->device_");
  ContextOf(worker).Copy(*this, m, pending);
}

// The copied Rep must drop its buffers, or it would hold on to the source's memory until the new
// blocks replace them. Emptied steps and the DefaultSteps() marker are both resolved by InitSteps.
// With kSame, a copy of a region keeps the wide steps and allocates for them.
IMat IMat::CreateLike(IMatDevice device, StepMode steps, BufferMode buffers) const {
  Rep rep = *rep_;
  if (device != DEV_NONE) rep.device_ = device;
  rep.region_ = false;
  if (steps == StepMode::kDense) rep.steps_ = {};
  if (steps == StepMode::kDefault) rep.steps_ = DefaultSteps();
  rep.buffers_.clear();
  return IMat(std::move(rep), buffers == BufferMode::kSame ? Separate() : buffers == BufferMode::kSeparate);
}

// A padded YUV420P image cannot be made dense this way, since CopyTo wants equal row steps;
// StepMode::kSame keeps them.
IMat IMat::To(IMatDevice device, StepMode steps, BufferMode buffers, bool* pending) const {
  IMat copy = CreateLike(device, steps, buffers);
  CopyTo(copy, pending);
  return copy;
}

IMat IMat::Region(const DimArray& indices, const DimArray& sizes) const {
  base::Check(indices.size() == Dims().size() && sizes.size() == Dims().size(),
              "indices.size() == GetRep()->dims_.size() && dims.size() == GetRep()->dims_.size()");
  // The outermost index is left out because Data(image) adds it, by buffer or by step. In a dense
  // 640-column BGR24 image, row 10 and column 20 give 10 * 1920 + 20 * 3 = 19260.
  ptrdiff_t offset = 0;  // inside an image
  for (size_t i = 0; i < sizes.size(); ++i) {
    base::Check(indices[i] >= 0 && sizes[i] > 0 && int64_t{indices[i]} + sizes[i] <= Dim(i),
                "indices[i] >= 0 && dims[i] > 0 && indices[i] + dims[i] <= GetRep()->dims_[i]");
    if (i > 0) offset += ptrdiff_t{indices[i]} * Steps()[i];
  }
  IMat view = *this;
  view.rep_ = std::make_shared<Rep>(*rep_);
  view.rep_->dims_ = sizes;
  view.rep_->region_ = true;
  view.rep_->buffers_.clear();
  for (int i = 0; i < (Separate() ? sizes[0] : 1); ++i) {
    const int image = indices[0] + i;
    view.rep_->buffers_.emplace_back(Data(image) + offset, rep_->buffers_[Separate() ? image : 0].second);
  }
  view.InitSteps();
  return view;
}

IMat IMat::GetImage(int index) const {
  base::Check(index >= 0 && index < Number(), "index < GetRep()->dims_[0]");
  DimArray indices(Dims().size()), sizes = Dims();
  indices[0] = index;
  sizes[0] = 1;
  IMat image = Region(indices, sizes);
  // Region marks its result as a part, but a whole image has foreign bytes between its rows only
  // if its source had them.
  image.rep_->region_ = rep_->region_;
  return image;
}

void IMat::ResetSyncObject() { sync_ = ContextOf(*this).CreateSyncObject(rep_->buffers_); }
// The calls from here on need a sync object, which a default-made IMat lacks. Copies and views use
// the same one as their source.
void IMat::Sync(bool access_from_deviceside) { sync_->Sync(ContextOf(*this), access_from_deviceside); }
void IMat::SyncWrite(bool write_from_deviceside, bool write_asyncly) {
  sync_->SyncWrite(ContextOf(*this), write_from_deviceside, write_asyncly);
}
bool IMat::IsSyncDone() { return sync_->IsDone(ContextOf(*this)); }
// The stored IMat holds a share of its Rep, which therefore lives at least until
// ClearDependencies, even if the caller drops its own.
void IMat::AddDependency(IMat m) { sync_->dependencies_.push_back(std::make_shared<IMat>(std::move(m))); }
void IMat::ClearDependencies() { sync_->dependencies_.clear(); }

}  // namespace sdk_cv
