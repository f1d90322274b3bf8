// The weights that go with a text description. Numbers are little-endian words of 32 bits, values are floats.
//
//   the bytes 6, layout, 0, 0; a spare word; then
//   layout 0:  the number of entries; for each a name that ends in a 0 byte, and a count; then the values of each
//   layout 1:  offset, number of entries and entry size of a section table and of a data table.
//              Sections (kind, offset, bytes, count): kind 1 holds the names, each ending in a 0 byte; kind 2 holds for
//              each layer the number of its name, its number of blobs and their counts.
//              Data (kind, offset): kind 3 holds the values of all layers, back to back.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "network/vrkwrapper/text/input_stream.h"

namespace qmt::vrkwrapper {

// By layer name: all values of the layer, in the order in which it takes them.
using WeightsMap = std::map<std::string, std::vector<float>>;

namespace BinaryWeightsReader {

// Adds the names that `weights` lacks. After a failure, layout 0 has added the entries before it, layout 1 nothing.
bool Read(InputStream& in, WeightsMap& weights);

}  // namespace BinaryWeightsReader
}  // namespace qmt::vrkwrapper
