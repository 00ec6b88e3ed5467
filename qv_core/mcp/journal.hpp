#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "qv_core/mcp/registry.hpp"

namespace qv_core::mcp {

/// The journal's folder, directly in the installation's.
inline constexpr std::string_view JOURNAL_DIR = "agent-journal";

/// Notes every tool call, and what the AI model itself reports. Developers of tools read it when they try them out with
/// a model. Only a development build has one: what a person's agent does is nobody else's business.
///
/// A line that can't be written is dropped with a warning.
class DevJournal {
 public:
  explicit DevJournal(std::filesystem::path folder) : folder_(std::move(folder)) {}

  /// Adds a call to the day's file.
  void record(const qv_sdk::text::JsonObject& call) const;

  /// Returns the tool `report_issue`, with which an agent adds a report to "issues.jsonl". The journal must outlive it.
  CoreTool tool() const;

 private:
  void append(const std::string& name, const std::string& at, const qv_sdk::text::JsonObject& members) const;

  const std::filesystem::path folder_;
};

}  // namespace qv_core::mcp
