#!/usr/bin/env bash
# new_machine.sh [--as-user] [RELEASE [COMMAND ...]]: runs .ci/run, or the command, on a new machine: a bare Debian
# (bookworm, or the release named) that holds nothing but a clone of what is committed here. The command runs as root,
# or as an ordinary user who may use `sudo`. Takes most of an hour, and needs root and debootstrap. Run it when a
# dependency changes, since this machine may have what the project forgets to install.
# shellcheck disable=SC2016 # what stands in single quotes is for apt and for the inner shell
set -euo pipefail
user=root home=/root
if [ "${1:-}" = --as-user ]; then
  user=newcomer home=/home/newcomer
  shift
fi
release=${1:-bookworm}
command=("${@:2}")
checkout=$(dirname "$(readlink -f "$0")")/..
machine=$(mktemp -d)
trap 'rm -rf --one-file-system "$machine"' EXIT
chmod 755 "$machine" # apt downloads as a user of its own

mirror=$(apt-get indextargets --format '$(REPO_URI)' 'Created-By: Packages' 'Origin: Debian' | head -n 1)
debootstrap --variant=minbase --include=sudo "$release" "$machine" "$mirror"
git clone --quiet "$checkout" "$machine/quivane"
if [ "$user" != root ]; then
  chroot "$machine" useradd --create-home "$user"
  echo "$user ALL=(ALL) NOPASSWD: ALL" >"$machine/etc/sudoers.d/$user"
  chroot "$machine" chown --recursive "$user:" /quivane
fi

# The mounts live in a namespace of their own and end with it, so that nothing but the folder is left to remove. `-m`
# begins a process group in there: a worker that ends joins its parent's group, which fails for one from outside.
unshare --mount --pid --fork bash -meuc '
  mount --rbind /dev "$0/dev"
  mount --rbind /sys "$0/sys"
  mount -t proc proc "$0/proc"
  exec env -i HOME="$2" PATH=/usr/sbin:/usr/bin:/sbin:/bin chroot --userspec="$1" "$0" "${@:3}"' \
  "$machine" "$user" "$home" "${command[@]:-/quivane/.ci/run}"
