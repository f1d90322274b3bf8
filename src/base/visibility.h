// Marks a name that outside code links to. Everything without the mark stays inside the library.
#pragma once

#define CVFACE_EXPORT __attribute__((visibility("default")))
