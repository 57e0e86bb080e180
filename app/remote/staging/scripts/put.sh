# Changes the live site. It stands before the steps that do so.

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
