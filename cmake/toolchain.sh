#!/usr/bin/env bash
# Prints the folder with what the core is built from and Debian 12 doesn't have: CPython made for embedding
# (python/), the headers of pybind11 and jsoncons (include/) and current root certificates (certificates.pem, and their
# version in certifi.txt). The licences that a release must carry are there too (licences/).
#
# All of it comes from Debian 13 by way of the machine's own mirror, checked by apt against the archive's signature;
# the machine's package sources stay as they are. The folder is made once, in a cache outside the checkout.
set -euo pipefail
shopt -s extglob
scripts=$(dirname "$(readlink -f "$0")")

# qv_core/mcp/argument_schema.cpp replaces inner functions of jsoncons. It works with version 1.3.2, which this release
# has, and with 1.5.0. A newer version may have changed them. Then that file may not compile, or its replacements may no
# longer be called, which the tests `ToolArguments` show. Compare it with the library's headers in
# jsoncons_ext/jsonschema/common/.
release=trixie
python=python3.13
headers=(pybind11-dev libjsoncons-dev)
# Raise the edition to have every machine fetch and build anew, for instance after a security fix in Debian 13.
edition=2026-12-29

# The checks that `compiling.cmake` gives to our own code.
hardened="-fstack-protector-strong -D_FORTIFY_SOURCE=2"

# Native modules live inside the one library that ships. A worker has no terminal and no window.
options=(
  --prefix=/usr/local --enable-shared --disable-test-modules --without-ensurepip
  MODULE_BUILDTYPE=static
  OPT="-O3 -Wall $hardened" CFLAGS="-fno-semantic-interposition"
  --with-readline=no --with-dbmliborder= py_cv_module_{readline,_curses,_curses_panel,_dbm,_gdbm,_tkinter}"=n/a"
)
unneeded=(_distutils_system_mod.py curses ensurepip idlelib test tkinter turtle.py turtledemo 'config-*'
  '_pyrepl/!(__init__.py|pager.py)') # `help()` prints through that pager

# shellcheck source=/dev/null
. /etc/os-release
key=$(printf '%s\n' "$ID$VERSION_ID" "$(uname -m)" "${headers[@]}" "${options[@]}" "${unneeded[@]}" | sha256sum)
cache=${XDG_CACHE_HOME:-~/.cache}/quivane
result=$cache/$python-$edition-${key:0:12}

answer() { [ -d "$result" ] && echo "$result"; }
answer && exit

say() { echo "$*" >&2; }

mkdir -p "$cache"
exec 9>"$cache/lock"
flock --nonblock 9 || {
  say "Waiting for another checkout, which is building CPython ..."
  flock 9
}
answer && exit

rm -rf "$cache"/making.* # left by killed builds, since a running one holds the lock
work=$(mktemp -d "$cache/making.XXXXXX")
trap 'rm -rf "$work"' EXIT
log=$work/log
# shellcheck source=cmake/quietly.sh
. "$scripts/quietly.sh"

# The machine's own line for its release, with the newer release in its place.
# shellcheck disable=SC2016
mirror=$(apt-get indextargets --format '$(RELEASE) $(REPO_URI)' 'Created-By: Packages' 'Component: main' |
  awk -v name="${VERSION_CODENAME:-}" '$1 == name || $1 ~ /^(old)*stable$/ { print $2; exit }')
if [ -z "$mirror" ]; then
  say "apt knows no Debian mirror. Has \`apt-get update\` been run? The core builds on Debian 12 and 13."
  exit 1
fi
mkdir -p "$work"/apt/{parts,lists/partial,cache/archives/partial} "$work"/{source,build,debs}
signed="[signed-by=/usr/share/keyrings/debian-archive-keyring.gpg]"
printf '%s\n' "deb $signed $mirror $release main" "deb-src $signed $mirror $release main" >"$work/apt/sources.list"
apt=(env LC_ALL=C apt-get -o "Dir::Etc::SourceList=$work/apt/sources.list" -o "Dir::Etc::SourceParts=$work/apt/parts"
  -o "Dir::State::Lists=$work/apt/lists" -o "Dir::Cache=$work/apt/cache" -o "APT::Sandbox::User=$(id -un)")

say "Fetching CPython, pybind11, jsoncons and root certificates from Debian's archive ..."
quietly "${apt[@]}" "${update_lists[@]}"
(cd "$work/debs" && quietly "${apt[@]}" download "${headers[@]}" ca-certificates)
(cd "$work/source" && quietly "${apt[@]}" source "$python")
for package in "$work"/debs/*.deb; do
  dpkg-deb --extract "$package" "$work/debs"
done

# Only Boost and {fmt} ask for no notice in a compiled program. Other libraries are the system's own.
made=$work/made
mkdir -p "$made/licences"
for documents in "$work"/debs/usr/share/doc/* /usr/share/doc/libtomlplusplus-dev; do
  cp "$documents/copyright" "$made/licences/${documents##*/}.txt"
done
# The list in CPython's documentation lacks its hash functions, and some modules that Debian's list has.
cd "$work/source/$python"*/
cat LICENSE Doc/license.rst debian/copyright <(sed '/\*\//q' Modules/_hacl/Hacl_Hash_MD5.c) \
  >"$made/licences/$python.txt"

say "Building CPython, once for this machine: about a minute and a half on eight cores ..."
cd "$work/build"
quietly ../source/"$python"*/configure "${options[@]}"
quietly make -j"$(nproc)" LDFLAGS="-Wl,-z,relro,-z,now,-rpath,'\$\$ORIGIN/../lib'"
quietly make install DESTDIR="$work/install"

mv "$work/install/usr/local" "$made/python"
library=$made/python/lib/$python
for entry in "${unneeded[@]}"; do
  # shellcheck disable=SC2086 # it may be a pattern
  rm -rf "${library:?}"/$entry
done
# CPython leaves out a module whose library the machine lacks, and says so only in its log.
quietly "$made/python/bin/$python" -c 'import _bz2, _ctypes, _hashlib, _lzma, _sqlite3, _ssl, _uuid, zlib'
sed -i "s#$work#/usr/src#g" "$library"/_sysconfigdata_*.py # what ships doesn't name the machine that built it
mv "$work/debs/usr/include" "$made/include"
cat "$work"/debs/usr/share/ca-certificates/mozilla/*.crt >"$made/certificates.pem"
# Python packages ask for the certificates under the name of `certifi`, whose versions are dates, too.
released=$(dpkg-deb --field "$work"/debs/ca-certificates_*.deb Version)
printf 'Metadata-Version: 2.1\nName: certifi\nVersion: %s\n' "$(date --date "${released:0:8}" +%Y.%m.%d)" \
  >"$made/certifi.txt"
mv "$made" "$result"
answer
