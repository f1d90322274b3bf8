// Heaps like those of <algorithm>, with the greatest element in front. There each C++ library decides in its own way
// which of equal elements comes first; here it is always the same one.
#pragma once

#include <cstddef>
#include <span>
#include <utility>

namespace base {

// The element at `at` rises past all that are less, but not above `top`. Adds the last one to a heap of the others.
template <class T, class Less>
void RiseInHeap(std::span<T> heap, size_t at, size_t top, Less less) {
  while (at > top && less(heap[(at - 1) / 2], heap[at])) {
    std::swap(heap[at], heap[(at - 1) / 2]);
    at = (at - 1) / 2;
  }
}

// It sinks to the bottom, along the greater children and the right one of equals, and rises from there. Makes one heap
// of it and the two below it.
template <class T, class Less>
void SinkInHeap(std::span<T> heap, size_t at, Less less) {
  const size_t top = at;
  for (size_t left = 2 * at + 1; left < heap.size(); left = 2 * at + 1) {
    const size_t child = left + 1 == heap.size() || less(heap[left + 1], heap[left]) ? left : left + 1;
    std::swap(heap[at], heap[child]);
    at = child;
  }
  RiseInHeap(heap, at, top, less);
}

// Another element enters the heap in place of the front one.
template <class T, class Less>
void SwapWithFront(std::span<T> heap, T& outside, Less less) {
  if (heap.empty()) return;
  std::swap(heap[0], outside);
  SinkInHeap(heap, 0, less);
}

// Makes a sorted list of a heap, the least element first.
template <class T, class Less>
void SortHeap(std::span<T> heap, Less less) {
  for (size_t last = heap.size(); last-- > 1;) SwapWithFront(heap.first(last), heap[last], less);
}

}  // namespace base
