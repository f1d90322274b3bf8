// Compiles a network text into a `vncr` container.
//
//   input  NAME N C H W [plain] [u8=SCALE,MINIMUM,ZERO]
//   conv   NAME IN k=3 s=1 p=0 d=1 g=1 out=16 act=none pad=zero w=REF b=REF [algo=MEMBER]
//   deconv NAME IN k=4 s=2 p=1 g=1 out=16 w=REF b=REF
//   fc     NAME IN out=128 act=none w=REF b=REF
//   pool   NAME IN max k=2 s=2 p=0 [ceil]       also mean, mean_pad (counts padding); `global` instead of k, s, p
//   kernel TYPE OUT[,OUT...] IN[,IN...] [words: WORD ...]
//   output NAME ...
//   keep   NAME ...
//
// One directive a line, options in any order, # starts a comment. k, s, p and d take "3" or "3,5" (height, width). Left
// out, s, d and g are 1, p is 0, act none and pad zero. act: none, for conv relu and relu6, for fc leaky:0.1 and
// prelu:REF. pad: zero, reflect. MEMBER: see algorithms.cpp. TYPE and its words: see registry.cpp and kernels/. WORD:
// an integer, f:1.5, or c:KEY for the index of a constant. REF: a key of the weight map, const:V, or rand:SEED:SCALE.
//
// Weights lie as OUT, IN / g, H, W; those of deconv as IN, OUT / g, H, W. A pool without padding that gives 1 x 1 takes
// the whole plane, whatever k says, except for max with k=3 s=2.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace vrk {

using WeightMap = std::map<std::string, std::vector<float>, std::less<>>;

// Empty when the text or a weight is wrong; then `error` names the cause, and the line if it lies in one. The same text
// and weights give the same bytes. `half` stores constants as half floats.
std::vector<uint8_t> CompileNetwork(const std::string& text, const WeightMap& weights, bool half, std::string* error);

// "vnwt", u32 count, then per array u16 length and name, u32 count and floats. False when the bytes are damaged.
bool ReadWeights(const std::vector<uint8_t>& bytes, WeightMap* weights);

}  // namespace vrk
