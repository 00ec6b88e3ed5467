#pragma once

#include <string>
#include <vector>

/// Returns the public keys, in PEM, of those whose recipes this program installs. They are chosen when it is built:
/// anybody who could add one later could have it install anything.
std::vector<std::string> trusted_keys();
