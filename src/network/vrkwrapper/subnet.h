// Layers that are reshaped together and run one after the other. A net has one such group, and a second one for the
// layers behind a proposal layer: their batch is the number of proposals, which only a run tells.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <set>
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

  // Watches those tops of the other's proposal layers that layers of this one read. While all that a layer depends on
  // are empty, it is idle: its tops are empty too, and it is neither shaped nor run.
  void WatchProposalsOf(const SubNet& first);
  // True when a watched top has other dims than the last Reshape left it with. Under a view in place that is after
  // every run of its proposal layer.
  bool WatchedShapeChanged() const;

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

  // The first of that name, or null.
  Layer* FindLayer(const std::string& name) const;
  const std::vector<std::unique_ptr<Layer>>& layers() const { return layers_; }

 private:
  using Tensors = std::set<const Tensor*>;

  size_t PositionOf(const std::string& name) const;  // the number of layers when there is none
  void CreateExecutorAt(size_t position);
  void RunAt(size_t position);

  std::vector<std::unique_ptr<Layer>> layers_;
  // One for each layer.
  std::vector<std::unique_ptr<Executor>> executors_;  // null before the first reshape
  std::vector<Tensors> sources_;                      // the watched tops that it depends on
  std::vector<bool> idle_;                            // as the last Reshape has found

  std::map<const Tensor*, std::array<uint64_t, 4>> watched_;  // with the dims that the last Reshape has left
};

}  // namespace qmt::vrkwrapper
