#pragma once

#include <span>
#include <string_view>

#include "network/runtime/kernel.h"

namespace vrk {

struct KernelRegistry {
  static std::span<const KernelRow> Rows();
  static const KernelRow* Find(std::string_view type);  // null when unknown
};

}  // namespace vrk
