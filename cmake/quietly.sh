# What `qv` and `toolchain.sh` share; both source it.
# shellcheck shell=bash disable=SC2034,SC2154

trap 'exit 130' INT # bash would go on after Ctrl-C when the command at work catches the signal and exits by itself

# Arguments for apt-get, which then fails within seconds if any package source can't be reached.
update_lists=(-o APT::Update::Error-Mode=any -o Acquire::Retries=1 -o Acquire::http::Timeout=10 update)

# Runs a command whose output goes to the file $log, and is shown only when it fails. Until then a terminal shows the
# latest line of it, so that a person sees it go on. Exits the script when Ctrl-C has ended the command.
quietly() {
  local status=0
  "$@" 2>&1 | show_latest || status=$?
  [ "$status" != 130 ] || exit 130
  [ "$status" = 0 ] || explain "$@"
  return "$status"
}

show_latest() {
  trap '' HUP INT # without this reader, SIGPIPE would kill apt while dpkg is at work
  local line
  while IFS= read -r line; do
    printf '%s\n' "$line"
    line=${line%$'\r'}
    line=${line##*$'\r'}
    [ ! -t 2 ] || printf '\r\e[K%s' "${line:${#line} > 78 ? ${#line} - 78 : 0}" >&2 # long lines differ at their end
  done >"$log"
  [ ! -t 2 ] || printf '\r\e[K' >&2
}

# Says why a command has failed. One line is enough when the network fails, since apt has one for every package.
explain() {
  local reason
  if reason=$(grep --max-count 1 '^E: \(Failed to fetch\|The repository\)' "$log"); then
    echo "The network or a package source fails: ${reason#E: }" >&2
  else
    tail -n 50 "$log" >&2
    echo "Failed: $*" >&2
  fi
}
