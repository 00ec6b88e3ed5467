#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "qv_core/mcp/registry.hpp"

namespace qv_core::mcp {

/// Directly in the installation's folder.
inline constexpr std::string_view JOURNAL_DIR = "agent-journal";

/// What the developers of tools look at when they try them out with an AI model: every call of a tool, and what the
/// model itself reports. Only a development build has one: what a person's agent does is nobody else's business.
///
/// A line that can't be written is lost, with a warning.
class DevJournal {
 public:
  explicit DevJournal(std::filesystem::path folder) : folder_(std::move(folder)) {}

  /// Adds a call to the day's file.
  void record(const qv_sdk::text::JsonObject& call) const;

  /// `report_issue`, by which an agent adds what it has to say to "issues.jsonl". The journal must outlive it.
  CoreTool tool() const;

 private:
  void append(const std::string& name, const std::string& at, const qv_sdk::text::JsonObject& members) const;

  const std::filesystem::path folder_;
};

}  // namespace qv_core::mcp
