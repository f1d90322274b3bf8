// What all kinds of networks share: blobs go in by position, outputs come back as copies, and a failed run returns
// none. A kind only settles shapes, finds, writes and reads tensors, and executes.
#pragma once

#include <map>
#include <optional>
#include <span>

#include "sdk_model/model.h"

namespace protector {

class NetworkModel : public CaffeModel {
 public:
  using CaffeModel::Run;
  std::vector<ShadowBlob> Run(std::vector<ShadowBlob>& inputs, const char* start, const char* end,
                              bool native) override;
  std::vector<ShadowBlob> Run(std::vector<ShadowBlob>& inputs, const std::vector<std::string>& starts,
                              const std::vector<std::string>& ends, bool native) override;
  int RunOnly(std::vector<ShadowBlob>& inputs) override;

  int GetOutputNum() override { return static_cast<int>(outputs_.size()); }
  std::vector<ShadowBlob> GetOutput(bool native) override;
  int GetOutputFeatureLength() override;
  sdk_cv::ElementType PreferredType() override;
  std::vector<std::string> GetLayerNames() override { return {}; }

  void SetBlobByName(const std::string& name, ShadowBlob& blob) override;
  ShadowBlob GetBlobByName(const std::string& name, bool native) override;

  shape_t GetInputDimension(int index) override;
  shape_t GetOutputDimension(int index) override;

 protected:
  using Names = std::vector<std::string>;

  // A tensor of the engine, as it is until the shapes change.
  struct TensorInfo {
    std::string name;
    shape_t shape{};
    sdk_cv::ElementType element_type = sdk_cv::ELEMENT_TYPE_FLOAT;
    void* own = nullptr;  // for a kind that does not reach its tensors by name
    bool lost = false;    // another tensor has taken the memory of its values

    size_t Elements() const { return size_t{1} * shape[0] * shape[1] * shape[2] * shape[3]; }
  };

  virtual TensorInfo Input(size_t index) = 0;
  virtual TensorInfo Output(size_t index) { return Find(outputs_[index]).value(); }
  virtual std::optional<TensorInfo> Find(const std::string& name) = 0;

  // A kind can be stricter about the types and layouts of its inputs.
  virtual bool Takes(const ShadowBlob&) const { return true; }
  // One for each input. False when the network refuses them.
  virtual bool SetInputShapes(std::span<const shape_t> shapes) = 0;
  // All elements, in planes: floats, or those of the tensor's own type.
  virtual bool Write(const TensorInfo& tensor, sdk_cv::ElementType type, const void* data) = 0;
  virtual void Read(const TensorInfo& tensor, sdk_cv::ElementType type, void* data) = 0;
  // Either list can be empty. Returns the engine's status. Throws std::bad_alloc.
  virtual int Execute(const Names& starts, const Names& ends) = 0;

  [[noreturn]] virtual void FailInput() const = 0;
  virtual ShadowBlob UnknownBlob() const = 0;  // the answer for a name that is not there, or an exception

  bool LastRunFailed() const { return failed_; }

  // Init sets these two.
  std::string name_;
  Names outputs_;  // what a run returns, in this order

 private:
  void SetInputs(std::span<const ShadowBlob> inputs);
  void WriteBatch(std::span<const ShadowBlob> blobs, const TensorInfo& tensor);
  int SetAndExecute(std::span<const ShadowBlob> inputs, const Names& starts, const Names& ends);
  std::vector<ShadowBlob> RunRange(std::span<const ShadowBlob> inputs, const Names& starts, const Names& ends,
                                   bool native);
  ShadowBlob Copy(const TensorInfo& tensor, bool native);

  std::map<std::string, std::vector<float>> pending_;  // blobs set by name, for the next run
  std::vector<uint8_t> staging_;
  bool failed_ = false;  // the last run did: its blobs hold older values
};

}  // namespace protector
