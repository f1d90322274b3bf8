// The library's main job. It cannot find faces yet, and says so.
#include <cstdio>

#include "cv_face.h"

int main() {
  std::puts("This library cannot find faces yet.");
  return 0;
}
