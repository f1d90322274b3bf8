// Runs networks that were compiled into a `vncr` container, on the calling thread.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace vrk {

class RuntimeImp;

struct TensorInfo {
  std::string name;
  std::array<int, 4> dims;  // N, C, H, W
  int element_type;         // 10 floats, 1 8-bit codes
  size_t elements;
};

enum RuntimeOption : uint32_t { kOptionCoreType, kOptionCpuModel, kOptionThreads };

// One runtime serves one thread at a time; runtimes are independent. Operations answer 0 or a negative status:
// -1 no memory, -4 invalid data or argument, -10 unknown option or a value that a kernel cannot compute, -11 empty
// shapes or inputs that do not fit together. A failed load, shape change or run writes one error line with the cause.
class VRK3Runtime {
 public:
  VRK3Runtime();
  ~VRK3Runtime();
  VRK3Runtime(const VRK3Runtime&) = delete;
  VRK3Runtime& operator=(const VRK3Runtime&) = delete;

  // For the whole process.
  static int SetOption(uint32_t id, int64_t value);
  static int SetOptionText(uint32_t id, const char* text);
  static int GetOption(uint32_t id, int64_t* value);

  // The bytes are needed only during the call. After a failure the runtime is empty.
  int LoadFile(const char* path);
  int LoadMemory(const void* data, size_t size);

  size_t InputCount() const;
  size_t OutputCount() const;
  int Input(size_t i, TensorInfo* info) const;  // in the container's order
  int Output(size_t i, TensorInfo* info) const;
  // Persistent tensors: inputs, outputs, those that the network keeps, and those marked read-write.
  int Find(const std::string& name, TensorInfo* info) const;
  int MarkReadWrite(const std::string& name);  // any tensor; unless it is persistent already, all values start at 0

  // One shape per input. Equal shapes change nothing; otherwise all values start at 0. After a failure the old shapes
  // are back.
  int SetInputShapes(const std::array<int, 4>* dims, size_t count);

  // Dense N, C, H, W data of persistent tensors; `elements` must be exactly theirs. A run that computes a marked tensor
  // overwrites what was copied in.
  int CopyIn(const std::string& name, int element_type, const void* data, size_t elements);
  int CopyOut(const std::string& name, int element_type, void* data, size_t elements);

  int Run();
  // Runs the layers on the ways from a start to an end, both included. A layer is named by any of its outputs. What
  // they read from outside the range must be persistent. Nothing runs when either list is empty.
  int RunRange(const std::vector<std::string>& starts, const std::vector<std::string>& ends);

  // Frees the memory of all activations; the next copy or run plans it again, from zeros.
  void ReleaseMemory();

 private:
  std::unique_ptr<RuntimeImp> imp_;
};

}  // namespace vrk
