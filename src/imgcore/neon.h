// Vectors to and from memory. Unlike those of the intrinsics, the address sanitizer sees these accesses.
#pragma once

#include <arm_neon.h>

#include <cstring>

namespace imgcore {

template <class Vector>
Vector Load(const void* from) {
  Vector vector;
  std::memcpy(&vector, from, sizeof vector);
  return vector;
}

template <class Vector>
void Store(void* to, Vector vector) {
  std::memcpy(to, &vector, sizeof vector);
}

}  // namespace imgcore
