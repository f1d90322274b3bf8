/*
 * Keeps the registry that turns a network's name into a working handle. The constructor files four
 * built-in networks, each with its own initNet instance and the shared deinitNet. init looks the
 * name up, lets the network fill the handle and records the handle's address in liveNets_; deinit
 * finds that address again and undoes the work. One mutex covers both maps and the calls into the
 * networks, so an init or deinit function must not call back into the registry.
 */
#include "network/compiled_nets/manager.h"

#include "base/android_log.h"
#include "network/compiled_nets/context.h"

extern "C" const uint8_t cvface_M_Attribute_AG_KRQ_1_1_0_attribute_begin[],
    cvface_M_Attribute_AG_KRQ_1_1_0_attribute_end[], cvface_M_FaceAttribute_RGB_1_7_5_model_begin[],
    cvface_M_FaceAttribute_RGB_1_7_5_model_end[], cvface_M_FaceAttribute_RGB_1_9_5_model_begin[],
    cvface_M_FaceAttribute_RGB_1_9_5_model_end[], cvface_ResNet_50_2_2_0_net_001_begin[],
    cvface_ResNet_50_2_2_0_net_001_end[];

namespace qmt {
namespace {

using namespace compiled;

// constinit has these objects ready before any constructor runs, so instance() works even from
// another file's static initialiser. initNet takes them by reference as template arguments, which
// needs static storage.
constinit CompiledNetwork matrix_attributes{"M_Attribute_AG_KRQ_1_1_0_attribute", MatrixAttributes,
                                            cvface_M_Attribute_AG_KRQ_1_1_0_attribute_begin,
                                            cvface_M_Attribute_AG_KRQ_1_1_0_attribute_end};
constinit CompiledNetwork face_attributes_175{"M_FaceAttribute_RGB_1_7_5_model", FaceAttributes175,
                                              cvface_M_FaceAttribute_RGB_1_7_5_model_begin,
                                              cvface_M_FaceAttribute_RGB_1_7_5_model_end};
constinit CompiledNetwork face_attributes_195{"M_FaceAttribute_RGB_1_9_5_model", FaceAttributes195,
                                              cvface_M_FaceAttribute_RGB_1_9_5_model_begin,
                                              cvface_M_FaceAttribute_RGB_1_9_5_model_end};
constinit CompiledNetwork small_attributes{"ResNet_50_2_2_0_net_001", SmallAttributes,
                                           cvface_ResNet_50_2_2_0_net_001_begin, cvface_ResNet_50_2_2_0_net_001_end};

}  // namespace

VRKNetManager::VRKNetManager() {
  registerNet(matrix_attributes.name(), initNet<matrix_attributes>, deinitNet);
  registerNet(face_attributes_175.name(), initNet<face_attributes_175>, deinitNet);
  registerNet(face_attributes_195.name(), initNet<face_attributes_195>, deinitNet);
  registerNet(small_attributes.name(), initNet<small_attributes>, deinitNet);
}

VRKNetManager::~VRKNetManager() = default;

VRKNetManager& VRKNetManager::instance() {
  // The manager is never deleted, so static destructors can still release their handles at exit.
  static auto& manager = *new VRKNetManager;
  return manager;
}

bool VRKNetManager::registerNet(const std::string& name, Init init, Deinit deinit) {
  const std::scoped_lock lock(mutex_);
  pMap_[name] = {init, deinit};
  return true;
}

bool VRKNetManager::init(const std::string& name, VRKNet* net) {
  const std::scoped_lock lock(mutex_);
  if (liveNets_.contains(net)) {
    base::PrintModelFailure("net already initialized.");
    return false;
  }
  const auto network = pMap_.find(name);
  if (network == pMap_.end()) {
    base::PrintModelFailure("init %s: return false. because i == pMap_.end()", name.c_str());
    return false;
  }
  // The record is made first: nothing can fail once there is a context to lose.
  std::map<VRKNet*, VRKNetDC> record = {{net, network->second}};
  network->second.init(net, 0, nullptr, 0);
  // The network's init returns nothing, so a null context is the only sign of failure; the handle
  // must therefore come in zeroed.
  if (!net->context) {
    *net = {};
    return false;
  }
  // merge moves the finished node over without allocating, and the check at the top has made sure
  // that the key is free.
  liveNets_.merge(record);
  return true;
}

bool VRKNetManager::deinit(VRKNet* net) {
  const std::scoped_lock lock(mutex_);
  // Handles are known by address: a copy of a VRKNet in another place is not found.
  const auto live = liveNets_.find(net);
  if (live == liveNets_.end()) {
    base::PrintModelFailure("net not initialized.");
    return false;
  }
  live->second.deinit(net);
  liveNets_.erase(live);
  return true;
}

}  // namespace qmt
