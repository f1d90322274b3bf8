// Instances of compiled networks: the two functions under which a network is registered.
#pragma once

#include "network/compiled_nets/manager.h"
#include "network/compiled_nets/network.h"

namespace qmt::compiled {

// Fills the handle with an instance that is ready for the network's own input size, or leaves it alone.
void InitInstance(CompiledNetwork& network, VRKNet* net);

template <CompiledNetwork& kNetwork>
void initNet(VRKNet* net, long, const unsigned char*, unsigned long) {
  InitInstance(kNetwork, net);
}
void deinitNet(VRKNet* net);

}  // namespace qmt::compiled
