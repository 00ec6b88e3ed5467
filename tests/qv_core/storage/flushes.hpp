#pragma once

#include <functional>

/// Sees everything that this program flushes to the disk, SQLite's files too, for as long as it exists.
class Flushes {
 public:
  /// `on_flush` is called by the thread that flushes, before it does. If it answers false, the flush fails like one of
  /// a broken disk.
  explicit Flushes(std::function<bool(int descriptor)> on_flush);
  Flushes(const Flushes&) = delete;
  Flushes& operator=(const Flushes&) = delete;
  ~Flushes();
};
