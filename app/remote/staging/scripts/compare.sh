# Functions that compare the copy with the live site. Prepended to the scripts that need the changes.

# Settings (wp-config.php) never replace those of the live site. They are deployed only if the live site has none, as in a renamed folder.
new_settings() {
  local name
  configs | while IFS= read -r -d '' name; do
    # Skip files with the marker velmo-staging: they were generated from the live settings.
    exists "$live/$name" || grep -q velmo-staging -- "$name" || say "$name"
  done
}

# Files from an interrupted deploy do not count as changes of the live site.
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

# Filters file names: prints those that were last changed while no page of the copy ran, and so by a program or person. Both the
# modification and the change time must be outside of page runs, since a mere chmod does not change who wrote the content. Deletions have no
# time, so they count only if no page ever ran.
between_runs() {
  local spans=$(runs)
  if [ ! "$spans" ]; then cat; return; fi
  { xargs -0r stat --printf='%.6Y %n\0%.6Z %n\0' -- 2> /dev/null; tr '\n' '\0' <<< "$spans"; } | sort -z | sed -z -e '/^[0-9.]* +$/,/^[0-9.]* -$/d' -e 's/^[^ ]* //' | sort -z | uniq -zd
}

# The last writer of a file decides. Separates changes made by pages of the copy (`written`) from intended ones (`meant`), and prints those
# that are not deployed.
unmeant() {
  local name
  # A recreated file with the same content, such as from an archive, may have other permissions by accident. Ignore them.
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

# Lists what was changed in the copy (`changed`, including changes only by its pages, `written`) and deleted (`gone`).
compare() {
  [ ! -f "$root/sums" ] || settle_unfinished
  [ -f "$root/sums" ] && cd -- "$copy" 2>/dev/null || stop 6 "The staging copy is not on the server any more."
  # Unreadable files would count as deleted.
  [ -z "$(find . -type d \( ! -readable -o ! -executable \) -print -quit 2>/dev/null)" ] || stop 6 "This account may not read all of the staging copy any more."
  folders > "$work/copied" && looks > "$work/looks" && { comm -z -13 "$root/looks" "$work/looks" | names && new_settings; } > "$work/candidates" &&
    sums < "$work/candidates" | sort -z > "$work/touched" || no_room
  # Files that disappeared during the scan are ignored.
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

# Separates changes that can be deployed (`bring`, `remove`) from conflicts with changes on the live site (`left`). If a file replaces a
# folder, or a folder a file (`swaps`), the old one is deleted with it, or both stay.
weigh() {
  local name other way swaps=() ways=() stuck=()
  local -A goes=()
  cd -- "$live" || stop 3 "$live is not on the server any more."
  cat "$work/changed" "$work/gone" | standing | sort -z > "$work/there" && sums < "$work/there" | sort -z > "$work/live" &&
    # The change is the same on both sides, so there is nothing to deploy.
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
    # A skipped live file may need files that were deleted in the copy.
    comm -z -12 "$work/left" "$work/changed" | comm -z -23 - "$work/written" | comm -z -12 - "$work/there" | while IFS= read -r -d '' name; do is_data "$name" || say "$name"; done | cat - "$work/stuck" > "$work/older" || no_room
  : > "$work/emptied"
  shopt -s nullglob dotglob
  cmp -s "$root/folders" "$work/copied" || { weigh_folders; weigh_gone_folders; }
  shopt -u nullglob dotglob
  if [ -s "$work/older" ]; then cp -- "$work/ways" "$work/remove" && : > "$work/emptied"; else cp -- "$work/going" "$work/remove"; fi || no_room
}

# Adds folders to `bring`: new empty ones, intended ones that contain only files written by pages, and those whose permissions were changed
# only in the copy.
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
      # Folders in the copy are always writable for this account, so ignore that difference.
      if [ "$here" = "$mode" ] || { [ ! "${known[$name]}" ] && [ $((8#$here | 0700)) = $((8#$mode)) ]; }; then say "$entry" >> "$work/alike.folders"
      # Ignore permissions of recreated folders, such as from an archive: they are accidental.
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

# Folders that were deleted in the copy are deleted on the live site if they contain nothing else. Empty ones are added to `going`, those
# that become empty to `emptied`.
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
    # Skip folders below a symbolic link: they are outside of the site.
    up=${name%/}
    while [ "$up" != . ]; do [ ! -L "$up" ] || continue 2; up=${up%/*}; done
    # Skip folders whose group an undo could not restore.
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
