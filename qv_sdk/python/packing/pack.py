"""Packs a newer version of a plug-in's engine, and checks it by its own metadata.

`main/packing.cpp` names the arguments of `main`. No line of the engine runs here: `trial.py` does that.
"""

import importlib.metadata
import importlib.util
import os
import sys
import zipfile
from email.parser import HeaderParser
from pathlib import Path, PurePosixPath

from _qv_engine_archive import DIST_INFO, add_folders, add_member
from _qv_packaging import Requirement, canonical, refusal_line, same_version
from _qv_try_engine import search_like_a_worker
from qv_sdk.engine import ENGINE_PATHS_ENV

WHEEL_DATA = ".data"  # the folder of the files that an installer would put elsewhere


class Refused(Exception):
    """This version can't be used, or not together with the `other` package."""

    def __init__(self, kind, reason, other=None):
        super().__init__(f"{kind}: {reason}")
        self.kind = kind
        self.reason = reason
        self.other = other and canonical(other)


def pack_wheel(wheel, archive, folder):
    """Writes the archive and the folder, and returns the names of the wheel's modules and its metadata."""
    try:
        packed = zipfile.ZipFile(wheel)
    except Exception as error:  # a broken list of entries fails in many ways
        raise Refused("wheel", f"{wheel.name} is not a wheel: {error}") from error
    with packed:
        members = [(inside(entry.filename), entry) for entry in packed.infolist() if not entry.is_dir()]
        metadata = [entry for path, entry in members if is_metadata(path)]
        if len(metadata) != 1:
            raise Refused("wheel", f"{wheel.name} carries {len(metadata)} METADATA files, not one")
        modules = top_level(path for path, _ in members)
        if not modules:
            raise Refused("wheel", f"{wheel.name} carries no module")
        members.sort(key=lambda member: member[1].filename)
        members = [(path, entry) for path, entry in members if belongs(path)]
        write_archive(archive, members, packed.read)
        for _, entry in members:
            file = packed.extract(entry, folder)
            if entry.external_attr >> 16 & 0o111:  # a program that the engine runs
                os.chmod(file, 0o755)
        copy_compiled(archive, folder)
        return modules, packed.read(metadata[0])


def write_archive(archive, members, read):
    archive.parent.mkdir(parents=True)
    with zipfile.ZipFile(archive, "w", zipfile.ZIP_DEFLATED) as result:
        uncompiled = [path for path, entry in members if not add_member(result, path, read(entry))]
        add_folders(result, [path for path, _ in members])
    for path in uncompiled:
        print(f"not compiled here, shipped as source: {path}", file=sys.stderr)


def copy_compiled(archive, folder):
    """Copies the compiled modules to where import looks for them beside their sources."""
    with zipfile.ZipFile(archive) as packed:
        for name in packed.namelist():
            if name.endswith(".pyc"):
                target = Path(importlib.util.cache_from_source(os.path.join(folder, name[:-1])))
                target.parent.mkdir(exist_ok=True)
                target.write_bytes(packed.read(name))


def inside(name):
    path = PurePosixPath(name)
    steps = path.parts
    if not steps or path.is_absolute() or ".." in steps or "\\" in name or ":" in steps[0]:
        raise Refused("wheel", f"a member outside the package: {name!r}")
    return path


def is_metadata(path):
    return len(path.parts) == 2 and path.parts[0].endswith(DIST_INFO) and path.name == "METADATA"


def top_level(paths):
    """Returns the names that can be imported: of modules, and of folders with a module anywhere inside."""
    sources = [path for path in paths if path.suffix == ".py" and not path.parts[0].endswith((DIST_INFO, WHEEL_DATA))]
    names = {path.stem if len(path.parts) == 1 else path.parts[0] for path in sources}
    return sorted(filter(str.isidentifier, names))


def belongs(path):
    return not (path.parts[0].endswith(WHEEL_DATA) or "__pycache__" in path.parts or path.suffix == ".pyc")


def check_requirements(metadata, extras):
    for line in HeaderParser().parsestr(metadata.decode(errors="replace")).get_all("Requires-Dist", []):
        check_requirement(line, extras)


def check_requirement(line, extras):
    try:
        requirement = Requirement(line)
    except ValueError as error:
        raise Refused("wheel", f"an unreadable requirement {line!r}: {error}") from error
    if not requirement.applies(extras):
        return
    present = installed_version(requirement.name)
    if present is None:
        raise Refused("deps", f"{requirement} is required, the plugin has no {requirement.name}", requirement.name)
    if not requirement.accepts(present):
        wanted = f"{requirement.name}{requirement.specifier}"
        raise Refused("deps", f"{wanted} is required, the plugin has {present}", requirement.name)


def installed_version(name):
    try:
        return importlib.metadata.version(name)
    except importlib.metadata.PackageNotFoundError:
        return None


def check_others(package, version, replaced, extras):
    """Refuses a version that one of the plug-in's other packages can't work with.

    A requirement that the `replaced` version doesn't meet either is ignored: the plug-in works in spite of it.
    """
    for name, other in others_on_path(package).items():
        for line in other.requires or ():
            try:
                requirement = Requirement(line)
            except ValueError:
                continue
            if (
                canonical(requirement.name) == package
                and requirement.applies(extras.get(name, []))
                and not requirement.accepts(version)
                and (not replaced or requirement.accepts(replaced))
            ):
                reason = f"{name} {other.version} requires {package}{requirement.specifier}"
                raise Refused("deps", reason, name)


def others_on_path(package):
    """Returns the other distributions that a worker finds, by their canonical names. The first copy of each counts."""
    found = {}
    for distribution in importlib.metadata.distributions():
        try:
            name = distribution.metadata.get("Name")
        except ValueError:  # some package's metadata isn't UTF-8, which is no fault of the new version
            continue
        if name:
            found.setdefault(canonical(name), distribution)
    found.pop(package, None)
    return found


def check_version(package, asked):
    found = installed_version(package)
    if found is None:
        raise Refused("version", f"no metadata of {package} on the path")
    try:
        same = same_version(found, asked)
    except ValueError as error:
        raise Refused("version", f"{found!r} or {asked!r} is not a version") from error
    if not same:
        raise Refused("version", f"the metadata names {found}, {asked} was asked for")


def main(trial, refused, wheel, archive, plugin_dir, package, version, replaced, *asked):
    """Replaces this process by the trial, or exits with the code `refused` after a line that says why.

    `asked` are the extras that the plug-in wants of its packages, as in "package/extra".
    """
    extras = {}
    for name, _, extra in (each.partition("/") for each in asked):
        extras.setdefault(name, []).append(extra)
    try:
        modules, metadata = pack_wheel(Path(wheel), Path(archive + ".part"), archive.removesuffix(".zip"))
        os.environ[ENGINE_PATHS_ENV] = f"{archive};{os.environ.get(ENGINE_PATHS_ENV, '')}"
        search_like_a_worker(plugin_dir)
        check_requirements(metadata, extras.get(package, []))
        check_version(package, version)
        check_others(package, version, replaced, extras)
    except Refused as refusal:
        print(refusal_line(refusal.kind, refusal.reason, refusal.other))
        sys.exit(int(refused))
    os.execv(sys.executable, [sys.executable, trial, refused, archive, plugin_dir, *modules])
