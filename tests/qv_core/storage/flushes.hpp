#pragma once

#include <functional>

/// Observes everything that this program flushes to the disk, SQLite's files too, for as long as this object exists.
class Flushes {
 public:
  /// `on_flush` is called on the thread that flushes, before it does. If it returns false, the flush fails as on a
  /// broken disk.
  explicit Flushes(std::function<bool(int descriptor)> on_flush);
  Flushes(const Flushes&) = delete;
  Flushes& operator=(const Flushes&) = delete;
  ~Flushes();
};
