# Compares the copy with the live site. It stands before the steps that need to know what was changed.

# A site's settings are never brought over those of the live site. Where that has none, as in a folder with a new name, they are needed.
new_settings() {
  local name
  configs | while IFS= read -r -d '' name; do
    # One with an address of the copy was made from the live site's.
    exists "$live/$name" || grep -q velmo-staging -- "$name" || say "$name"
  done
}

# What a deploy brought that ended half-way is no change of the live site's own.
settle_unfinished() {
  local notes sum name
  local -A brought=()
  cd -- "$live" || stop 3 "$live is not on the server any more."
  for notes in "$root"/backups/*.made; do
    [ -f "$notes" ] && [ ! -f "${notes%.made}.done" ] && [ ! -f "${notes%.made}.undo" ] && [ ! -f "$notes.settled" ] || continue
    names < "$notes" | standing | sums > "$work/live" && same_text "$notes" "$work/live" > "$work/brought" || no_room
    while IFS= read -r -d '' name; do brought[$name]=1; done < "$work/brought"
    while IFS= read -r -d '' sum; do [ ! "${brought[${sum#*  }]}" ] || say "$sum"; done < "$notes" > "$work/brought"
    settle "$work/brought" && : > "$notes.settled" || no_room
  done
}

# Reads names and gives those that were last changed while none of the copy's pages ran, and so by a program or by hand. New permissions
# alone make nothing of a text that a page wrote. When something was deleted, nobody knows, unless none ever ran.
between_runs() {
  local spans=$(runs)
  if [ ! "$spans" ]; then cat; return; fi
  { xargs -0r stat --printf='%.6Y %n\0%.6Z %n\0' -- 2> /dev/null; tr '\n' '\0' <<< "$spans"; } | sort -z | sed -z -e '/^[0-9.]* +$/,/^[0-9.]* -$/d' -e 's/^[^ ]* //' | sort -z | uniq -zd
}

# Whoever wrote a file last decides. Tells what the copy's own pages changed or deleted while somebody looked at them (`written`) from what
# was `meant`, and gives those of all these changes that are none.
unmeant() {
  local name
  # A text that is the same in a file made anew, as by an archive, has whatever permissions that gave it.
  comm -z -12 <(inodes "$root/looks") <(inodes "$work/looks") | names | sort -z > "$work/in-place" &&
    same_text "$root/sums" "$work/touched" | sort -z | comm -z -12 - "$work/differing" | comm -z -23 - "$work/in-place" || no_room
  { cat "$work/differing" "$work/missing" && sort -z "$root/folders" "$work/copied" | uniq -zu | names; } | sort -z -u > "$work/written" || no_room
  begin_runs && note_server "$root/lock" && touch -- "$root/meant" || no_room
  {
    as_now < "$work/written" | sort -z | comm -z -12 - "$root/meant" | names &&
      between_runs < "$work/written" | while IFS= read -r -d '' name; do stays_own "$name" || say "$name"; done
  } | sort -z -u > "$work/meant" &&
    comm -z -23 "$work/written" "$work/meant" > "$work/tried" && mv -- "$work/tried" "$work/written" || no_room
  while IFS= read -r -d '' name; do ! stays_own "$name" || say "$name"; done < "$work/written"
}

# What was changed in the copy (`changed`), also by its pages alone (`written`), and deleted from it (`gone`).
compare() {
  [ ! -f "$root/sums" ] || settle_unfinished
  [ -f "$root/sums" ] && cd -- "$copy" 2>/dev/null || stop 6 "The staging copy is not on the server any more."
  # What can't be read would count as deleted.
  [ -z "$(find . -type d \( ! -readable -o ! -executable \) -print -quit 2>/dev/null)" ] || stop 6 "This account may not read all of the staging copy any more."
  folders > "$work/copied" && looks > "$work/looks" && { comm -z -13 "$root/looks" "$work/looks" | names && new_settings; } > "$work/candidates" &&
    sums < "$work/candidates" | sort -z > "$work/touched" || no_room
  # Whatever vanished while it was looked at is no matter.
  if [ "$(count "$work/candidates")" != "$(count "$work/touched")" ]; then
    while IFS= read -r -d '' name; do
      ! exists "$name" || [ -L "$name" ] || [ -r "$name" ] || stop 6 "This account may not read ${name#./} in the staging copy."
    done < "$work/candidates"
  fi
  comm -z -13 "$root/sums" "$work/touched" | names | sort -z > "$work/differing" && names < "$work/looks" | sort -z > "$work/here" &&
    names < "$root/sums" | sed -z '/\/wp-config\.php$/d' | sort -z > "$work/known" && comm -z -23 "$work/known" "$work/here" > "$work/missing" &&
    unmeant | sort -z -u > "$work/unmeant" && comm -z -23 "$work/differing" "$work/unmeant" > "$work/changed" &&
    comm -z -23 "$work/missing" "$work/unmeant" > "$work/gone" || no_room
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
    comm -z -12 "$work/left" "$work/changed" | comm -z -23 - "$work/written" | comm -z -12 - "$work/there" | while IFS= read -r -d '' name; do is_data "$name" || say "$name"; done | cat - "$work/stuck" > "$work/older" || no_room
  : > "$work/emptied"
  shopt -s nullglob dotglob
  cmp -s "$root/folders" "$work/copied" || { weigh_folders; weigh_gone_folders; }
  shopt -u nullglob dotglob
  if [ -s "$work/older" ]; then cp -- "$work/ways" "$work/remove" && : > "$work/emptied"; else cp -- "$work/going" "$work/remove"; fi || no_room
}

# Adds the folders to `bring` that are new and hold nothing, or were meant to be there and hold only what pages wrote, and those whose
# permissions were changed in the copy alone.
weigh_folders() {
  local entry name mode here inside copied
  local -A known=() now=() meant=() filled=()
  copied=$(stat -c %Y -- "$root/copied" 2>/dev/null)
  comm -z -13 "$root/folders" "$work/copied" > "$work/folders" && folders > "$work/live.folders" || no_room
  [ -s "$work/folders" ] || return 0
  while IFS= read -r -d '' entry; do known[${entry#* }]=${entry%% *}; done < "$root/folders"
  while IFS= read -r -d '' entry; do now[${entry#* }]=${entry%% *}; done < "$work/live.folders"
  while IFS= read -r -d '' name; do meant[$name]=1; done < "$work/meant"
  while IFS= read -r -d '' name; do
    while name=${name%/*}; [ ! "${filled[$name/]}" ]; do filled[$name/]=1; done
  done < <(comm -z -23 "$work/changed" "$work/written")
  while IFS= read -r -d '' entry; do
    name=${entry#* } mode=${entry%% *} here=${now[${entry#* }]}
    if [ "$here" ]; then
      # One that is closed for writing there is open in the copy.
      if [ "$here" = "$mode" ] || { [ ! "${known[$name]}" ] && [ $((8#$here | 0700)) = $((8#$mode)) ]; }; then say "$entry" >> "$work/alike.folders"
      # One that was made anew in the place of an older one, as by an archive, has whatever permissions that gave it.
      elif [ "$here" = "${known[$name]}" ] && { [ -O "$name" ] || [ "$EUID" = 0 ]; } &&
        { [ "$(stat -c %W -- "$copy/$name")" -le "${copied:=$EPOCHSECONDS}" ] || [ "$(stat -c %W -- "$name")" -gt "$copied" ]; }; then
        say "$name" >> "$work/bring"
        say "$name" >> "$work/there"
      fi
      continue
    fi
    above "$name"
    inside=("$copy/$name"*)
    [ ${#way[@]} != 0 ] || exists "${name%/}" || { [ ${#inside[@]} != 0 ] && { [ "${filled[$name]}" ] || [ ! "${meant[$name]}" ]; }; } || say "$name" >> "$work/bring"
  done < "$work/folders"
  sort -z -o "$work/bring" "$work/bring" && sort -z -o "$work/there" "$work/there" || no_room
  [ ! -s "$work/alike.folders" ] || renew "$work/alike.folders" folders
}

# Folders that were deleted from the copy go as well where the live ones hold nothing else. Those that are empty already are added to
# `going`; the others are `emptied` by what is deleted in them.
weigh_gone_folders() {
  local name inner up full groups mode
  local -A goes=() access=()
  groups=" $(id -G) "
  while IFS= read -r -d '' name; do goes[$name]=1; done < "$work/going"
  comm -z -23 <(sed -z '/^0000 /d' "$root/folders" | names | sort -z) <(names < "$work/copied" | sort -z) | sort -zr > "$work/gone.folders" || no_room
  [ "$EUID" = 0 ] || xargs -0r stat --printf='%g %a %n\0' -- < "$work/gone.folders" > "$work/access" 2>/dev/null
  [ "$EUID" = 0 ] || while IFS= read -r -d '' name; do access[${name#* * }]=${name%% ./*}; done < "$work/access"
  while IFS= read -r -d '' name; do
    ! exists "$copy/${name%/}" && [ -d "$name" ] && [ -r "$name" ] || continue
    # What a link leads to is elsewhere.
    up=${name%/}
    while [ "$up" != . ]; do [ ! -L "$up" ] || continue 2; up=${up%/*}; done
    # Undo could not give it back to the group that needs it.
    mode=$((8#0${access[$name]#* }))
    [ "$EUID" = 0 ] || [[ $groups == *" ${access[$name]% *} "* ]] || [ $((mode >> 3 & ~mode & 7)) = 0 ] || continue
    full=
    for inner in "$name"*; do
      full=1
      [ -L "$inner" ] || [ ! -d "$inner" ] || inner+=/
      [ "${goes[$inner]}" ] || continue 2
    done
    goes[$name]=1
    if [ "$full" ]; then say "$name" >> "$work/emptied"; else say "$name" >> "$work/going"; fi
    say "$name" >> "$work/there"
  done < "$work/gone.folders"
  for name in going emptied there; do sort -z -u -o "$work/$name" "$work/$name" || no_room; done
}
