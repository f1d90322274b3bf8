// Decoding of connectionist temporal classification: labels from the class probabilities of every frame. Class 0 is the
// blank. The indicator (segments.h) and the outputs are {streams, steps}, the probabilities {classes, streams, steps}.
#pragma once

#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

enum CtcMode : uint32_t {
  kCtcBestPath = 0,           // the best class of each frame, without repeats and blanks
  kCtcBestPathThreshold = 1,  // a label for each section: a run of frames whose blank stays below the threshold
  kCtcPrefixSearch = 2,       // the most probable labelling of each section; gives no frames and no scores
};

OpStatus ctc_check(const TensorDesc* indicator, const TensorDesc* probabilities, const TensorDesc* output);
// Only checks: no workspace is needed.
OpStatus ctc_get_workspace_size(const OpContext* context, const TensorDesc* indicator, const TensorDesc* probabilities,
                                const TensorDesc* output);
// The results of a sequence begin at its first step. Other places become -1 in `labels`, and stay as they are in
// `frames` and `scores`, which may be null.
//
// kUnknownError for a malformed indicator. The prefix search allocates: it lets std::bad_alloc pass, and answers
// kAllocationFailed when probabilities are so even that its open prefixes outgrow some tens of megabytes.
OpStatus ctc_forward(const OpContext* context, uint32_t mode, const TensorDesc* indicator_desc, const float* indicator,
                     const TensorDesc* probability_desc, const float* probabilities, const TensorDesc* output,
                     float* labels, float* frames, float* scores, float threshold);

}  // namespace oplib
