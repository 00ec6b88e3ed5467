#pragma once

namespace qv_sdk::platform {

/// Lets this process keep a few megabytes that it has freed. The C library gives large pieces back to the system at
/// once, and gets them anew page by page: for whoever needs one for every frame or small file, that is half of the
/// work. All threads share two heaps, since each heap keeps as much for itself.
///
/// Call it before the first thread is started.
void keep_freed_memory();

/// Gives all of it back now. The C library itself does so only at the end of each thread's heap, so one small piece
/// that is still in use there holds hundreds of megabytes that nobody needs. It takes up to half a millisecond for each
/// megabyte, in which other threads may have to wait for memory.
void give_back_freed_memory();

}  // namespace qv_sdk::platform
