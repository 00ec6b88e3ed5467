#include "qv_core/api/routes.hpp"

#include "qv_core/api/routes/browsing.hpp"
#include "qv_core/api/routes/event_stream.hpp"
#include "qv_core/api/routes/meta.hpp"
#include "qv_core/api/routes/plugins.hpp"

namespace qv_core::api {

// A handler is thin: one call on the services, and its answer. The rules are the services' own, so each stands once.
// What changes by itself goes out on the event stream; all else, and every row of a list, is asked for.
Router build_router() {
  const Query<> locale{"locale", "en"};
  return {
      Route("GET", "/health", health),
      Route("GET", "/about", about_this_build),
      Route("GET", "/capabilities", capabilities),
      Route("GET", "/defaults", defaults),

      Route("GET", "/events", stream_events, locale),

      Route("GET", "/plugins", list_plugins, locale),
      Route("POST", "/plugins/refresh", refresh_plugins, locale),

      Route("GET", "/browse", browse_folder, OptionalQuery<>{"path"}),
      Route("POST", "/browse/create", create_directory, Body()),
  };
}

}  // namespace qv_core::api
