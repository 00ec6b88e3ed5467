#pragma once

namespace qv_sdk::platform {

/// Lets this process keep a few megabytes that it has freed. The C library gives large pieces back to the system at
/// once, and gets them anew page by page: for whoever needs one for every frame or small file, that is half of the
/// work.
void keep_freed_memory();

}  // namespace qv_sdk::platform
