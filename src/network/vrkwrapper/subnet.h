// Layers that are reshaped together and run one after the other. A net has one such group, and a second one for the
// layers behind a proposal layer: their batch is the number of proposals, which only a run tells.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "network/vrkwrapper/layer.h"

namespace qmt::vrkwrapper {

using BlobMap = std::map<std::string, std::unique_ptr<NamedTensor>>;

bool IsProposalLayer(const LayerParameter& layer);

class SubNet {
 public:
  // Takes the tensors of the layers from `blobs`, and adds those that are missing. False when the backend has no
  // layer of a type.
  bool CreateLayers(const NetModelImpl& model, const std::vector<const LayerParameter*>& group, BlobMap& blobs);

  // The steps of a reshape, in their order.
  void Reshape();
  uint64_t ComputeWorkspaceSizes();  // the largest
  void SetWorkspace(void* workspace);
  void CreateExecutors();

  void RecreateExecutor(const Layer* layer);

  void Run();
  // Both layers included. An empty start is the first layer; from an unknown one nothing runs. An empty or unknown
  // end is the last layer.
  void RunRange(const std::string& start, const std::string& end);

  // The first top of the last proposal layer is watched. True once for each change of its shape.
  bool WatchedShapeChanged();
  bool WatchedIsEmpty() const { return watched_ && watched_->batch() == 0; }

  // The first of that name, or null.
  Layer* FindLayer(const std::string& name) const;
  const std::vector<std::unique_ptr<Layer>>& layers() const { return layers_; }

 private:
  size_t PositionOf(const std::string& name) const;  // the number of layers when there is none
  void RecreateExecutorAt(size_t position);
  void CreateExecutorAt(size_t position);
  std::array<uint64_t, 4> WatchedDims() const;

  std::vector<std::unique_ptr<Layer>> layers_;
  std::vector<std::unique_ptr<Executor>> executors_;  // one for each layer, null before the first reshape
  const Tensor* watched_ = nullptr;
  size_t watched_index_ = 0;
  std::array<uint64_t, 4> saved_dims_ = {};
};

}  // namespace qmt::vrkwrapper
