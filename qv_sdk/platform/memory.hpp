#pragma once

namespace qv_sdk::platform {

/// Lets this process keep a few megabytes that it has freed. The C library gives large pieces back to the system at
/// once, and gets them anew page by page: for code that needs one for every frame or small file, that is half of the
/// work. All threads share two heaps, since each heap keeps as much for itself.
///
/// Call it early: a thread that has a heap of its own by then keeps it.
void keep_freed_memory();

/// Gives all freed memory back to the system now. The C library itself does so only at the end of each heap, so one
/// small piece that is still in use there may hold back hundreds of megabytes. Takes up to half a millisecond for each
/// megabyte, in which other threads may have to wait for memory.
void give_back_freed_memory();

}  // namespace qv_sdk::platform
