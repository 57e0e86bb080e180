# Changes the live site. It stands before the steps that do so.

# A folder of the live site, made like the one in $1 where it is missing.
folder() {
  [ ! -d "$live/$2" ] || return 0
  local mode here
  mode=$(stat -c %a -- "$1/$2") && folder "$1" "${2%/*}" && say "$2/" >> "$notes.folders" &&
    (umask "$(printf %o $((0777 & ~8#$mode)))" && mkdir -- "$live/$2") && here=$(stat -c %a -- "$live/$2") || return
  # Changing them could take away that it hands its group on.
  [ $((8#$here & ~02000)) = $((8#$mode & ~02000)) ] && [ $((8#$here & 02000)) -ge $((8#$mode & 02000)) ] || chmod "$mode" -- "$live/$2" || return
  { [ -O "$1/$2" ] && [ -G "$1/$2" ]; } || chown --reference="$1/$2" -- "$live/$2" 2>/dev/null || :
}

# Writes the file $1 over $2 in place. What may need room comes first, so that a full disk leaves the old file whole.
overwrite() {
  local size
  size=$(stat -c %s -- "$2") || return
  tail -c "+$((size + 1))" -- "$1" >> "$2" || { truncate -s "$size" -- "$2"; return 1; }
  dd if="$1" of="$2" bs=1M conv=notrunc status=none && truncate -s "$(stat -c %s -- "$1")" -- "$2"
}

# Gives the file $2 the permissions $3 in place of $4, and otherwise the access that the live file $1 has. Fails where that one must be
# written itself instead, or whoever read it by its group or its access list, such as the web server, could do so no more.
keep_access() {
  local old new
  read -r -a old < <(ls -ldn -- "$1")
  if [[ ${old[0]} != *+ && $2 != "$work"/* ]] && [ -O "$1" ] && [ -G "$1" ] && [ -G "$2" ]; then
    [ "$3" = "$4" ] || chmod "$3" -- "$2" || give_up 4 "could not be written."
    return 0
  fi
  [ -O "$1" ] && [ -G "$1" ] || chown --reference="$1" -- "$2" 2>/dev/null || chgrp --reference="$1" -- "$2" 2>/dev/null
  if [[ ${old[0]} == *+ ]]; then chmod u+rw -- "$2" && cp --attributes-only --preserve=mode -- "$1" "$2"; fi 2>/dev/null
  chmod "$3" -- "$2" || give_up 4 "could not be written."
  read -r -a new < <(ls -ldn -- "$2")
  [[ $2 != "$work"/* ]] || return
  [ "${old[0]:10} ${old[2]} ${old[3]}" != "${new[0]:10} ${new[2]} ${new[3]}" ] || return 0
  [ ! -w "$1" ] || return
  # Its folder lets go of it, and everybody may read it.
  [ $((8#$3 & 4)) != 0 ] || [ "${old[0]:10} ${old[3]}" = "${new[0]:10} ${new[3]}" ] ||
    give_up 4 "cannot be replaced: this account could not give it the group or the access list by which others read it."
}

# Finds the live files by their sums (`origins`), since one of the copy may have been renamed: first those that the copy has no more.
find_origins() {
  local sum name
  origins[-]=
  while IFS= read -r -d '' sum; do
    name=${sum#*  } sum=${sum%%  *}
    [ "${origins[$sum]}" ] && exists "$copy/$name" || origins[$sum]=$name
  done < <(cat -- "$root/sums"; cd -- "$live" && find . \( "${never[@]}" -o -name ".velmo-write.*" \) -prune -o -name wp-config.php -type f -print0 2>/dev/null | sums)
}
is_now() { local now; IFS= read -r -d '' now < <(cd -- "$live" && say "$1" | sums); [ "${now%%  *}" = "$2" ]; }
# Lets those read the new file $2, for the name $1, who read a live file beside it by its group or its access list alone.
share_beside() {
  local folder=$live/${1#./} other old new
  while folder=${folder%/*}; [ ! -d "$folder" ]; do :; done
  IFS= read -r -d '' other < <(find "$folder/" -maxdepth 1 -type f -perm -040 ! -perm -004 -print0 -quit 2>/dev/null) || return 0
  read -r -a old < <(ls -ldn -- "$other")
  read -r -a new < <(ls -ldn -- "$2")
  [[ ${new[0]} != *+ ]] || return 0
  if [[ ${old[0]} == *+ ]]; then cp --attributes-only --preserve=mode -- "$other" "$2" && chmod "$3" -- "$2"
  else [ "${old[3]}" = "${new[3]}" ] || { chgrp --reference="$other" -- "$2" && chmod "$3" -- "$2"; }
  fi 2>/dev/null ||
    give_up 4 "would be closed to those who read ${other##*/} beside it: this account cannot give it that group. Let everybody read it in the copy, or give the account that group."
}

# Makes the live site hold the files named in the list $2 as the folder $1 has them, and none of those in the list $3. Everything
# is ready beside the old files before the first of them goes: until then a failure (status 4) has changed nothing. What is not as
# the sums $4 have it was changed at this very moment: it stays, and is named ("left"), and so does what was to be deleted ("kept").
# What is done is noted in $5 before. Where the sums $6 are given, nothing else is brought.
finished=
put() {
  local from=$1 notes=$5 name at beside rest room new old sum mode index round files way part into bay more=0 ready=() batch=() moves=()
  local -A held=() was=() goes=() seen=() inside=() old_names=() origins=()
  give_up() { stop "$1" "${name#./} $2"; }
  mapfile -d '' -t files < <(sed -z '/\/$/d' "$2")
  copy_batch() {
    [ ${#batch[@]} = 0 ] || say "${batch[@]}" | (umask 0 && exec xargs -0 cp --preserve=timestamps -t "$bay" --) ||
      { name=$into; give_up 4 "could not be written."; }
    batch=()
  }
  for name in "${files[@]}"; do
    at=$live/${name#./} beside=$live rest=${name#./}
    while [[ $rest == */* ]] && [ -d "$beside/${rest%%/*}" ] && [ ! -L "$beside/${rest%%/*}" ]; do
      beside+=/${rest%%/*} rest=${rest#*/}
    done
    # A file that may be written in a folder that may not is written itself.
    [ -w "$beside" ] || { [ -f "$at" ] && [ -w "$at" ] && beside=$work; } || unlock "$beside" ||
      give_up 4 "cannot be written: this account may not change its folder."
    room=$beside/.velmo-write.${work##*.}
    [ -d "$room" ] || { rooms+=("$room") && mkdir -m 700 -- "$room"; } || give_up 4 "could not be written."
    # New files are copied together, folder by folder: there may be thousands.
    if [ "$6" ] && [ ! -L "$from/$name" ] && ! exists "$at"; then
      if [ "${name%/*}" != "$into" ] || [ ${#batch[@]} = 0 ]; then
        copy_batch
        into=${name%/*} bay=$room/new.${#ready[@]}
        mkdir -m 700 -- "$bay" || give_up 4 "could not be written."
      fi
      batch+=("$from/$name") ready+=("$bay/${name##*/}")
      continue
    fi
    new=$room/${#ready[@]}
    ready+=("$new")
    if [ -L "$from/$name" ]; then ln -s -- "$(target "$from/$name")" "$new"
    # What was deleted comes back as the very file that it was, since this account may be unable to give another one its group.
    elif [ ! "$6" ] && ! exists "$at" && cp -al -- "$from/$name" "$new" 2>/dev/null; then continue
    else cp --preserve=mode,timestamps -- "$from/$name" "$new"
    fi || give_up 4 "could not be written."
  done
  copy_batch
  for index in "${!files[@]}"; do
    name=${files[index]} new=${ready[index]} at=$live/${name#./}
    # It stays with whoever owned it, as far as this account may do that.
    old=$at; exists "$old" || old=$from/$name
    if [ -L "$new" ] || ! exists "$at"; then
      { [ -O "$old" ] && [ -G "$old" ]; } || chown -h --reference="$old" -- "$new" 2>/dev/null || chgrp -h --reference="$old" -- "$new" 2>/dev/null
    fi
    # Writing and a new owner take these away.
    [ -L "$new" ] || { [ ! -u "$from/$name" ] && [ ! -g "$from/$name" ]; } || chmod --reference="$from/$name" -- "$new" || give_up 4 "could not be written."
  done
  while IFS= read -r -d '' name; do
    at=$live/${name#./}
    at=${at%/}
    ! exists "$at" || [ -w "${at%/*}" ] || unlock "${at%/*}" || give_up 4 "cannot be deleted: this account may not change its folder."
    goes[$name]=1
    [[ $name = */ ]] || old_names[${name##*/}]=$name
  done < "$3"
  # What counts is what was copied, since the copy may be worked on all the time.
  while IFS= read -r -d '' sum; do held[${sum#*  }]=${sum%%  *}; done < <(say "${ready[@]}" | sums)
  [ ${#held[@]} = ${#files[@]} ] || { name="What was copied"; give_up 4 "could not be read again."; }
  if [ "$6" ]; then while IFS= read -r -d '' sum; do seen[${sum#*  }]=${sum%%  *}; done < "$6"; fi
  while IFS= read -r -d '' sum; do was[${sum#*  }]=${sum%%  *}; done < "$4"
  for index in "${!files[@]}"; do
    name=${files[index]} new=${ready[index]}
    [ ! -L "$new" ] || held[$new]=$(aim "$new" "$name" | sha256sum | head -c 64).0777
    sum=${held[$new]} old=${was[$name]}
    # A new file has only the permissions that its live folder hands on. It counts as it was listed.
    if ! exists "$live/$name" && [ "${seen[$name]%.*}" = "${sum%.*}" ] && [ $((8#${sum#*.} & ~8#${seen[$name]#*.})) = 0 ]; then
      sum=${seen[$name]} held[$new]=$sum
    fi
    if [ "${seen[$name]:-$sum}" != "$sum" ]; then
      is_data "$name" ||
        give_up 4 "was changed in the copy after the changes were listed. Look through them once more."
      say "later $name"
      unset "files[$index]"
      continue
    fi
    at=$live/${name#./} mode=${sum#*.}
    [ ! -L "$new" ] || continue
    if [ ! -f "$at" ] || [ -L "$at" ]; then
      # Where not everybody may read it, it needs the group that it had under its old name, or that files beside it have.
      [ "$6" ] && [ $((8#$mode & 4)) = 0 ] || continue
      [ ${#origins[@]} != 0 ] || find_origins
      at=${origins[$sum]:-${old_names[${name##*/}]}}
      if [ ! "$at" ] || [ ! -f "$live/$at" ] || [ -L "$live/$at" ]; then
        [ $((8#$mode & 040)) = 0 ] || share_beside "$name" "$new" "$mode"
        continue
      fi
      keep_access "$live/$at" "$new" "$mode" "$mode" || { ! exists "$copy/$at" && is_now "$at" "$sum" && ln -f -- "$live/$at" "$new" 2>/dev/null; } ||
        give_up 4 "cannot have the group or the access list that it had as ${at#./}, by which others read it."
      continue
    fi
    # A new text has whatever permissions the program gave it that wrote it. The old ones stay, but it may have become a program.
    if [ "$6" ] && [ "$old" ] && [ "${old%.*}" != "${sum%.*}" ] && [ "${old#*.}" != "$mode" ]; then
      mode=$((8#${old#*.}))
      [ $((8#${sum#*.} & 0100)) = 0 ] || mode=$((mode | mode >> 2 & 0111))
      mode=$(printf %04o "$mode")
    fi
    keep_access "$at" "$new" "$mode" "${sum#*.}" || {
      inside[$index]=$mode
      # What grows needs room while it is written.
      more=$((more + $(stat -c %s -- "$new") - $(stat -c %s -- "$at")))
      [ "$((more / 1024))" -lt "$(df -Pk -- "$at" | awk 'NR == 2 { print $4 }')" ] || give_up 4 "could not be written: the disk is full."
    }
    # Programs that write a file anew often close it to others, and a site may need it open. So that waits to be looked at by itself.
    [ $((8#$mode & ~8#${sum#*.})) = 0 ] || held[$new]=${sum%.*}.$mode
  done

  same() {
    local now=
    if [ -L "$1" ]; then now=$(aim "$1" "$1" | sha256sum); elif [ -f "$1" ]; then now=$(sha256sum < "$1"); fi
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
  move_batch() {
    [ ${#moves[@]} = 0 ] || say "${moves[@]}" | xargs -0 mv -f -t "$into" -- || give_up 5 "could not be replaced."
    moves=()
  }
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
        ! exists "$name" || is_data "$name" || older=1
        rm -f -- "$new"
        continue
      fi
      note "${held[$new]}" "$name"
      folder "$from" "${name%/*}" || give_up 5 "has no folder there, and none could be made."
      mode=${inside[$index]}
      if [[ $round = new && ${new#"${new%/*/*}"} = /new.*/* ]]; then
        [ "${name%/*}" = "$into" ] || { move_batch && into=${name%/*}; }
        moves+=("$new")
        continue
      fi
      if [ "$mode" ]; then overwrite "$new" "$name" && { [ ! -O "$name" ] || chmod "$mode" -- "$name"; } && rm -f -- "$new"
      else mv -fT -- "$new" "$name"
      fi || give_up 5 "could not be replaced."
    done
    move_batch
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
      [[ $name != */ ]] || continue
      if ! exists "$name" || [ "${held[$name]%.*}" = "${was[$name]%.*}" ]; then files+=("$name"); else say "left $name"; fi
    done
    delete "${files[@]}"
  done < "$3"
  # Of the folders, the inner ones go first, and none that holds something.
  [ "$older" ] || while IFS= read -r -d '' name; do
    note "$GONE" "$name"
    rmdir -- "$name" 2>/dev/null
  done < <(sed -z -n '/\/$/p' "$3" | sort -zr)
  settle "$notes"
  finished=1
}
