"""Writes how this interpreter finds modules as a C++ source file: interpreter_tables.py OUTPUT"""

import _imp
import importlib.machinery
import json
import pathlib
import sys

BUILT_IN = *sys.builtin_module_names, *_imp._frozen_module_names(), "qv_sdk"
TABLES = {
    "BUILT_IN_MODULES": sorted({name.partition(".")[0] for name in BUILT_IN}),
    "MODULE_SUFFIXES": importlib.machinery.all_suffixes(),
}

pathlib.Path(sys.argv[1]).write_text(
    '#include "qv_core/plugins/importable.hpp"\n\nnamespace qv_core::plugins {\n\n'
    + "".join(
        f"constexpr std::string_view {name}_ROWS[] = {{{', '.join(map(json.dumps, rows))}}};\n"
        f"constinit const std::span<const std::string_view> {name} = {name}_ROWS;\n\n"
        for name, rows in TABLES.items()
    )
    + "}  // namespace qv_core::plugins\n"
)
