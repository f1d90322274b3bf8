#include "network/vrkwrapper/quantisation.h"

#include <optional>

#include "network/vrkwrapper/messages.h"

namespace qmt::vrkwrapper {
namespace {

constexpr oplib::QuantParam kDefault = {.step = 1, .range_min = 0, .range_max = 255, .zero_point = 0};

struct Entry {
  std::optional<float> step, range_min, range_max;
  std::optional<uint32_t> zero_point;
  bool adjust_range = false;

  bool HasStep() const { return step && zero_point; }
  bool HasRange() const { return range_min && range_max; }

  // As they stand, whether they fit each other or not. A missing one is the default.
  oplib::QuantParam Values() const {
    return {.step = step.value_or(kDefault.step),
            .range_min = range_min.value_or(kDefault.range_min),
            .range_max = range_max.value_or(kDefault.range_max),
            .zero_point = static_cast<uint8_t>(zero_point.value_or(kDefault.zero_point))};
  }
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

// An entry has two pairs: step and zero point, and the ends of the range. When just one is complete, the other follows
// from it. What the tensor gets in the other two cases differs from form to form.
struct Otherwise {
  oplib::QuantParam both_pairs, no_pair;
};

void Apply(const Entry& entry, const Otherwise& otherwise, oplib::TensorDesc* desc) {
  const oplib::QuantParam values = entry.Values();
  if (entry.HasStep() && entry.HasRange())
    desc->quant = otherwise.both_pairs;
  else if (entry.HasStep())
    oplib::tensor_desc_set_quant_step(desc, values.zero_point, values.step);
  else if (entry.HasRange())
    oplib::tensor_desc_set_quant_range(desc, entry.adjust_range, values.range_min, values.range_max);
  else
    desc->quant = otherwise.no_pair;
}

}  // namespace

void SetBlobQuantisation(const caffe::QuantizeParameter& message, oplib::TensorDesc* blob) {
  const Entry entry = Read(message);
  Apply(entry, {.both_pairs = entry.Values(), .no_pair = kDefault}, blob);
}

void SetBlobQuantisation(const PrototxtNode& text, oplib::TensorDesc* blob) {
  const Entry entry = Read(text);
  const oplib::QuantParam given = entry.Values();
  const oplib::QuantParam step_and_minimum = {.step = given.step,
                                              .range_min = given.range_min,
                                              .range_max = kDefault.range_max,
                                              .zero_point = kDefault.zero_point};
  Apply(entry, {.both_pairs = given, .no_pair = step_and_minimum}, blob);
}

void SetWeightQuantisation(const caffe::QuantizeParameter& message, oplib::TensorDesc* weights) {
  Apply(Read(message), {.both_pairs = kDefault, .no_pair = kDefault}, weights);
}

void SetWeightQuantisation(const PrototxtNode& text, oplib::TensorDesc* weights) {
  const Entry entry = Read(text);
  Apply(entry, {.both_pairs = entry.Values(), .no_pair = entry.Values()}, weights);
}

}  // namespace qmt::vrkwrapper
