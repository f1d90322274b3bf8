// The message classes of caffe.proto. The generated header is slow to compile: include this one only where fields are
// read, and declare the classes elsewhere.
#pragma once

#include "network/vrkwrapper/caffe.pb.h"

namespace caffe {

// Default instances are constants, so there is nothing to set up or to tear down but the check of the runtime's
// version.
inline void protobuf_AddDesc_caffe_2eproto() { GOOGLE_PROTOBUF_VERIFY_VERSION; }
inline void protobuf_ShutdownFile_caffe_2eproto() {}

}  // namespace caffe
