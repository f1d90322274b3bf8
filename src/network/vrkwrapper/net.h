// The changing half of a network: tensors, their memories, and the layers that run on them. One thread uses a net at a
// time; the nets of one model are independent.
//
//   Net net;
//   net.init(model) && net.reshape();
//   net.getInputTensors()[0]->setFloatMemoryData(pixels);
//   net.forward();
//   net.getTensorByName("score")->getFloatMemoryData(scores);
#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "network/vrkwrapper/net_model.h"
#include "network/vrkwrapper/subnet.h"

namespace qmt::vrkwrapper {

class Net {
 public:
  Net() = default;
  Net(const Net&) = delete;  // its tensors point to it
  Net& operator=(const Net&) = delete;

  // Both count only before init. With reuse, the default, only outputs and kept blobs hold their values after a run;
  // even inputs are overwritten.
  void setMemoryReuse(bool enable) { memory_reuse_ = enable; }
  void keepBlob(const std::string& name) { kept_blobs_.insert(name); }

  // Once, on an initialised model.
  bool init(const NetModel& model);

  // After init, and whenever an input has another shape. All contents are lost. False when a layer refuses the shapes
  // or memory runs out.
  bool reshape();
  // The block that the last reshape could not have, or 0.
  uint64_t missingBytes() const { return missing_bytes_; }

  // Both throw check_error when a layer fails, or when the last reshape did.
  void forward();
  // From one layer through another. An empty start is the first layer, an empty or unknown end the last one; from an
  // unknown start nothing runs.
  void forwardFromTo(const std::string& start, const std::string& end);

  // Null when there is none. An input that no layer reads has no tensor.
  NamedTensor* getTensorByName(const std::string& name) const;
  Layer* getLayerByName(const std::string& name) const;
  const std::vector<NamedTensor*>& getInputTensors() const { return input_tensors_; }
  const std::vector<NamedTensor*>& getOutputTensors() const { return output_tensors_; }

  uint32_t getDeviceType() const { return model_ ? model_->options.device : 0; }
  bool isCudaDevice() const { return getDeviceType() == kCudaDevice; }

  // For a tensor of that layer whose data have moved.
  void recreateExecutors(const Layer* layer);

 private:
  enum class State { kNew, kBroken, kBuilt, kSized };

  bool BuildSubNets();
  std::vector<NamedTensor*> TensorsOf(const std::vector<BlobDesc*>& blobs) const;
  void PlanBlobs();
  void AllocateBlobs();
  void ReleaseBlobs();
  void GrowWorkspace(uint64_t bytes);
  bool FollowProposals();

  const NetModelImpl* model_ = nullptr;
  State state_ = State::kNew;
  bool memory_reuse_ = true;
  std::set<std::string> kept_blobs_;

  std::unique_ptr<Memory> workspace_memory_;
  std::vector<std::unique_ptr<Memory>> blob_memories_;
  BlobMap tensor_map_;
  std::vector<NamedTensor*> input_tensors_, output_tensors_;
  std::vector<std::unique_ptr<SubNet>> subnets_;  // one or two
  bool second_is_shaped_ = false;                 // for the present proposals
  uint64_t missing_bytes_ = 0;
};

using NetImpl = Net;

}  // namespace qmt::vrkwrapper
