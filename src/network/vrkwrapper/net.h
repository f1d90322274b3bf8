// The changing half of a network: tensors, their memories, and the layers that run on them. One thread uses a net at a
// time; the nets of one model are independent.
//
//   Net net;
//   net.init(model) && net.reshape();
//   net.getInputTensors()[0]->setFloatMemoryData(pixels);
//   net.forward();
//   net.getTensorByName("score")->getFloatMemoryData(scores);
//
// The layers run one after the other, in the order of the description. How many proposals a proposal layer finds, only
// the run tells. So the layers that depend on them are shaped again within the run: each at its turn, and only when the
// extents of its bottoms have changed since the last run. While there are no proposals for it, a layer is idle: its
// tops are empty too, and it is neither shaped nor run.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "network/vrkwrapper/net_model.h"

namespace qmt::vrkwrapper {

class Net {
 public:
  Net() = default;
  Net(const Net&) = delete;  // its tensors point to it
  Net& operator=(const Net&) = delete;

  // Both count only before init. With reuse, the default, only outputs and kept blobs are sure to hold their values
  // after a run, which Tensor::holdsItsValues tells; even inputs are overwritten.
  void setMemoryReuse(bool enable) { memory_reuse_ = enable; }
  void keepBlob(const std::string& name) { kept_blobs_.insert(name); }

  // Once, on an initialised model.
  bool init(const NetModel& model);

  // After init, and whenever an input has another shape. All contents are lost. False when a layer refuses the shapes
  // or a block of memory cannot be had; std::bad_alloc passes.
  bool reshape();
  // The block that the last reshape could not have, or 0.
  uint64_t missingBytes() const { return missing_bytes_; }

  // Both throw check_error when a layer fails, or when the last reshape did, and insufficient_memory or std::bad_alloc
  // when memory runs out.
  void forward();
  // From one layer through another. An empty start is the first layer, an empty or unknown end the last one; from an
  // unknown start nothing runs. Ranges that follow each other give what one whole run gives: the layers behind the end
  // stay as they are.
  void forwardFromTo(const std::string& start, const std::string& end);

  // Null when there is none. An input that no layer reads has no tensor.
  NamedTensor* getTensorByName(const std::string& name) const;
  Layer* getLayerByName(const std::string& name) const;
  // A layer that writes over an input may have left another shape there: give it its own before the next data.
  const std::vector<NamedTensor*>& getInputTensors() const { return input_tensors_; }
  const std::vector<NamedTensor*>& getOutputTensors() const { return output_tensors_; }

  uint32_t getDeviceType() const { return model_ ? model_->options.device : 0; }
  bool isCudaDevice() const { return getDeviceType() == kCudaDevice; }

  // For a tensor of that layer whose data have moved.
  void recreateExecutors(const Layer* layer);

 private:
  enum class State { kNew, kBroken, kBuilt, kSized };

  // A layer, with the shapes that its blobs have at its turn. A later layer may give the same blobs other ones.
  struct Step {
    struct Bottom {
      const Step* maker;  // null for an input of the net
      size_t top;         // of the maker
      ShapedDesc shape;   // for which this layer was shaped last
    };
    enum State { kUnshaped, kShaped, kIdle };

    std::unique_ptr<Layer> layer;
    std::unique_ptr<Executor> executor;  // null before the first reshape
    std::vector<Bottom> bottoms;
    std::vector<ShapedDesc> tops;
    bool proposes = false;             // is a proposal layer
    std::vector<const Step*> sources;  // the makers of bottoms that propose or have sources themselves
    State state = kUnshaped;

    void KeepTops();
    void ShapeTops() const;
    bool HasNoProposals() const;
  };

  bool CreateLayers();
  void ConnectLayers();
  std::vector<Tensor*> Connect(Layer& layer, const std::vector<BlobDesc*>& operands);
  std::vector<NamedTensor*> TensorsOf(const std::vector<BlobDesc*>& blobs) const;
  void PlanBlobs();
  void AllocateBlobs();
  void ReleaseBlobs();
  void GrowWorkspace(uint64_t bytes);
  void Prepare(std::span<Step> steps);
  void CreateExecutor(Step& step);
  void Follow(Step& step);
  void Run(size_t first, size_t last);
  size_t PositionOf(const std::string& layer) const;  // the number of layers when there is none

  const NetModelImpl* model_ = nullptr;
  State state_ = State::kNew;
  bool memory_reuse_ = true;
  std::set<std::string> kept_blobs_;

  std::unique_ptr<Memory> workspace_memory_;
  std::vector<std::unique_ptr<Memory>> blob_memories_;
  std::map<std::string, std::unique_ptr<NamedTensor>> tensor_map_;
  std::vector<NamedTensor*> input_tensors_, output_tensors_;
  std::vector<Step> steps_;  // in the order of the description
  uint64_t missing_bytes_ = 0;
};

using NetImpl = Net;

}  // namespace qmt::vrkwrapper
