# Three changes to the source that protoc writes. tests/network/vrkwrapper/messages_test.cpp fails when the last two no
# longer find their lines.

# The name of the source in the messages of the protobuf runtime.
1i #line 1 "vrkwrapper_m/caffe/proto/caffe.pb"
# Undeclared fields and invalid values of enumerations are dropped, not kept and written back.
s/^message_done:$/& _internal_metadata_.Clear<std::string>();/
# Merging a message into itself throws in every kind of build.
s/GOOGLE_DCHECK_NE(&from, _this)/GOOGLE_CHECK_NE(\&from, this)/
