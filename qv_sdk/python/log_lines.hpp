#pragma once

/// Passes the SDK's native log lines to Python's `logging`, so that they follow what a plug-in has set up there.
/// Importing `logging` takes as long as a worker's whole start. Until a plug-in does that itself, the lines go where
/// `logging` would send them: warnings to standard error, and the rest nowhere.
///
/// A thread that logs never waits for the interpreter. Its line is queued, and passed on when the next native call
/// returns to Python, or by the short-lived thread "qv-log", whichever comes first.
///
/// Callers of these functions hold the interpreter's lock.
namespace qv_sdk::python {

/// Begins to pass lines to `logging`. Call it once that has been imported.
void route_log_lines();

/// Passes the queued lines to `logging`. Python's current error stays as it is.
void forward_log_lines();

/// Passes on the queued lines, before the interpreter or the process ends. Later lines go where they went before
/// `route_log_lines`.
void stop_routing_log_lines();

}  // namespace qv_sdk::python
