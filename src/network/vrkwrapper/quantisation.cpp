#include "network/vrkwrapper/quantisation.h"

#include <optional>

#include "network/vrkwrapper/messages.h"

namespace qmt::vrkwrapper {
namespace {

struct Entry {
  std::optional<float> step, range_min, range_max;
  std::optional<uint32_t> zero_point;
  bool adjust_range = false;

  bool HasStep() const { return step && zero_point; }
  bool HasRange() const { return range_min && range_max; }
};

Entry Read(const caffe::QuantizeParameter& message) {
  Entry entry;
  if (message.has_step()) entry.step = message.step();
  if (message.has_range_min()) entry.range_min = message.range_min();
  if (message.has_range_max()) entry.range_max = message.range_max();
  if (message.has_zero_point()) entry.zero_point = message.zero_point();
  entry.adjust_range = message.adjust_range();
  return entry;
}

Entry Read(const PrototxtNode& text) {
  return {.step = text.find<float>("step"),
          .range_min = text.find<float>("range_min"),
          .range_max = text.find<float>("range_max"),
          .zero_point = text.find<uint32_t>("zero_point"),
          .adjust_range = text.find<bool>("adjust_range").value_or(false)};
}

// One complete pair gives the other. With both or neither, each value is the entry's or its default.
void Apply(const Entry& entry, oplib::TensorDesc* desc) {
  const auto zero_point = static_cast<uint8_t>(entry.zero_point.value_or(0));
  const float step = entry.step.value_or(1), low = entry.range_min.value_or(0), high = entry.range_max.value_or(255);
  if (entry.HasStep() == entry.HasRange())
    oplib::tensor_desc_set_quant_param(desc, zero_point, step, low, high);
  else if (entry.HasStep())
    oplib::tensor_desc_set_quant_step(desc, zero_point, step);
  else
    oplib::tensor_desc_set_quant_range(desc, entry.adjust_range, low, high);
}

}  // namespace

void SetBlobQuantisation(const caffe::QuantizeParameter& message, oplib::TensorDesc* blob) {
  const Entry entry = Read(message);
  Apply(entry.HasStep() || entry.HasRange() ? entry : Entry(), blob);
}

void SetBlobQuantisation(const PrototxtNode& text, oplib::TensorDesc* blob) {
  Entry entry = Read(text);
  if (!entry.HasStep() && !entry.HasRange()) {
    entry.zero_point.reset();
    entry.range_max.reset();
  }
  Apply(entry, blob);
}

void SetWeightQuantisation(const caffe::QuantizeParameter& message, oplib::TensorDesc* weights) {
  const Entry entry = Read(message);
  Apply(entry.HasStep() != entry.HasRange() ? entry : Entry(), weights);
}

void SetWeightQuantisation(const PrototxtNode& text, oplib::TensorDesc* weights) { Apply(Read(text), weights); }

}  // namespace qmt::vrkwrapper
