"""Writes type stubs of the package that plug-ins import, for editors and type checkers: write_stubs.py OUTPUT

The program runs this script like a plug-in, so the stubs have just what the package has. The types of native functions
come from their docstrings, and those of records from `_qv_types`. The package's Python is compiled without its
annotations, so its definitions come from the source.
"""

import _imp
import ast
import importlib.util
import inspect
import pathlib
import re
import sys
import textwrap
import types
import typing

from _qv_types import field_types

SOURCES = pathlib.Path(__file__).parent.parent / "qv_sdk/python/package"

# pybind11's names of types, in today's Python. Functions accept more types than they return.
GIVEN = {"dict": "dict[str, Any]", "object": "Any", "os.PathLike": "pathlib.Path"}
READ = GIVEN | {"list[]": "tuple[{}, ...]", "Date": "str"}  # from a record
TAKEN = {"dict": "Mapping[str, Any]", "list[]": "Sequence[{}]", "tuple[]": "Sequence[{}]"}
TAKEN |= {"os.PathLike": "str | os.PathLike[str]", "Date": "str | float | datetime.date"}


def in_words(kind, words):
    match kind:
        case ast.Subscript(ast.Name("Optional"), held):
            return f"{in_words(held, words)} | None"
        case ast.Subscript(ast.Name("Union"), ast.Tuple(members)):
            return " | ".join(in_words(member, words) for member in members)
        case ast.Subscript(ast.Name(name), held):
            parts = [in_words(part, words) for part in (held.elts if isinstance(held, ast.Tuple) else [held])]
            if form := words.get(name + "[]"):
                return form.format(", ".join(part for part in parts if part != "..."))
            return f"{name}[{', '.join(parts)}]"
        case ast.BinOp(left, _, right):
            return f"{in_words(left, words)} | {in_words(right, words)}"
    return words.get(ast.unparse(kind), ast.unparse(kind))


def definition(head, doc, members=()):
    """Returns a class or a function with its docstring, and without its body."""
    body = [docstring(doc), *members] if doc else members
    return f"{head}:\n" + textwrap.indent("\n".join(body or ["..."]), "    ")


def docstring(text):
    return ast.unparse(ast.Module([ast.Expr(ast.Constant(inspect.cleandoc(text)))], []))


def native_function(name, signature, doc, fields=None, decorator=""):
    node = ast.parse(f"def {name}{signature}: ...").body[0]
    for argument in ast.walk(node.args):
        if isinstance(argument, ast.arg):
            kind = fields.get(argument.arg) if fields else argument.annotation
            is_self = argument.arg == "self"
            argument.annotation = None if is_self else ast.Name(in_words(kind or ast.Name("Any"), TAKEN))
    return definition(f"{decorator}def {name}({ast.unparse(node.args)}) -> {in_words(node.returns, GIVEN)}", doc)


def native_functions(members):
    """Yields the functions whose docstring begins with their signature. The others are for Python itself."""
    for name, member in members:
        function = getattr(member, "fget", None) or getattr(member, "__func__", member)
        call, _, doc = (function.__doc__ or "").partition("\n")
        if call.startswith((name + "(", "(")) and ") -> " in call:
            decorator = f"@{type(member).__name__}\n" if isinstance(member, property | staticmethod) else ""
            yield native_function(name, call.removeprefix(name), doc, decorator=decorator)


def native_class(value):
    members = [f"{name} = {str(member)!r}" for name, member in getattr(value, "__members__", {}).items()]
    bases = ["str", "enum.Enum"] if members else [full_name(base) for base in value.__bases__]
    if (texts := field_types(value)) is not None:
        fields = {name: ast.parse(text, mode="eval").body for name, text in texts.items()}
        signature = value.__text_signature__.replace("(", "(self, ", 1) + " -> None"
        members += [f"__match_args__ = {value.__match_args__}", native_function("__init__", signature, "", fields)]
        for name, kind in fields.items():
            head = f"@property\ndef {name}(self) -> {in_words(kind, READ)}"
            members.append(definition(head, getattr(value, name).__doc__))
    members += native_functions(vars(value).items())
    bases = ", ".join(base for base in bases if not base.startswith("pybind11"))
    return definition(f"class {value.__name__}({bases})", value.__doc__, members)


