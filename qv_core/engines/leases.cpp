#include "qv_core/engines/leases.hpp"

namespace qv_core::engines {
namespace {

class NoEngines final : public Leases {
 public:
  Lease lease(const qv_sdk::Manifest& /*manifest*/) override { return Lease(); }
};

NoEngines no_engines;

}  // namespace

Leases& NO_ENGINES = no_engines;

void Lease::release() const {
  if (const auto give_back = std::exchange(*release_, nullptr)) {
    give_back();
  }
}

}  // namespace qv_core::engines
