// Writes the portrait's head as a camera would give it: NV21, 320 x 240, lying on its left side.
#include <cstdio>

#include "tests/api/photo.h"

int main() {
  const Photo frame = Photo::Read(CVFACE_PORTRAIT).Map(320, 240, {0, -1, 343, 1, 0, 0}).As(CV_PIX_FMT_NV21);
  return std::fwrite(frame.pixels.data(), frame.pixels.size(), 1, stdout) == 1 ? 0 : 1;
}
