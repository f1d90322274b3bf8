// Networks compiled to code: the handle of one instance, and the registry that fills handles by name.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>

#include "base/visibility.h"
#include "network/oplib/tensor_desc.h"

// Its owner zeroes it, has it initialised by the registry, and then only calls its entries, one at a time. Statuses are
// those of the operator library: 8 for an index and 16 for a name that is not there. Out-pointers may be null. All data
// are planar floats.
struct VRKNet {
  using Getter = uint32_t (*)(void* context, uint64_t index, void** data, oplib::TensorDesc* desc);
  using CopyIn = void (*)(void* context, void* network_buffer, const void* source, const oplib::TensorDesc* desc);
  using CopyOut = void (*)(void* context, const void* network_buffer, void* destination, const oplib::TensorDesc* desc);

  uint64_t inputCount;
  uint64_t outputCount;
  void* context;

  // A new shape needs a plan before the next forward.
  uint32_t (*setInputShape)(void* context, uint64_t index, uint64_t w, uint64_t h, uint64_t c, uint64_t n);
  // The data are null unless there is room for all that the descriptor says.
  Getter getInput, getOutput;
  uint32_t (*getBlobByName)(void* context, const char* name, void** data, oplib::TensorDesc* desc);
  uint32_t (*getTensorByName)(void* context, const char* layer, uint64_t index, void** data, oplib::TensorDesc* desc);
  // Makes room for the shape of the input. Buffers that have to grow move and lose their contents.
  void (*plan)(void* context);
  // Also tells what the last plan has refused: 7 a shape, 9 the inputs of a fully connected layer, 11 no memory; 14
  // when a plan is due.
  uint32_t (*forward)(void* context);
  void (*destroyContext)(void* context);
  CopyIn copyIn;
  CopyOut copyOut;
  uint64_t reserved;  // 1
  CopyIn convertIn;   // for other element types; null in all networks
  CopyOut convertOut;
};
static_assert(sizeof(VRKNet) == 16 * sizeof(uint64_t));

namespace qmt {

class VRKNetManager {
 public:
  // An init that fails leaves the context null. Its last three arguments are 0.
  using Init = void (*)(VRKNet* net, long, const unsigned char*, unsigned long);
  using Deinit = void (*)(VRKNet* net);
  struct VRKNetDC {
    Init init;
    Deinit deinit;
  };

  // Knows the library's own networks from the start.
  CVFACE_EXPORT static VRKNetManager& instance();
  CVFACE_EXPORT ~VRKNetManager();

  // Takes the place of an earlier network of this name. Handles that live keep their deinit.
  CVFACE_EXPORT bool registerNet(const std::string& name, Init init, Deinit deinit);
  CVFACE_EXPORT bool init(const std::string& name, VRKNet* net);
  CVFACE_EXPORT bool deinit(VRKNet* net);

 private:
  VRKNetManager();

  std::mutex mutex_;  // also held while a network's init or deinit runs
  std::map<std::string, VRKNetDC> pMap_;
  std::map<VRKNet*, VRKNetDC> liveNets_;
};

}  // namespace qmt
