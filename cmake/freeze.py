"""Compiles Python modules into a C++ source file: freeze.py OUTPUT NAME=SOURCE ..."""

import ast
import marshal
import pathlib
import sys


class WithoutTypes(ast.NodeTransformer):
    """Removes what only type checkers read, so that no worker's start waits for it, nor for `typing`."""

    def visit_arg(self, node):
        node.annotation = None
        return node

    def visit_FunctionDef(self, node):
        node.returns = None
        return self.generic_visit(node)

    visit_AsyncFunctionDef = visit_FunctionDef

    def visit_AnnAssign(self, node):
        return ast.copy_location(ast.Assign([node.target], node.value), node) if node.value else None

    def visit_ClassDef(self, node):
        node.bases = [base for base in node.bases if ast.unparse(base) != "Protocol"]
        return self.generic_visit(node)

    def visit_If(self, node):
        return None if ast.unparse(node.test) == "TYPE_CHECKING" else self.generic_visit(node)

    def visit_ImportFrom(self, node):
        return None if node.module == "typing" else node


output, *modules = sys.argv[1:]
arrays = []
rows = []
for index, module in enumerate(modules):
    name, _, source = module.partition("=")
    tree = WithoutTypes().visit(ast.parse(pathlib.Path(source).read_bytes()))
    code = marshal.dumps(compile(tree, f"<frozen {name}>", "exec", dont_inherit=True))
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
