# Functions shared by all staging scripts, prepended to each. They need bash and the GNU tools.
#
# Names are written "./name", relative to the site. Lists are sorted and NUL-terminated, so that any file name is safe. A "sum" is the hash
# of a file, a dot, its permissions, two spaces and the name. The file `sums` is the baseline: a sum for each live file when the copy and
# the live site were last equal. Files that differ from the baseline were changed since, on either side.
export LC_ALL=C
set -o pipefail
live=$1 root=$2
copy=$root/site

say() { [ $# = 0 ] || printf '%s\0' "$@"; }
stop() { printf '%s\n' "$2" >&2; exit "$1"; }
# Stop on write errors: a truncated list would hide changes.
no_room() { stop 5 "What was changed could not be worked out, so nothing was done. The server may have no room left."; }
names() { sed -z 's/^[^ ]* *//'; }
# Merges the list $1 into the list $2 of the copy. Each name has one entry.
renew() { touch -- "$root/$2" && cat -- "$1" "$root/$2" | sort -z -s -u -k 2 | sort -z > "$root/$2.new" && mv -f -- "$root/$2.new" "$root/$2" || no_room; }

# Excluded from copies. Uploads are linked; caches, packages and Git folders stay on the live site.
never=(-path ./wp-content/uploads -o -path ./wp-content/cache -o -path ./wp-content/upgrade -o -path ./node_modules -o -name .git)
# Runtime files of frameworks, often with absolute paths. Their folders are copied, but the content is never deployed.
runtime=(-path "*/storage/framework/*" -o -path "*/storage/logs/*" -o -path "*/bootstrap/cache/config.php" -o -path "*/var/cache/*" -o -path "*/var/log/*")
# Lists the deployable files and links in the current folder.
list() { find . \( "${never[@]}" -o "${runtime[@]}" -o -name wp-config.php -o -name ".velmo-write.*" \) -prune -o \( -type f -o -type l \) "$@" 2>/dev/null || :; }
# Lists the WordPress settings files. They are deployed only if the live site has none.
configs() { find . \( "${never[@]}" -o -name ".velmo-write.*" \) -prune -o -name wp-config.php -type f -print0 2>/dev/null || :; }
# Prints metadata of files (type, inode, size, times). Files with unchanged metadata are not read again.
looks() { list -printf '%y%i:%s:%T@:%C@ %p\0' | sort -z; }
inodes() { sed -z 's/:[^ ]*//' "$1" | sort -z; }

# Prints folders as "0755 ./name/", the format of the baseline file `folders`. $1: further `find` format fields. Unreadable folders have
# nothing to deploy.
folders() { { find . -mindepth 1 \( "${never[@]}" -o "${runtime[@]}" -o -name ".velmo-write.*" \) -prune -o -type d -printf "$1%04m %p/\0" 2>/dev/null || :; } | sort -z; }

exists() { [ -e "$1" ] || [ -L "$1" ]; }
# Finds what blocks a file of this name (`way`): a file or link in place of a parent folder,
above() {
  local up=$1
  way=()
  while up=${up%/*}; [ "$up" != . ]; do
    if [ -L "$up" ] || { [ -e "$up" ] && [ ! -d "$up" ]; }; then way=("$up"); return; fi
  done
}
# or everything in a folder of the same name.
in_way() {
  above "$1"
  if [ ${#way[@]} = 0 ] && [ -d "$1" ] && [ ! -L "$1" ]; then mapfile -d '' -t way < <(find "$1" ! -type d -print0); fi
}
# Prints the target of a link. Targets inside the copy are converted to the live site.
target() { local to; to=$(readlink -- "$1"); printf %s "${to/#"$copy/"/"$live/"}"; }
# Prints the target of the link $1 as used in sums; $2 is its name in the live site. Relative targets outside of the site become absolute.
aim() {
  local to out
  to=$(target "$1")
  if [[ /$to/ == */../* && $to != /* ]]; then
    out=$(realpath -ms -- "$(realpath -m -- "$live/${2%/*}")/$to")
    [[ $out/ == "$(realpath -- "$live")"/* ]] || to=$out
  fi
  printf %s "$to"
}
count() { grep -zc '' "$1"; }
# Whether a file is a log or database, which sites write themselves. These do not depend on other files, as text files may.
is_data() { [[ ${1,,} =~ \.(log|(db|sqlite3?)(-wal|-shm|-journal)?)$ ]]; }
# Whether a live file is never replaced, whatever changes in the copy.
stays_own() { is_data "$1" && [ -f "$live/$1" ]; }
# Whether a file is code or a page, as opposed to data such as orders and visitor counts.
is_page() { [[ ${1,,} =~ \.(php[0-9]?|phtml|inc|html?|css|scss|less|m?[jt]s|[jt]sx|vue|twig|tpl|py|rb|pl|sh)$ ]]; }
# Whether a file may contain data from visitors, such as orders. Dotfiles such as .htaccess are settings.
is_entry() { ! is_page "$1" && [[ ${1##*/} != .* ]]; }
# Whether a file is a page resource, which is useless unless everybody can read it.
is_shown() { [[ ${1,,} =~ \.(css|svg|png|jpe?g|gif|webp|avif|ico|woff2?|ttf|otf|mp[34]|webm)$ ]]; }
# Finds the nearest live file (`neighbour`) in the folder of $1 or a parent folder that matches the `find` expression $2.
declare -A neighbours
around() {
  local key folder=$live/${1#./}
  while folder=${folder%/*}; [ ! -d "$folder" ]; do :; done
  key="$2 $folder"
  if [ ! "${neighbours[$key]+known}" ]; then
    until IFS= read -r -d '' neighbour < <(find "$folder/" -maxdepth 1 -type f $2 -print0 -quit 2>/dev/null) || [ "$folder" = "$live" ]; do folder=${folder%/*}; done
    neighbours[$key]=$neighbour
  fi
  neighbour=${neighbours[$key]}
  [ "$neighbour" ]
}
# Gives the group $2 the group permissions in $3 on $1 through an ACL, if this account cannot change the group itself.
share() {
  [ $((8#$3 & 070)) != 0 ] || return 0
  local code='import os, struct, sys
group, mode = int(sys.argv[2]), int(sys.argv[3], 8)
entries = [(1, mode >> 6 & 7, -1), (4, 0, -1), (8, mode >> 3 & 7, group), (16, mode >> 3 & 7, -1), (32, mode & 7, -1)]
value = struct.pack("<I", 2) + b"".join(struct.pack("<HHi", *entry) for entry in entries)
os.setxattr(os.fsencode(sys.argv[1]), "system.posix_acl_access", value)'
  { setfacl -m "g::0,g:$2:$((8#$3 >> 3 & 7))" -- "$1" || python3 -c "$code" "$1" "$2" "$3"; } 2>/dev/null
}

# Whether this account can set such ACLs in the folder $1.
declare -A shares
can_share() {
  local room=$1/.velmo-write.${work##*.}
  if [ ! "${shares[$2]}" ]; then
    rooms+=("$room")
    mkdir -m 700 -p -- "$room" && : > "$room/try" && share "$room/try" "$2" 0640 && shares[$2]=yes || shares[$2]=no
  fi 2>/dev/null
  [ "${shares[$2]}" = yes ]
}

# Makes all folders below $1 readable and writable for this account.
open_folders() { find "$1" -type d ! -perm -u=rwx -exec chmod u+rwx {} +; }
# Preserves the files in the list $2 in the folder $1, as hard links if possible.
keep_in() {
  { xargs -0r cp -Pl --no-preserve=mode --parents -t "$1" -- < "$2" || xargs -0r cp -an --parents -t "$1" -- < "$2"; } 2>/dev/null
  open_folders "$1"
}

# Reads names and prints their sums. For a link, its target is hashed. Unreadable files are skipped. Lists are read from files, because bash
# reads pipes one byte at a time.
sums() {
  local name all sum files=() own=$work/sums.$BASHPID
  local -A modes=()
  mapfile -d '' -t all
  for name in "${all[@]}"; do
    if [ -L "$name" ]; then printf '%s.0777  %s\0' "$(aim "$name" "$name" | sha256sum | head -c 64)" "$name"; else files+=("$name"); fi
  done
  [ ${#files[@]} != 0 ] || return 0
  say "${files[@]}" > "$own.names" && { xargs -0r stat --printf='%04a %n\0' -- < "$own.names" > "$own.modes"; xargs -0r sha256sum -z -- < "$own.names" > "$own"; } 2>/dev/null
  while IFS= read -r -d '' name; do modes[${name#* }]=${name%% *}; done < "$own.modes"
  while IFS= read -r -d '' sum; do
    name=${sum#*  }
    [ ! "${modes[$name]}" ] || printf '%s.%s  %s\0' "${sum%%  *}" "${modes[$name]}" "$name"
  done < "$own"
}
# Prints the names of files with the same content in two lists of sums, ignoring permissions.
same_text() { comm -z -12 <(sed -z 's/\.[0-7]*  /  /' "$1" | sort -z) <(sed -z 's/\.[0-7]*  /  /' "$2" | sort -z) | names; }

GONE=$(printf '%064d.0000' 0)
gone() { sed -z "s/^/$GONE  /"; }
# Updates the baseline with the given sums. A sum of zeros means that the live site no longer has the file.
settle() {
  cat "$@" "$root/sums" | sort -z -s -u -k 1.72 | sed -z "/^$GONE /d" | sort -z > "$root/sums.new" &&
    mv -f -- "$root/sums.new" "$root/sums" || stop 5 "What was done could not be noted."
}

# Locks file descriptor 9, with a timeout of $1 seconds. The lock is released when the last process with this descriptor ends, even if it
# was killed.
lock() {
  local left=$1 try=(flock -n 9)
  command -v flock > /dev/null || try=(perl -e 'open my $lock, ">&=", 9 or exit 1; exit !flock $lock, 6')
  command -v "${try[0]}" > /dev/null || stop 9 "The server has neither flock nor perl, so two computers could spoil each other's work there."
  # Do not wait if the file system does not support locks.
  until "${try[@]}"; do [ $? = 1 ] && [ "$((left--))" -gt 0 ] || return 1; sleep 1; done
}

work=
# Temporary private folders beside the live files, in which new files are prepared.
rooms=()
# Folders that were not writable for this account, with their permissions. They are writable until the script ends.
shut=()
unlock() { [ -O "$1" ] && shut+=("$(stat -c %a -- "$1") $1") && chmod u+w -- "$1"; }
leave() {
  local folder
  rm -rf -- "${rooms[@]}" "$work"
  for folder in "${shut[@]}"; do [ ! -d "${folder#* }" ] || chmod "${folder%% *}" -- "${folder#* }"; done
}
workplace() {
  local dead
  # A script continues after its connection was lost. The next one waits for its end.
  { : > "$root/lock"; } 2> /dev/null || stop 6 "The staging copy is not on the server any more, or this account may not write beside it."
  exec 9> "$root/lock"
  lock "${1:-300}" || stop 7 "An earlier step is still at work there."
  # Delete temporary files of killed scripts.
  for dead in "$root"/work.*; do
    [ ! -d "$dead" ] || { find "$live/" -name ".velmo-write.${dead##*.}" -prune -exec rm -rf -- {} + 2>/dev/null; rm -rf -- "$dead"; }
  done
  work=$(mktemp -d "$root/work.XXXXXX") || exit 5
  trap leave EXIT
  trap 'exit 5' HUP INT TERM
}

# Reads names and prints those for which the current folder has files or links. Empty folders do not count.
standing() {
  local name way
  while IFS= read -r -d '' name; do
    [[ $name != */ ]] || continue
    in_way "$name"
    [ ${#way[@]} != 0 ] || { [ ! -L "$name" ] && [ -d "$name" ]; } || ! exists "$name" || say "$name"
  done
}

# Prints the process id of the running web server of the copy. After a restart, the stored id may belong to another process, so check its
# working directory or environment.
server() {
  local pid port
  pid=$(cat "$root/server.pid" 2>/dev/null) && port=$(cat "$root/port" 2>/dev/null) && [ -n "$pid" ] || return
  [ "$(readlink "/proc/$pid/cwd")" = "$(realpath -- "$copy")" ] || grep -zqxF "VELMO_COPY=$copy" "/proc/$pid/environ" || return
  [[ $(tr '\0' ' ' < "/proc/$pid/cmdline") == *[\ :]"$port "* ]] && printf %s "$pid"
}
# The file `runs` records page runs: a time and "+" at the start, "-" at the end. If it is missing, as with earlier versions, pages may have
# run at any time, if the copy has any.
begin_runs() { [ -f "$root/runs" ] || find "$copy/" -name "*.php" -printf "1 +\n" -quit > "$root/runs"; }
# Prints the merged periods in which pages ran. An interrupted run, or one that left a process running, lasts until the next end.
runs() {
  { cat -- "$root/runs" && stat --printf='%.6Y 9999999999\n' -- "$root/served" 2> /dev/null; } |
    awk '$2 == "+" { if (!from || $1 < from) from = $1; next } $2 == "-" { $0 = from " " $1; from = "" } NF > 1 { print } END { if (from) print from, 9999999999 }' |
    sort -n | awk '$1 > to { if (to) print to, "-"; print $1, "+" } $2 > to { to = $2 } END { if (to) print to, "-" }'
}
# Finds processes that were started by commands of the agent in the copy.
at_work() { grep -lszxF "GIT_CEILING_DIRECTORIES=$root" /proc/[0-9]*/environ; }
# If one of these processes is a server, it counts as a running page of the copy. $1: a file whose time is the earliest possible start.
note_server() {
  local at=$(at_work)
  if [ "$at" ] && grep -qxFf <(find ${at//environ/fd} -lname "socket:*" -printf '%l\n' 2> /dev/null) \
    <(awk '$4 == "0A" { print "socket:[" $10 "]" }' /proc/net/tcp /proc/net/tcp6 2> /dev/null); then
    [ -f "$root/served" ] || touch -r "$1" -- "$root/served"
  elif [ -f "$root/served" ]; then
    echo "$(stat -c %.6Y -- "$root/served") $(date +%s.%6N)" >> "$root/runs" && rm -- "$root/served"
  fi
}
# Reads names and prints the current state of each: modification time, "+" for a folder, "-" if missing.
as_now() {
  cat > "$work/names"
  { xargs -0r stat --printf='%.6Y %n\0' -- < "$work/names" 2> /dev/null | sed -z 's/^[^ ]* \(.*\/\)$/+ \1/'; sed -z 's/^/- /' "$work/names"; } |
    sort -z -s -u -k 2
}
stop_server() {
  local pid
  if pid=$(server); then kill "$pid"; fi
  rm -f -- "$root/server.pid" "$root/port"
}
