"""The form of the archives with an engine's packages.

Earlier releases of the program import from them. This one takes the folder beside an archive, which has the same
packages. Each module is in the archive compiled, which is what a worker loads, and as its source, for tracebacks and
for an interpreter of another version. The metadata of the packages is there too, for code that asks which version is
installed.
"""

import importlib.util
import os
from importlib._bootstrap_external import _code_to_hash_pyc

DIST_INFO = ".dist-info"
DIST_INFO_DROPPED = {"RECORD"}
DROPPED_INSIDE_PACKAGES = {".pyx", ".pxd", ".pxi", ".h", ".md"}


class DoesNotCompile(Exception):
    pass


def add_member(archive, path, content):
    """Adds one file of a package to an open `ZipFile`, if it belongs there.

    `path` is a `PurePosixPath` from the folder that the package is in. Returns False for a module that doesn't compile,
    such as one for another version of the language: only its source is added.
    """
    compiles = True
    if path.parts[0].endswith(DIST_INFO):
        content = dist_info_member("/".join(path.parts[1:]), content)
    elif path.suffix in DROPPED_INSIDE_PACKAGES:
        content = None
    elif path.suffix == ".py":
        try:
            compile_into_zip(archive, content, path)
        except DoesNotCompile:
            compiles = False
    if content is not None:
        archive.writestr(str(path), content)
    return compiles


def add_folders(archive, paths):
    """Adds an entry for each folder without an `__init__.py`, once all files are in.

    Import from an archive finds a package by that file, and any other folder by such an entry alone.
    """
    paths = [path for path in paths if not path.parts[0].endswith(DIST_INFO)]
    folders = {folder for path in paths for folder in path.parents if folder.name}
    for folder in sorted(folders - {path.parent for path in paths if path.name == "__init__.py"}):
        archive.mkdir(str(folder))


def dist_info_member(name, content):
    """Returns what the archive holds of a file in a package's metadata folder, or None."""
    if name in DIST_INFO_DROPPED:
        return None
    if name != "METADATA":
        return content
    # The headers are followed by a description, which is often a whole README.
    headers, end, _ = content.decode(errors="replace").replace("\r\n", "\n").partition("\n\n")
    return (headers + end[:1]).encode()


def compile_into_zip(archive, source, path):
    """Adds only the compiled form, which import uses without checking the source."""
    try:
        code = compile(source, os.path.join(*path.parts), "exec", dont_inherit=True)
    except Exception as error:  # the compiler has many ways to refuse a source
        raise DoesNotCompile from error
    archive.writestr(f"{path}c", _code_to_hash_pyc(code, importlib.util.source_hash(source), checked=False))
