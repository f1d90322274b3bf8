// Frames on their way to the detection thread.
#pragma once

#include <algorithm>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <mutex>

namespace kvsdk {

// First in, first out. When it is full, a push drops a frame that is only to be followed; messages with `search` always
// stay. Messages travel as lists of one, so that neither end can run out of memory, and are destroyed outside the lock.
template <class Message>
class TrackerMessageQueue {
 public:
  using One = std::list<Message>;

  void Push(One one) {
    One dropped;
    const std::lock_guard lock(mutex_);
    if (messages_.size() >= capacity && !messages_.empty()) {
      // The cursor walks through the queue: dropping thins the frames evenly.
      if (cursor_ == messages_.end()) cursor_ = messages_.begin();
      ++cursor_;
      if (cursor_ == messages_.end()) cursor_ = messages_.begin();
      cursor_ = std::find_if(cursor_, messages_.end(), [](const Message& message) { return !message.search; });
      if (cursor_ != messages_.end()) {
        const auto surplus = cursor_;
        ++cursor_;
        dropped.splice(dropped.end(), messages_, surplus);
      }
    }
    messages_.splice(messages_.end(), one);
    filled_.notify_one();
  }

  // Waits for a message. Empty once the queue is closed.
  One Pop() {
    One one;
    std::unique_lock lock(mutex_);
    filled_.wait(lock, [&] { return closed_ || !messages_.empty(); });
    if (closed_) return one;
    if (cursor_ == messages_.begin()) ++cursor_;
    one.splice(one.end(), messages_, messages_.begin());
    return one;
  }

  void Clear() {
    One removed;
    const std::lock_guard lock(mutex_);
    removed.swap(messages_);
    cursor_ = messages_.end();
  }

  // Keeps the newest message, every search, and of the other frames those that lie at least `gap` before the next one
  // kept, by their time or by their number.
  void Thin(int64_t gap, int64_t Message::*place) {
    One removed;
    const std::lock_guard lock(mutex_);
    cursor_ = messages_.end();
    if (messages_.empty()) return;
    for (auto kept = std::prev(messages_.end()); kept != messages_.begin();) {
      const auto older = std::prev(kept);
      if (!older->search && (*kept).*place - (*older).*place < gap)
        removed.splice(removed.end(), messages_, older);
      else
        kept = older;
    }
  }

  void Close() {
    const std::lock_guard lock(mutex_);
    closed_ = true;
    filled_.notify_one();
  }

  size_t capacity = 20;  // belongs to the thread that pushes

 private:
  std::mutex mutex_;
  std::condition_variable filled_;
  One messages_;
  typename One::iterator cursor_ = messages_.end();
  bool closed_ = false;
};

}  // namespace kvsdk
