#pragma once

#include <fmt/core.h>

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>

/// A folder in memory, where no disk hides what the programs cost.
inline const std::filesystem::path MEMORY = "/dev/shm";

inline double seconds_since(std::chrono::steady_clock::time_point moment) {
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - moment).count();
}

/// Returns a number that /proc/ID/status has of a process or a thread, or 0 if that has ended.
inline double status_of(std::int64_t id, const std::string& name) {
  std::ifstream status(fmt::format("/proc/{}/status", id));
  std::string word;
  double number = 0;
  while (status >> word && word != name) {
  }
  status >> number;
  return number;
}

/// Returns the memory of a process in MB: "VmRSS:" is what it has now, and "VmHWM:" the most that it has had so far.
inline double megabytes_of(std::int64_t process, const std::string& kind) { return status_of(process, kind) / 1024; }
