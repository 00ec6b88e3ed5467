"""Compiles Python modules into a C++ source file: freeze.py OUTPUT NAME=SOURCE ..."""

import marshal
import pathlib
import sys

output, *modules = sys.argv[1:]
arrays = []
rows = []
for index, module in enumerate(modules):
    name, _, source = module.partition("=")
    code = marshal.dumps(compile(pathlib.Path(source).read_bytes(), f"<frozen {name}>", "exec", dont_inherit=True))
    arrays.append(f"constexpr unsigned char CODE_{index}[] = {{{','.join(map(str, code))}}};\n")
    is_package = int(source.endswith("/__init__.py"))
    rows.append(f'    {{"{name}", CODE_{index}, sizeof(CODE_{index}), {is_package}}},\n')

pathlib.Path(output).write_text(
    '#include "qv_sdk/python/frozen_modules.hpp"\n\n'
    "namespace qv_sdk::python {\nnamespace {\n\n"
    + "".join(arrays)
    + "\n}  // namespace\n\nconst struct _frozen FROZEN_MODULES[] = {\n"
    + "".join(rows)
    + "    {nullptr, nullptr, 0, 0},\n};\n\n}  // namespace qv_sdk::python\n"
)