def python_definition(node):
    doc, members = ast.get_docstring(node), []
    for method in node.body if isinstance(node, ast.ClassDef) else ():
        if not hasattr(method, "name") or (method.name.startswith("_") and not method.name.startswith("__")):
            continue
        if method.name == "__init__":
            attributes = [ast.unparse(line) for line in method.body if isinstance(line, ast.AnnAssign)]
            members += [attribute.removeprefix("self.").split(" = ")[0] for attribute in attributes]
        members.append(python_definition(method))
    node.body = []
    return definition(ast.unparse(node).removesuffix(":"), doc, members)


def full_name(kind):
    return kind.__name__ if kind.__module__ == "builtins" else f"{kind.__module__}.{kind.__name__}"


def type_of(value):
    if isinstance(value, dict | types.MappingProxyType):
        return f"Mapping[{common_type(value)}, {common_type(value.values())}]"
    if isinstance(value, tuple) and common_type(value) == "Any":
        return f"tuple[{', '.join(map(type_of, value))}]"
    if isinstance(value, tuple | frozenset):
        return f"{type(value).__name__}[{common_type(value)}{', ...' if isinstance(value, tuple) else ''}]"
    return "re.Pattern[str]" if isinstance(value, re.Pattern) else full_name(type(value))


def common_type(values):
    kinds = {type_of(value) for value in values}
    return kinds.pop() if len(kinds) == 1 else "Any"


class Imports(ast.NodeTransformer):
    """Shortens the dotted names in a stub, and collects what it has to import."""

    def __init__(self, module, source):
        self.module = module
        self.origins = {}
        imports = [node for node in ast.walk(source) if isinstance(node, ast.ImportFrom)]
        public = [node for node in imports if "._" not in f".{node.module}"]
        self.in_source = {alias.name: node.module for node in public for alias in node.names}

    def visit_Attribute(self, node):
        module, _, name = ast.unparse(node).rpartition(".")
        if not importlib.util.find_spec(module.partition(".")[0]):
            return self.generic_visit(node)  # a member of a class
        if module != self.module:
            self.origins[name] = module
        return ast.Name(name)

    def visit_Name(self, node):
        if node.id in self.in_source or node.id in typing.__all__:
            self.origins[node.id] = self.in_source.get(node.id, "typing")
        return node


def stub_of(module, source):
    in_python = {node.name: node for node in source.body if hasattr(node, "name")}
    imports = Imports(module.__name__, source)
    listed = getattr(module, "__all__", None)
    parts = [f"__all__ = {listed}"] if listed else []
    for name in listed or [name for name in dir(module) if not name.startswith("_")]:
        value = getattr(module, name)
        is_definition = isinstance(value, type) or inspect.isroutine(value)
        origin = value.__module__ if is_definition else imports.in_source.get(name, module.__name__)
        if isinstance(value, types.ModuleType) or origin != module.__name__:
            if listed:
                imports.origins[name] = origin
        elif isinstance(value, types.GenericAlias | types.UnionType):
            parts.append(f"{name} = {value!r}")
        elif not is_definition:
            parts.append(f"{name}: {type_of(value)}")
        elif name != value.__name__:
            parts.append(f"{name} = {value.__name__}")
        elif name in in_python:
            parts.append(python_definition(in_python[name]))
        elif isinstance(value, type):
            parts.append(native_class(value))
        else:
            parts += native_functions([(name, value)])
    stub = imports.visit(ast.parse("\n".join(parts)))
    by_origin = {}
    for name, origin in sorted(imports.origins.items()):
        by_origin.setdefault(origin, []).append(name)
    lines = [f"from {origin} import {', '.join(names)}" for origin, names in sorted(by_origin.items())]
    return "\n".join([docstring(module.__doc__), *lines, "", ast.unparse(stub), ""])


output = pathlib.Path(sys.argv[1])
for name in sorted({*sys.builtin_module_names, *_imp._frozen_module_names()}):
    if name.startswith("qv_sdk") and "._" not in name:
        module = importlib.import_module(name)
        path = pathlib.Path(*name.split(".")[1:], "__init__" if hasattr(module, "__path__") else "")
        source = SOURCES / path.with_suffix(".py")
        stub = output / "qv_sdk" / path.with_suffix(".pyi")
        stub.parent.mkdir(parents=True, exist_ok=True)
        stub.write_text(stub_of(module, ast.parse(source.read_text() if source.exists() else "")))
