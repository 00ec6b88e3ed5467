#pragma once

#include <filesystem>
#include <string>

/// Writes a new certificate for a loopback address, with its key, and returns the file's path. It is self-signed: a
/// client trusts the site if its `SSL_CERT_FILE` names this very file.
std::string write_certificate(const std::filesystem::path& file, const std::string& host = "127.0.0.1");
