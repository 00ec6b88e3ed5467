"""Packs a standard library as compiled modules into an archive: pack_stdlib.py LIBRARY ARCHIVE"""

import importlib._bootstrap_external as importing
import pathlib
import sys
import zipfile

library, archive = map(pathlib.Path, sys.argv[1:])

with zipfile.ZipFile(archive, "w") as packed:
    for source in sorted(library.rglob("*.py")):
        name = source.relative_to(library)
        if name.parts[0] == "site-packages":
            continue
        # Tracebacks show this name. It is no path, so that nothing looks for the source where there is none.
        code = compile(source.read_bytes(), f"{archive.name}/{name}", "exec", dont_inherit=True)
        # A fixed date, so that the same library gives the same archive.
        entry = zipfile.ZipInfo(str(name.with_suffix(".pyc")), date_time=(1980, 1, 1, 0, 0, 0))
        packed.writestr(entry, importing._code_to_timestamp_pyc(code), zipfile.ZIP_DEFLATED)
