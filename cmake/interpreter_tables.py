"""Writes a C++ source file with what the core must know of this interpreter: interpreter_tables.py OUTPUT"""

import _imp
import importlib.machinery
import importlib.util
import json
import os
import pathlib
import platform
import sys

BUILT_IN = *sys.builtin_module_names, *_imp._frozen_module_names(), "qv_sdk"
TEXTS = {
    "VERSION": platform.python_version(),
    "MAGIC": importlib.util.MAGIC_NUMBER.hex(),
    "IMPLEMENTATION": platform.python_implementation(),
    "PLATFORM": sys.platform,
    "OS_NAME": os.name,
}
TABLES = {
    "BUILT_IN_MODULES": sorted({name.partition(".")[0] for name in BUILT_IN}),
    "MODULE_SUFFIXES": importlib.machinery.all_suffixes(),
}

pathlib.Path(sys.argv[1]).write_text(
    '#include "qv_sdk/shipped_python.hpp"\n\nnamespace qv_sdk::shipped_python {\n\n'
    + "".join(f"constinit const std::string_view {name} = {json.dumps(text)};\n" for name, text in TEXTS.items())
    + "\n"
    + "".join(
        f"constexpr std::string_view {name}_ROWS[] = {{{', '.join(map(json.dumps, rows))}}};\n"
        f"constinit const std::span<const std::string_view> {name} = {name}_ROWS;\n\n"
        for name, rows in TABLES.items()
    )
    + "}  // namespace qv_sdk::shipped_python\n"
)
