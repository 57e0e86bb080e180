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

# Left out of every copy: uploads are linked, and caches, packages and Git's own files stay where they are.
never=(-path ./wp-content/uploads -o -path ./wp-content/cache -o -path ./wp-content/upgrade -o -path ./node_modules -o -name .git)
# The files and links of the folder one stands in that a deploy may bring.
list() { find . \( "${never[@]}" -o -name wp-config.php -o -name ".velmo-write.*" \) -prune -o \( -type f -o -type l \) "$@" 2>/dev/null || :; }
# How a file looks from outside. While that stays, nobody needs to read it again.
looks() { list -printf '%y%i:%s:%T@:%C@ %p\0' | sort -z; }

# The folders as "0755 ./name/", as the copy last took them over or gave them back in the list of that name.
folders() { find . -mindepth 1 \( "${never[@]}" -o -name ".velmo-write.*" \) -prune -o -type d -printf '%04m %p/\0' 2>/dev/null | sort -z; }
settle_folders() {
  cat "$1" "$root/folders" | sort -z -s -u -k 1.6 | sort -z > "$root/folders.new" && mv -f -- "$root/folders.new" "$root/folders" || no_room
}

exists() { [ -e "$1" ] || [ -L "$1" ]; }
# What stands in the way of a file of this name (`way`): a file or link above it, or all that a folder of its name holds.
in_way() {
  local up=$1
  way=()
  while up=${up%/*}; [ "$up" != . ]; do
    if [ -L "$up" ] || { [ -e "$up" ] && [ ! -d "$up" ]; }; then way=("$up"); return; fi
  done
  if [ -d "$1" ] && [ ! -L "$1" ]; then mapfile -d '' -t way < <(find "$1" ! -type d -print0); fi
}
# A link into the copy leads to the same place of the live site once it is there.
target() { local to; to=$(readlink -- "$1"); printf %s "${to/#"$copy/"/"$live/"}"; }
count() { tr -dc '\0' < "$1" | wc -c; }
# Reads names and gives their sums; a link's is that of where it leads. What can't be read has none.
sums() {
  local name all sum files=()
  local -A modes=()
  mapfile -d '' -t all
  for name in "${all[@]}"; do
    if [ -L "$name" ]; then printf '%s.0777  %s\0' "$(target "$name" | sha256sum | head -c 64)" "$name"; else files+=("$name"); fi
  done
  while IFS= read -r -d '' name; do modes[${name#* }]=${name%% *}; done < <(say "${files[@]}" | xargs -0r stat --printf='%04a %n\0' -- 2>/dev/null)
  say "${files[@]}" | xargs -0r sha256sum -z -- 2>/dev/null | while IFS= read -r -d '' sum; do
    name=${sum#*  }
    [ ! "${modes[$name]}" ] || printf '%s.%s  %s\0' "${sum%%  *}" "${modes[$name]}" "$name"
  done
  return 0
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
  until "${try[@]}"; do [ "$((left--))" -gt 0 ] || return 1; sleep 1; done
}

work=
# Folders beside the old files in which the new ones wait, where nobody else reads them.
rooms=()
workplace() {
  local dead
  # A step whose connection was lost goes on here, and the next one waits for its end.
  exec 9> "$root/lock"
  lock "${1:-300}" || stop 7 "An earlier step is still at work there."
  # Steps that were killed left their files.
  for dead in "$root"/work.*; do
    [ ! -d "$dead" ] || { find "$live/" -name ".velmo-write.${dead##*.}" -prune -exec rm -rf -- {} + 2>/dev/null; rm -rf -- "$dead"; }
  done
  work=$(mktemp -d "$root/work.XXXXXX") || exit 5
  trap 'rm -rf -- "${rooms[@]}" "$work"' EXIT
  trap 'exit 5' HUP INT TERM
}

# Reads names and gives those that the folder one is in has files or links of. An empty folder stands in nobody's way.
standing() {
  local name way
  while IFS= read -r -d '' name; do
    in_way "$name"
    [ ${#way[@]} != 0 ] || { [ ! -L "$name" ] && [ -d "$name" ]; } || ! exists "$name" || say "$name"
  done
}

# What was changed in the copy (`changed`) and deleted from it (`gone`).
compare() {
  [ -f "$root/sums" ] && cd -- "$copy" 2>/dev/null || stop 6 "The staging copy is not on the server any more."
  # What can't be read would count as deleted.
  [ -z "$(find . -type d \( ! -readable -o ! -executable \) -print -quit 2>/dev/null)" ] || stop 6 "This account may not read all of the staging copy any more."
  looks > "$work/looks" && comm -z -13 "$root/looks" "$work/looks" | names > "$work/candidates" &&
    sums < "$work/candidates" | sort -z > "$work/touched" || no_room
  # Whatever vanished while it was looked at is no matter.
  if [ "$(count "$work/candidates")" != "$(count "$work/touched")" ]; then
    while IFS= read -r -d '' name; do
      ! exists "$name" || [ -L "$name" ] || [ -r "$name" ] || stop 6 "This account may not read ${name#./} in the staging copy."
    done < "$work/candidates"
  fi
  comm -z -13 "$root/sums" "$work/touched" | names | sort -z > "$work/changed" && names < "$work/looks" | sort -z > "$work/here" &&
    names < "$root/sums" | sort -z > "$work/known" && comm -z -23 "$work/known" "$work/here" > "$work/gone" || no_room
}

# Tells what of that the live site can take (`bring`, `remove`) from what was changed there as well (`left`). Where a file takes the
# place of a folder, or a folder that of a file (`swaps`), what is there now goes with it, or both stay.
weigh() {
  local name other way swaps=() ways=() stuck=()
  local -A goes=()
  cd -- "$live" || stop 3 "$live is not on the server any more."
  cat "$work/changed" "$work/gone" | standing | sort -z > "$work/there" && sums < "$work/there" | sort -z > "$work/live" &&
    # Both sides came to the same: there is nothing to bring.
    comm -z -12 "$work/live" "$work/touched" > "$work/alike" && comm -z -23 "$work/gone" "$work/there" | gone >> "$work/alike" || no_room
  [ ! -s "$work/alike" ] || settle "$work/alike"
  names < "$work/alike" | sort -z > "$work/done" &&
    { same_text "$work/live" "$root/sums" && comm -z -23 "$work/changed" "$work/there" | comm -z -23 - "$work/known"; } |
    sort -z | comm -z -23 - "$work/done" > "$work/free" && comm -z -12 "$work/gone" "$work/free" > "$work/going" || no_room
  while IFS= read -r -d '' name; do goes[$name]=1; done < "$work/going"
  while IFS= read -r -d '' name; do
    in_way "$name"
    [ ${#way[@]} != 0 ] || continue
    for other in "${way[@]}"; do [ "${goes[$other]}" ] || { stuck+=("$name"); continue 2; }; done
    swaps+=("$name") ways+=("${way[@]}")
  done < <(comm -z -12 "$work/changed" "$work/free")
  say "${stuck[@]}" > "$work/stuck" && say "${swaps[@]}" > "$work/swaps" && say "${ways[@]}" | sort -z -u > "$work/ways" &&
    comm -z -12 "$work/changed" "$work/free" | comm -z -23 - "$work/stuck" > "$work/bring" &&
    { sort -z "$work/changed" "$work/gone" | comm -z -23 - "$work/free" | comm -z -23 - "$work/done" && cat "$work/stuck"; } |
    sort -z > "$work/left" &&
    # A live file that stays as it is may need what the copy did away with.
    comm -z -12 "$work/left" "$work/changed" | comm -z -12 - "$work/there" | cat - "$work/stuck" > "$work/older" || no_room
  weigh_folders
  if [ -s "$work/older" ]; then cp -- "$work/ways" "$work/remove"; else cp -- "$work/going" "$work/remove"; fi || no_room
}

# Adds the folders to `bring` that are new and hold nothing, and those whose permissions were changed in the copy alone.
weigh_folders() {
  local entry name mode here way
  local -A known=()
  (cd -- "$copy" && folders) | comm -z -13 "$root/folders" - > "$work/folders" || no_room
  [ -s "$work/folders" ] || return 0
  while IFS= read -r -d '' entry; do known[${entry#* }]=${entry%% *}; done < "$root/folders"
  while IFS= read -r -d '' entry; do
    name=${entry#* } mode=${entry%% *}
    in_way "${name%/}"
    if [ -d "$name" ] && [ ! -L "${name%/}" ]; then
      here=$(stat -c %04a -- "$name")
      if [ "$here" = "$mode" ]; then say "$entry" >> "$work/alike.folders"
      elif [ "$here" = "${known[$name]}" ] && { [ -O "$name" ] || [ "$EUID" = 0 ]; }; then say "$name" | tee -a "$work/there"; fi
    elif [ ${#way[@]} = 0 ] && ! exists "${name%/}" && [ -z "$(find "$copy/$name" -mindepth 1 -print -quit)" ]; then say "$name"
    fi
  done < "$work/folders" | sort -z -o "$work/bring" - "$work/bring" && sort -z -o "$work/there" "$work/there" || no_room
  [ ! -s "$work/alike.folders" ] || settle_folders "$work/alike.folders"
}

# A folder of the live site, made like the one in $1 where it is missing.
folder() {
  [ ! -d "$live/$2" ] || return 0
  folder "$1" "${2%/*}" && mkdir -- "$live/$2" && chmod "$(stat -c %a -- "$1/$2")" -- "$live/$2" || return
  chown --reference="$1/$2" -- "$live/$2" 2>/dev/null || :
}

# Writes the file $1 over $2 in place. What may need room comes first, so that a full disk leaves the old file whole.
overwrite() {
  local size
  size=$(stat -c %s -- "$2") || return
  tail -c "+$((size + 1))" -- "$1" >> "$2" || { truncate -s "$size" -- "$2"; return 1; }
  dd if="$1" of="$2" bs=1M conv=notrunc status=none && truncate -s "$(stat -c %s -- "$1")" -- "$2"
}

# Makes the live site hold the files named in the list $2 as the folder $1 has them, and none of those in the list $3. Everything
# is ready beside the old files before the first of them goes: until then a failure (status 4) has changed nothing. What is not as
# the sums $4 have it was changed at this very moment: it stays, and is named ("left"), and so does what was to be deleted ("kept").
# What is done is noted in $5 before. Where the sums $6 are given, nothing else is brought.
put() {
  local from=$1 notes=$5 name at beside rest room new old sum mode index round files way part ready=()
  local -A held=() was=() goes=() seen=()
  give_up() { stop "$1" "${name#./} $2"; }
  mapfile -d '' -t files < <(sed -z '/\/$/d' "$2")
  for name in "${files[@]}"; do
    at=$live/${name#./} beside=$live rest=${name#./}
    while [[ $rest == */* ]] && [ -d "$beside/${rest%%/*}" ] && [ ! -L "$beside/${rest%%/*}" ]; do
      beside+=/${rest%%/*} rest=${rest#*/}
    done
    # A file that may be written in a folder that may not is written itself.
    [ -w "$beside" ] || { [ -f "$at" ] && [ -w "$at" ] && beside=$work; } || give_up 4 "cannot be written: this account may not change its folder."
    room=$beside/.velmo-write.${work##*.}
    [ -d "$room" ] || { rooms+=("$room") && mkdir -m 700 -- "$room"; } || give_up 4 "could not be written."
    new=$room/${#ready[@]}
    ready+=("$new")
    if [ -L "$from/$name" ]; then ln -s -- "$(target "$from/$name")" "$new"; else cp --preserve=mode,timestamps -- "$from/$name" "$new"; fi ||
      give_up 4 "could not be written."
    # It stays with whoever owned it, as far as this account may do that.
    old=$at; exists "$old" || old=$from/$name
    if [ ! -O "$old" ] || [ ! -G "$old" ]; then
      chown -h --reference="$old" -- "$new" 2>/dev/null || chgrp -h --reference="$old" -- "$new" 2>/dev/null
      [ -L "$new" ] || chmod --reference="$from/$name" -- "$new" || give_up 4 "could not be written."
    fi
  done
  while IFS= read -r -d '' name; do
    at=$live/${name#./}
    ! exists "$at" || [ -w "${at%/*}" ] || give_up 4 "cannot be deleted: this account may not change its folder."
    goes[$name]=1
  done < "$3"
  # What counts is what was copied, since the copy may be worked on all the time.
  while IFS= read -r -d '' sum; do held[${sum#*  }]=${sum%%  *}; done < <(say "${ready[@]}" | sums)
  [ ${#held[@]} = ${#files[@]} ] || { name="What was copied"; give_up 4 "could not be read again."; }
  if [ "$6" ]; then while IFS= read -r -d '' sum; do seen[${sum#*  }]=${sum%%  *}; done < "$6"; fi
  while IFS= read -r -d '' sum; do was[${sum#*  }]=${sum%%  *}; done < "$4"
  for index in "${!files[@]}"; do
    name=${files[index]} new=${ready[index]}
    sum=${held[$new]} old=${was[$name]}
    [ "${seen[$name]:-$sum}" = "$sum" ] ||
      give_up 4 "was changed in the copy after the changes were listed. Look through them once more."
    # A new text has whatever permissions the program gave it that wrote it. The old ones stay, but it may have become a program.
    if [ "$6" ] && [ "$old" ] && [ "${old%.*}" != "${sum%.*}" ] && [ "${old#*.}" != "${sum#*.}" ] && [ ! -L "$new" ] && [ ! -L "$live/$name" ]; then
      mode=$((8#${old#*.}))
      [ $((8#${sum#*.} & 0100)) = 0 ] || mode=$((mode | mode >> 2 & 0111))
      chmod "$(printf %04o "$mode")" -- "$new" || give_up 4 "could not be written."
    fi
  done

  same() {
    local now=
    if [ -L "$1" ]; then now=$(target "$1" | sha256sum); elif [ -f "$1" ]; then now=$(sha256sum < "$1"); fi
    [ "${now%% *}" = "${was[$1]%.*}" ]
  }
  note() { printf '%s  %s\0' "$1" "$2" >> "$notes" || give_up 5 "could not be noted."; }
  delete() { say "$@" | gone >> "$notes" && say "$@" | xargs -0r rm -f -- || give_up 5 "could not be done, since something could not be deleted."; }
  clear_way() {
    local other
    for other in "${way[@]}"; do [ "${goes[$other]}" ] && same "$other" || return; done
    for other in "${way[@]}"; do goes[$other]=; done
    [ ${#way[@]} = 0 ] || delete "${way[@]}"
    # Where a folder stood whose files have all gone, a file may come.
    [ -L "$name" ] || [ ! -d "$name" ] || find "$name" -depth -type d -empty -delete
  }
  trap '' HUP INT TERM
  cd -- "$live" && : >> "$notes" || { name="What is done"; give_up 4 "could not be noted."; }
  older=
  # What a changed file may need is there before it.
  for round in new changed swaps; do
    for index in "${!files[@]}"; do
      name=${files[index]} new=${ready[index]}
      in_way "$name"
      [ ${#way[@]} = 0 ] || [ $round = swaps ] || continue
      [ $round != new ] || ! exists "$name" || continue
      unset "files[$index]"
      if ! clear_way || ! same "$name"; then
        say "left $name"
        ! exists "$name" || older=1
        rm -f -- "$new"
        continue
      fi
      note "${held[$new]}" "$name"
      folder "$from" "${name%/*}" || give_up 5 "has no folder there, and none could be made."
      { [ "$EUID" != 0 ] && [ -f "$name" ] && [ ! -L "$name" ] && [ ! -L "$new" ] && [ -w "$name" ] && { [ ! -O "$name" ] || [[ $new == "$work"/* ]]; } &&
        overwrite "$new" "$name" && rm -f -- "$new"; } || mv -fT -- "$new" "$name" || give_up 5 "could not be replaced."
    done
  done
  while IFS= read -r -d '' name; do
    note "$GONE" "$name"
    if [ -d "$name" ]; then chmod --reference="$from/$name" -- "$name"; else folder "$from" "${name%/}"; fi || give_up 5 "could not be made."
  done < <(sed -z -n '/\/$/p' "$2")
  # A file that stays as it is may need what would go.
  [ ! "$older" ] || sed -z 's/^/kept /' "$3"
  while [ ! "$older" ] && mapfile -d '' -t -n 30 part && [ ${#part[@]} != 0 ]; do
    held=() files=()
    while IFS= read -r -d '' sum; do held[${sum#*  }]=${sum%%  *}; done < <(say "${part[@]}" | sums)
    for name in "${part[@]}"; do
      [ "${goes[$name]}" ] || continue
      if [[ $name == */ ]]; then rmdir -- "$name" 2>/dev/null; continue; fi
      if ! exists "$name" || [ "${held[$name]%.*}" = "${was[$name]%.*}" ]; then files+=("$name"); else say "left $name"; fi
    done
    delete "${files[@]}"
  done < "$3"
  settle "$notes"
}

# The process of the copy's web server, if it runs still: after a restart the number may be anybody's.
server() {
  local pid port
  pid=$(cat "$root/server.pid" 2>/dev/null) && port=$(cat "$root/port" 2>/dev/null) && [ -n "$pid" ] || return
  [ "$(readlink "/proc/$pid/cwd")" = "$(realpath -- "$copy")" ] || return
  [[ $(tr '\0' ' ' < "/proc/$pid/cmdline") == *[\ :]"$port "* ]] && printf %s "$pid"
}
stop_server() {
  local pid
  if pid=$(server); then kill "$pid"; fi
  rm -f -- "$root/server.pid" "$root/port"
}
