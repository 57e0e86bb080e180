# What the scripts of a staging copy share; it stands before each of them. It needs bash and the GNU tools.
#
# Names are written "./name" from the top of the site, and lists of them are sorted and end each with a zero byte, so that no name
# is taken for anything else. A "sum" is the hash of what a file holds, its permissions, two blanks and its name: `sums` has one for each file of
# the live site as the copy last took it over or gave it back. Whatever differs from them was changed since, on either side.
export LC_ALL=C
set -o pipefail
live=$1 root=$2
copy=$root/site

say() { [ $# = 0 ] || printf '%s\0' "$@"; }
stop() { printf '%s\n' "$2" >&2; exit "$1"; }
# A list that was cut off would hide changes.
no_room() { stop 5 "What was changed could not be worked out, so nothing was done. The server may have no room left."; }
names() { sed -z 's/^[^ ]* *//'; }
# Takes the entries of the list $1 over into the list $2 of the copy, where each name has one.
renew() { touch -- "$root/$2" && cat -- "$1" "$root/$2" | sort -z -s -u -k 2 | sort -z > "$root/$2.new" && mv -f -- "$root/$2.new" "$root/$2" || no_room; }

# Left out of every copy: uploads are linked, and caches, packages and Git's own files stay where they are.
never=(-path ./wp-content/uploads -o -path ./wp-content/cache -o -path ./wp-content/upgrade -o -path ./node_modules -o -name .git)
# What frameworks write for themselves, often with the site's own place in it: a copy has the folders, and nothing in them is brought.
runtime=(-path "*/storage/framework/*" -o -path "*/storage/logs/*" -o -path "*/bootstrap/cache/config.php" -o -path "*/var/cache/*" -o -path "*/var/log/*")
# The files and links of the folder one stands in that a deploy may bring.
list() { find . \( "${never[@]}" -o "${runtime[@]}" -o -name wp-config.php -o -name ".velmo-write.*" \) -prune -o \( -type f -o -type l \) "$@" 2>/dev/null || :; }
# The settings of the WordPress sites there, which a deploy brings only where the live site has none.
configs() { find . \( "${never[@]}" -o -name ".velmo-write.*" \) -prune -o -name wp-config.php -type f -print0 2>/dev/null || :; }
# How a file looks from outside. While that stays, nobody needs to read it again.
looks() { list -printf '%y%i:%s:%T@:%C@ %p\0' | sort -z; }
inodes() { sed -z 's/:[^ ]*//' "$1" | sort -z; }

# The folders as "0755 ./name/", as the copy last took them over or gave them back in the list of that name; $1 may ask for more of them.
# One that the account may not read has nothing to deploy.
folders() { { find . -mindepth 1 \( "${never[@]}" -o "${runtime[@]}" -o -name ".velmo-write.*" \) -prune -o -type d -printf "$1%04m %p/\0" 2>/dev/null || :; } | sort -z; }

exists() { [ -e "$1" ] || [ -L "$1" ]; }
# What stands in the way of a file of this name (`way`): a file or link above it,
above() {
  local up=$1
  way=()
  while up=${up%/*}; [ "$up" != . ]; do
    if [ -L "$up" ] || { [ -e "$up" ] && [ ! -d "$up" ]; }; then way=("$up"); return; fi
  done
}
# or all that a folder of its name holds.
in_way() {
  above "$1"
  if [ ${#way[@]} = 0 ] && [ -d "$1" ] && [ ! -L "$1" ]; then mapfile -d '' -t way < <(find "$1" ! -type d -print0); fi
}
# A link into the copy leads to the same place of the live site once it is there.
target() { local to; to=$(readlink -- "$1"); printf %s "${to/#"$copy/"/"$live/"}"; }
# The same as it counts in sums, for a link that is or will be $2 in the live site. What leads out of the site does so from anywhere.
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
# Whether a file is a log or a database, which sites write by themselves. Those need no other file; any other text may name some.
is_data() { [[ ${1,,} =~ \.(log|(db|sqlite3?)(-wal|-shm|-journal)?)$ ]]; }
# Whether a file of the live site stays its own, whatever pages and programs do in the copy.
stays_own() { is_data "$1" && [ -f "$live/$1" ]; }
# Whether a file is part of the site itself, and not what its pages write down, such as orders and the number of visits.
is_page() { [[ ${1,,} =~ \.(php[0-9]?|phtml|inc|html?|css|scss|less|m?[jt]s|[jt]sx|vue|twig|tpl|py|rb|pl|sh)$ ]]; }
# Whether a file may hold what visitors left, such as orders: it is neither a part of the site nor of its settings, such as .htaccess.
is_entry() { ! is_page "$1" && [[ ${1##*/} != .* ]]; }
# What is of no use to anybody unless everybody may read it.
is_shown() { [[ ${1,,} =~ \.(css|svg|png|jpe?g|gif|webp|avif|ico|woff2?|ttf|otf|mp[34]|webm)$ ]]; }
# Finds a live file that lies where the file $1 of the site does, or will, and is as `find` is told in $2 (`neighbour`): the nearest one,
# in its folder or one above.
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
# Lets the group $2 do with the file or folder $1 what the permissions $3 say, where this account can't make it that group's own.
share() {
  [ $((8#$3 & 070)) != 0 ] || return 0
  local code='import os, struct, sys
group, mode = int(sys.argv[2]), int(sys.argv[3], 8)
entries = [(1, mode >> 6 & 7, -1), (4, 0, -1), (8, mode >> 3 & 7, group), (16, mode >> 3 & 7, -1), (32, mode & 7, -1)]
value = struct.pack("<I", 2) + b"".join(struct.pack("<HHi", *entry) for entry in entries)
os.setxattr(os.fsencode(sys.argv[1]), "system.posix_acl_access", value)'
  { setfacl -m "g::0,g:$2:$((8#$3 >> 3 & 7))" -- "$1" || python3 -c "$code" "$1" "$2" "$3"; } 2>/dev/null
}

# Whether it can do so in the folder $1.
declare -A shares
can_share() {
  local room=$1/.velmo-write.${work##*.}
  if [ ! "${shares[$2]}" ]; then
    rooms+=("$room")
    mkdir -m 700 -p -- "$room" && : > "$room/try" && share "$room/try" "$2" 0640 && shares[$2]=yes || shares[$2]=no
  fi 2>/dev/null
  [ "${shares[$2]}" = yes ]
}

# Lets this account work in the folders below $1, whatever the site's own ones were closed for.
open_folders() { find "$1" -type d ! -perm -u=rwx -exec chmod u+rwx {} +; }
# Keeps the files named in the list $2, of the folder one is in, in the folder $1 as well: the very files, where that can be done.
keep_in() {
  { xargs -0r cp -Pl --no-preserve=mode --parents -t "$1" -- < "$2" || xargs -0r cp -an --parents -t "$1" -- < "$2"; } 2>/dev/null
  open_folders "$1"
}

# Reads names and gives their sums; a link's is that of where it leads. What can't be read has none. What is read record by record comes
# from a file, here and elsewhere: bash reads a pipe byte by byte.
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
# The names of what holds the same in two lists of sums, whatever its permissions.
same_text() { comm -z -12 <(sed -z 's/\.[0-7]*  /  /' "$1" | sort -z) <(sed -z 's/\.[0-7]*  /  /' "$2" | sort -z) | names; }

GONE=$(printf '%064d.0000' 0)
gone() { sed -z "s/^/$GONE  /"; }
# Takes sums over into those that changes are measured by. One of zeros says that the live site has no such file any more.
settle() {
  cat "$@" "$root/sums" | sort -z -s -u -k 1.72 | sed -z "/^$GONE /d" | sort -z > "$root/sums.new" &&
    mv -f -- "$root/sums.new" "$root/sums" || stop 5 "What was done could not be noted."
}

# Locks what is open as 9, within so many seconds. The lock ends with the last process that has it open, however that one ended.
lock() {
  local left=$1 try=(flock -n 9)
  command -v flock > /dev/null || try=(perl -e 'open my $lock, ">&=", 9 or exit 1; exit !flock $lock, 6')
  command -v "${try[0]}" > /dev/null || stop 9 "The server has neither flock nor perl, so two computers could spoil each other's work there."
  # Where no file can be locked, waiting is no use.
  until "${try[@]}"; do [ $? = 1 ] && [ "$((left--))" -gt 0 ] || return 1; sleep 1; done
}

work=
# Folders beside the old files in which the new ones wait, where nobody else reads them.
rooms=()
# Folders that this account closed to itself, with their permissions. They are open until the step ends.
shut=()
unlock() { [ -O "$1" ] && shut+=("$(stat -c %a -- "$1") $1") && chmod u+w -- "$1"; }
leave() {
  local folder
  rm -rf -- "${rooms[@]}" "$work"
  for folder in "${shut[@]}"; do [ ! -d "${folder#* }" ] || chmod "${folder%% *}" -- "${folder#* }"; done
}
workplace() {
  local dead
  # A step whose connection was lost goes on here, and the next one waits for its end.
  { : > "$root/lock"; } 2> /dev/null || stop 6 "The staging copy is not on the server any more, or this account may not write beside it."
  exec 9> "$root/lock"
  lock "${1:-300}" || stop 7 "An earlier step is still at work there."
  # Steps that were killed left their files.
  for dead in "$root"/work.*; do
    [ ! -d "$dead" ] || { find "$live/" -name ".velmo-write.${dead##*.}" -prune -exec rm -rf -- {} + 2>/dev/null; rm -rf -- "$dead"; }
  done
  work=$(mktemp -d "$root/work.XXXXXX") || exit 5
  trap leave EXIT
  trap 'exit 5' HUP INT TERM
}

# Reads names and gives those that the folder one is in has files or links of. An empty folder stands in nobody's way.
standing() {
  local name way
  while IFS= read -r -d '' name; do
    [[ $name != */ ]] || continue
    in_way "$name"
    [ ${#way[@]} != 0 ] || { [ ! -L "$name" ] && [ -d "$name" ]; } || ! exists "$name" || say "$name"
  done
}

# The process of the copy's web server, if it runs still: after a restart the number may be anybody's. One that doesn't see the copy in the
# live site's place works in the copy itself.
server() {
  local pid port
  pid=$(cat "$root/server.pid" 2>/dev/null) && port=$(cat "$root/port" 2>/dev/null) && [ -n "$pid" ] || return
  [ "$(readlink "/proc/$pid/cwd")" = "$(realpath -- "$copy")" ] || grep -zqxF "VELMO_COPY=$copy" "/proc/$pid/environ" || return
  [[ $(tr '\0' ' ' < "/proc/$pid/cmdline") == *[\ :]"$port "* ]] && printf %s "$pid"
}
# As one of the copy's pages begins to run, its time and a "+" are noted, and a "-" as it ends. Earlier versions didn't do that: there pages
# may have run at any time, if the copy has any.
begin_runs() { [ -f "$root/runs" ] || find "$copy/" -name "*.php" -printf "1 +\n" -quit > "$root/runs"; }
# Gives the times between which any ran. One that was cut off, or left a program behind, counts until the next one ends.
runs() {
  { cat -- "$root/runs" && stat --printf='%.6Y 9999999999\n' -- "$root/served" 2> /dev/null; } |
    awk '$2 == "+" { if (!from || $1 < from) from = $1; next } $2 == "-" { $0 = from " " $1; from = "" } NF > 1 { print } END { if (from) print from, 9999999999 }' |
    sort -n | awk '$1 > to { if (to) print to, "-"; print $1, "+" } $2 > to { to = $2 } END { if (to) print to, "-" }'
}
# Whatever a command of the agent started in the copy has this from there.
at_work() { grep -lszxF "GIT_CEILING_DIRECTORIES=$root" /proc/[0-9]*/environ; }
# A server among that answers as the copy's own pages do: while it is there, one of them runs. It may have come when the file $1 did.
note_server() {
  local at=$(at_work)
  if [ "$at" ] && grep -qxFf <(find ${at//environ/fd} -lname "socket:*" -printf '%l\n' 2> /dev/null) \
    <(awk '$4 == "0A" { print "socket:[" $10 "]" }' /proc/net/tcp /proc/net/tcp6 2> /dev/null); then
    [ -f "$root/served" ] || touch -r "$1" -- "$root/served"
  elif [ -f "$root/served" ]; then
    echo "$(stat -c %.6Y -- "$root/served") $(date +%s.%6N)" >> "$root/runs" && rm -- "$root/served"
  fi
}
# Reads names and says how each is by now: when it was last written, or that it is a folder ("+") or gone ("-").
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
