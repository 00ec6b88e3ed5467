#pragma once

/// The native half of the package `qv_sdk`. Each native module has its public name, so that a plug-in imports
/// `qv_sdk.semver` without knowing what it is written in, and a worker pays only for the modules it uses.
///
/// To add one, write a function that fills it, in a file of its own in `bindings/`; `bindings.hpp` declares it and
/// `modules.cpp` names the module. Where part of a module is Python by nature, `package/name.py` imports the rest from
/// the native `_name`.
namespace qv_sdk::python {

/// Registers the modules that are built into the program, in C++ and in Python. Call it before the interpreter starts.
void register_modules();

}  // namespace qv_sdk::python
