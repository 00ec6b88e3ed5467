#pragma once

/// The way of the SDK's native log lines into Python's `logging`, so that they obey what a plug-in has set up there.
/// Until something imports `logging`, which takes as long as a worker's whole start, they go where it would send them:
/// warnings to standard error, and the rest nowhere.
///
/// A thread that logs never waits for the interpreter. Its line is queued, and passed on when the next native call
/// returns to Python, or by the short-lived thread "qv-log", whichever comes first.
///
/// All three are called with the interpreter's lock.
namespace qv_sdk::python {

/// For when `logging` has been imported.
void route_log_lines();

/// Hands `logging` the lines that wait. An error of Python's that is on its way stays as it is.
void pass_on_log_lines();

/// Passes on the rest, before the interpreter or the process ends. Later lines go the first way again.
void stop_routing_log_lines();

}  // namespace qv_sdk::python
