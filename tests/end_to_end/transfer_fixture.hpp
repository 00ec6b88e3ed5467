#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "tests/end_to_end/core_fixture.hpp"
#include "tests/loopback_site.hpp"

/// A fixture for files that a plug-in has fetched: from web sites on loopback into a project's folder, in the real
/// program. The test writes the scripts that the plug-in runs, and the responses of the site.
class Transfers : public CoreFixture {
 protected:
  using Visit = LoopbackSite::Visit;
  using Handler = LoopbackSite::Handler;

  static constexpr std::size_t SIZE = 200'000;           ///< of a file; large enough to leave a partial one
  static constexpr std::size_t CUT = 150'000;            ///< where the connection breaks or stalls
  static constexpr std::size_t OVERLAP = 65'536;         ///< the end of a partial file, requested again to compare it
  static constexpr const char* TAG = "ETag: \"A\"\r\n";  ///< the header of version A

  /// Returns the bytes of one version of a file. No part of them looks like another.
  static std::string body(char version);

  // Each of these sends a response, or returns a handler that does.

  static Handler response(const std::string& status, const std::string& headers = "", const std::string& bytes = "");
  static Handler whole_file(char version);

  /// Sends the beginning of version A, and then closes the connection.
  static Handler cut_off(const std::string& headers = TAG, std::size_t end = CUT);

  /// Sends the beginning of version A, and then nothing.
  static void stall(Visit& visit);

  /// Sends the requested part, or less of it, as one of a file of `total` bytes.
  static Handler partial_file(char version, const std::string& headers, const std::string& total = std::to_string(SIZE),
                              std::size_t end = SIZE);
  static Handler rest_of_file(char version);

  /// Returns the beginning of a response that has a whole file, with these headers.
  static std::string response_head(const std::string& headers);

  /// Returns the first byte that a request asks for.
  static std::size_t range_begin(const Visit& visit);

  Transfers();

  /// Writes the plug-in's manifest. `more` has further members, and begins with a comma.
  void write_manifest(const std::string& more);

  void start_core(std::vector<std::string> environment = {});

  /// Writes the lines of Python that a project runs if this is the last step of its address. In them, `want` submits a
  /// file to the pump. What is `known` of that may have an expression for each of the pump's hooks.
  void write_script(const std::string& name, const std::string& lines);

  /// Returns the id of a new project that runs this script and has its files in that folder.
  std::string create_project_in(const std::filesystem::path& folder, const std::string& script,
                                const std::string& on_existing);

  /// Sets what the site sends for a target. Each further request gets the next response, and the last one repeats.
  void respond(const std::string& target, std::vector<Handler> handlers);

  void handle(Visit& visit);

  /// Returns the first byte of each request for a target so far: "0 84464".
  std::string requested_offsets(const LoopbackSite& at, const std::string& target) const;

  /// Returns the project's records of its items, a line each.
  std::string items(const std::string& id) const;

  /// Returns the files in a project's folder, each with the version or the text in it, or "broken".
  std::string files(const std::string& project) const;

 private:
  std::mutex mutex_;
  std::map<std::string, std::vector<Handler>> handlers_;

 protected:
  LoopbackSite site{[this](Visit& visit) { handle(visit); }};  ///< destroyed before what it responds with
};
