# Changes the live site. It stands before the steps that do so.

# Finds out who may do what with the files and folders $@ (`access`): permissions, with a "+" for an access list, which only this tells,
# owner and group.
look_who() {
  local all index names=("$@")
  mapfile -t all < <(say "$@" | xargs -0r ls -ldnUb -- 2>/dev/null | awk '{ print $1, $3, $4 }')
  [ ${#all[@]} != $# ] || for index in "${!names[@]}"; do access[${names[index]}]=${all[index]}; done
}
has_list() { [[ ${access[$1]} == *+\ * ]]; }

# Gives what is listed in files named "owner.33:33" and "mode.0644" those owners and permissions.
set_access() {
  local list to
  for list in "$work"/owner.* "$work"/mode.*; do
    [ -f "$list" ] || continue
    to=${list##*/}
    if [[ $to == owner.* ]]; then xargs -0 chown "${to#*.}" -- < "$list"; else xargs -0 chmod "${to#*.}" -- < "$list"; fi && rm -- "$list" || return
  done
}

# Makes the folders $@ of the live site, the outer ones first, with the access that `modes`, `whose` and `lists` say.
make_folders() {
  local name mode mask= next now who index made part=() names=("$@")
  [ $# != 0 ] || return 0
  say "${names[@]/%//}" >> "$notes.folders" || return
  for name in "${names[@]}" ""; do
    printf -v next %o $((077 & ~8#${modes[${name:--}]:-0755}))
    if [ ${#part[@]} != 0 ] && { [ ! "$name" ] || [ "$next" != "$mask" ]; }; then
      (umask "$mask" && say "${part[@]}" | xargs -0 mkdir --) || return
      part=()
    fi
    mask=$next part+=("$name")
    [ ! -d "${name%/*}" ] || [ -w "${name%/*}" ] || unlock "$live/${name%/*}" || return
  done
  look_who "${names[@]}"
  mapfile -d '' -t made < <(say "${names[@]}" | xargs -0 stat --printf='%u:%g %04a\0' --)
  for index in "${!names[@]}"; do
    name=${names[index]} now=${made[index]#* } who=${made[index]% *}
    mode=${modes[$name]:-$now} next=${whose[$name]:-$who}
    # Five digits are exactly what it is to have. Otherwise it keeps what the folder around it has handed on.
    [ ${#mode} = 5 ] || printf -v mode %04o $((8#$mode | 8#$now & 02000))
    [ "$EUID" = 0 ] || next=:${next#*:} who=:${who#*:}
    if [ "$EUID" != 0 ] && [ "$next" != "$who" ] && [[ $groups != *" ${next#:} "* ]]; then has_list "$name" || share "$name" "${next#:}" "$mode"
    else
      [ "$next" = "$who" ] || say "$name" >> "$work/owner.$next"
      [ ! "${lists[$name]}" ] || { [ ${#mode} != 5 ] && has_list "$name"; } ||
        { (cd -- "${lists[$name]}" && tar --acls --numeric-owner --no-recursion -cf - .) | (cd -- "$name" && tar --acls --numeric-owner -xpf -) && now=0; } 2>/dev/null
    fi
    # Changing them could take away that it hands its group on.
    [ $((8#$now)) = $((8#$mode)) ] || say "$name" >> "$work/mode.$mode"
  done
  set_access && for name in "${names[@]}"; do [ -w "$name" ] || unlock "$live/$name" || return; done
}

# Decides who will have access to the new folders of a deploy (`fresh`). The web server may enter them, or write there, by their group or
# their access list alone: a renamed one keeps what it had, going by the files in it, and any other has that of the folder around it.
new_folders() {
  local name new old at mode entry group count up who own
  local -A stays=() votes=() most=() was_called=() like=() about=()
  own=$EUID:$(id -g)
  # What still holds a file as it was is no folder that was renamed.
  (cd -- "$copy" && list -print0) | sort -z | comm -z -12 - <(names < "$root/sums" | sort -z) > "$work/stays" || no_room
  while IFS= read -r -d '' name; do
    [ "${seen[$name]}" ] || while name=${name%/*}; [ ! "${stays[$name]}" ]; do stays[$name]=1; done
  done < "$work/stays"
  for name in "${files[@]}"; do
    new=${name%/*}
    [ "${fresh[$new]}" ] || continue
    [ ${#origins[@]} != 0 ] || find_origins
    at=${origins[${seen[$name]:--}]:-${old_names[${name##*/}]}}
    old=${at%/*}
    while [ "$at" ] && [ "${fresh[$new]}" ] && [ "$old" != . ] && [ -d "$old" ] && [ ! "${stays[$old]}" ]; do
      entry=$new//$old
      # What many files hold, such as an empty page, says little.
      count=$((${votes[$entry]:-0} + ${twins[${seen[$name]:--}]:-100}))
      votes[$entry]=$count
      [ "$count" -le "${most[$new]:-0}" ] || { most[$new]=$count was_called[$new]=$old; }
      [ "${new##*/}" = "${old##*/}" ] || break
      new=${new%/*} old=${old%/*}
    done
  done
  (cd -- "$from" && xargs -0 stat --printf='%u:%g %04a %n\0' --) < "$work/fresh" > "$work/modes" || give_up 4 "could not be read."
  while IFS= read -r -d '' entry; do
    new=${entry#* * } up=${new%/*} who=${entry%% *} entry=${entry#* }
    [ "$who" = "$own" ] || whose[$new]=$who
    modes[$new]=${entry%% *} like[$new]=${was_called[$new]:-${like[$up]:-$up}}
  done < "$work/modes"
  say "${like[@]}" | xargs -0 stat --printf='%u:%g %04a %n\0' -- > "$work/about" || give_up 4 "could not be read."
  while IFS= read -r -d '' entry; do old=${entry#* * } about[$old]=${entry%" $old"}; done < "$work/about"
  # Those that were opened to delete in them are to be closed again.
  for entry in "${shut[@]}"; do
    old=.${entry#* "$live"}
    about[$old]="${about[$old]% *} 0${entry%% *}"
  done
  look_who "${like[@]}"
  while IFS= read -r -d '' new; do
    old=${like[$new]} entry=${about[${like[$new]}]}
    group=${entry% *} group=${group#*:} at=$((8#${modes[$new]}))
    if [ "${was_called[$new]}" ]; then
      # The copy has its folders open for this account.
      [ $((8#${entry#* } | 0700)) != "$at" ] || at=$((8#${entry#* }))
      printf -v mode %05o "$at"
      modes[$new]=$mode
    else
      # Whoever may write around it and read it writes there, too. Nobody else gets to.
      printf -v mode %04o $((at | at >> 1 & 8#${entry#* } & 022))
      modes[$new]=$mode
      [ "$EUID" != 0 ] && { [ $((at & 5)) != 5 ] || [ $((at & ~8#${entry#* } & 020)) = 0 ]; } || continue
    fi
    whose[$new]=${entry% *}
    ! has_list "$old" || lists[$new]=$old
    [ "$EUID" != 0 ] && [[ $groups != *" $group "* ]] && [ $((at >> 3 & ~at & 5)) != 0 ] || continue
    up=$new
    while [ ! -d "$up" ]; do up=${up%/*}; done
    name=$new
    can_share "$live/$up" "$group" ||
      give_up 4 "would be closed to those who read ${old##*/}: this account cannot give it that group. Let everybody read it in the copy, or give the account that group."
  done < "$work/fresh"
}

# Writes the file $1 over $2 in place. What may need room comes first, so that a full disk leaves the old file whole.
overwrite() {
  local size
  size=$(stat -c %s -- "$2") || return
  tail -c "+$((size + 1))" -- "$1" >> "$2" || { truncate -s "$size" -- "$2"; return 1; }
  dd if="$1" of="$2" bs=1M conv=notrunc status=none && truncate -s "$(stat -c %s -- "$1")" -- "$2"
}

# Gives the file $2 the permissions $3, and otherwise the access that the live file $1 has. Fails where that one must be written itself
# instead, or whoever read it by its group or its access list, such as the web server, could do so no more.
keep_access() {
  local old new
  read -r -a old < <(ls -ldn -- "$1")
  [ -O "$1" ] && [ -G "$1" ] || chown --reference="$1" -- "$2" 2>/dev/null || chgrp --reference="$1" -- "$2" 2>/dev/null
  if [[ ${old[0]} == *+ ]]; then chmod u+rw -- "$2" && cp --attributes-only --preserve=mode -- "$1" "$2"; fi 2>/dev/null
  chmod "$3" -- "$2" || give_up 4 "could not be written."
  read -r -a new < <(ls -ldn -- "$2")
  [[ $2 != "$work"/* ]] || return
  [ "${old[0]:10} ${old[2]} ${old[3]}" != "${new[0]:10} ${new[2]} ${new[3]}" ] || return 0
  [ ! -w "$1" ] || return
  # Its folder lets go of it, and everybody may read it.
  [ $((8#$3 & 4)) != 0 ] || [ "${old[0]:10} ${old[3]}" = "${new[0]:10} ${new[3]}" ] || { [[ ${old[0]} != *+ ]] && share "$2" "${old[3]}" "$3"; } ||
    give_up 4 "cannot be replaced: this account could not give it the group or the access list by which others read it."
}

# Finds the live files by their sums (`origins`), since one of the copy may have been renamed: first those that the copy has no more. Where
# several hold the same, `twins` says so.
find_origins() {
  local sum name
  origins[-]=
  { cat -- "$root/sums"; cd -- "$live" && configs | sums; } > "$work/origins"
  while IFS= read -r -d '' sum; do
    name=${sum#*  } sum=${sum%%  *}
    [ ! "${origins[$sum]}" ] || twins[$sum]=1
    [ "${origins[$sum]}" ] && exists "$copy/$name" || origins[$sum]=$name
  done < "$work/origins"
}
is_now() { local now; IFS= read -r -d '' now < <(cd -- "$live" && say "$1" | sums); [ "${now%%  *}" = "$2" ]; }
# Lets those read the new file $2, for the name $1, who read the live files around it by their group or their access list alone, or else
# those that are to be deleted.
share_around() {
  local other old new
  around "$1" "-perm -040 ! -perm -004" ||
    IFS= read -r -d '' neighbour < <(say "${!goes[@]}" | xargs -0r sh -c 'exec find "$@" -maxdepth 0 -type f -perm -040 ! -perm -004 -print0 -quit' sh 2>/dev/null) || return 0
  other=$neighbour
  read -r -a old < <(ls -ldn -- "$other")
  read -r -a new < <(ls -ldn -- "$2")
  [[ ${new[0]} != *+ ]] || return 0
  if [[ ${old[0]} == *+ ]]; then cp --attributes-only --preserve=mode -- "$other" "$2" && chmod "$3" -- "$2"
  else [ "${old[3]}" = "${new[3]}" ] || { chgrp --reference="$other" -- "$2" && chmod "$3" -- "$2"; } || share "$2" "${old[3]}" "$3"
  fi 2>/dev/null ||
    give_up 4 "would be closed to those who read ${other##*/}: this account cannot give it that group. Let everybody read it in the copy, or give the account that group."
}

# Lets those write the new file $2, for the name $1 with the permissions $3, who may write in its folder, such as the web server in what a
# page keeps.
write_around() {
  local up=${1%/*} group mode
  [ "${modes[$up]}" ] || { read -r mode group && modes[$up]=$mode whose[$up]=$group; } < <(stat -c '%04a %u:%g' -- "$live/$up")
  group=${whose[$up]#*:}
  printf -v mode %04o $((8#$3 | 8#$3 >> 1 & 8#${modes[$up]:-0} & 022))
  [ "$mode" != "$3" ] || return 0
  say "$2" >> "$work/mode.$mode"
  if [ "$EUID" = 0 ] || [[ $groups == *" $group "* ]]; then say "$2" >> "$work/owner.:$group"
  elif [ "$group" ] && [ "$(stat -c %g -- "$2")" != "$group" ]; then share "$2" "$group" "$mode"
  fi
}

# Makes the live site hold the files named in the list $2 as the folder $1 has them, and none of those in the list $3. Everything
# is ready beside the old files before the first of them goes: until then a failure (status 4) has changed nothing. What is not as
# the sums $4 have it was changed at this very moment: it stays, and is named ("left"), and so does what was to be deleted ("kept").
# What is done is noted in $5 before. Where the sums $6 are given, nothing else is brought; otherwise $7 is the stem of the deploy that is
# undone: it has the access that files and folders had before.
#
# There may be thousands of files: what needs a program of its own is done for many of them at once.
finished=
put() {
  local from=$1 notes=$5 owner name at beside rest room new old sum mode index round way part into bay kind list entry more=0
  local all files=() folders=() ready=() there=() moves=() who groups
  local -A held=() was=() goes=() seen=() inside=() old_names=() origins=() twins=() bays=() access=() now=() known=() whose=() modes=() lists=() fresh=()
  give_up() { stop "$1" "${name#./} $2"; }
  groups=" $(id -G) "
  mapfile -d '' -t all < "$2"
  for name in "${all[@]}"; do if [[ $name == */ ]]; then folders+=("$name"); else files+=("$name"); fi; done
  cd -- "$live" || { name="The live site"; give_up 4 "cannot be entered."; }
  for name in "${files[@]}"; do
    at=$live/${name#./} beside=$live rest=${name#./}
    while [[ $rest == */* ]] && [ -d "$beside/${rest%%/*}" ] && [ ! -L "$beside/${rest%%/*}" ]; do
      beside+=/${rest%%/*} rest=${rest#*/}
    done
    # A file that may be written in a folder that may not is written itself, which no link can be.
    [ -w "$beside" ] || { [ -f "$at" ] && [ -w "$at" ] && [ ! -L "$at" ] && [ ! -L "$from/$name" ] && beside=$work; } || unlock "$beside" ||
      give_up 4 "cannot be written: this account may not change its folder."
    if [ -L "$from/$name" ]; then kind=link
    elif [ ! "$6" ] && { [ ! -f "$at" ] || [ -L "$at" ]; }; then kind=back
    elif exists "$at"; then kind=changed
    else kind=new
    fi
    bay=${bays["$kind $beside ${name%/*}"]}
    if [ ! "$bay" ]; then
      room=$beside/.velmo-write.${work##*.} bay=$beside/.velmo-write.${work##*.}/${#bays[@]}.$kind
      [ "${rooms[*]: -1}" = "$room" ] || rooms+=("$room")
      bays["$kind $beside ${name%/*}"]=$bay
    fi
    ready+=("$bay/${name##*/}")
    [ $kind = link ] || say "$from/$name" >> "$work/bay.${bay##*/}"
  done
  say "${rooms[@]}" "${bays[@]}" | xargs -0r mkdir -m 700 -p -- || { name=${files[0]}; give_up 4 "could not be written."; }
  for index in "${!files[@]}"; do
    name=${files[index]}
    [ ! -L "$from/$name" ] || ln -s -- "$(target "$from/$name")" "${ready[index]}" || give_up 4 "could not be written."
  done
  for bay in "${bays[@]}"; do
    kind=${bay##*.} list=$work/bay.${bay##*/}
    [ $kind != link ] || continue
    # What was deleted comes back as the very file that it was, since this account may be unable to give another one its group.
    [ $kind != back ] || ! xargs -0 cp -al -t "$bay" -- < "$list" 2>/dev/null || continue
    # New ones take what their folder hands on.
    [ $kind = new ] && sum=timestamps || sum=mode,timestamps
    (umask 0 && exec xargs -0 cp --remove-destination --preserve="$sum" -t "$bay" --) < "$list" || { IFS= read -r -d '' name < "$list"; name=${name#"$from/"}; give_up 4 "could not be written."; }
  done
  for index in "${!files[@]}"; do
    name=${files[index]} new=${ready[index]} at=$live/${name#./}
    # It stays with whoever owned it, as far as this account may do that.
    old=$at; exists "$old" || old=$from/$name
    if [ -L "$new" ] || ! exists "$at"; then
      { [ -O "$old" ] && [ -G "$old" ]; } || chown -h --reference="$old" -- "$new" 2>/dev/null || chgrp -h --reference="$old" -- "$new" 2>/dev/null
    fi
    # Writing and a new owner take these away.
    [ -L "$new" ] || { [ ! -u "$from/$name" ] && [ ! -g "$from/$name" ]; } || chmod --reference="$from/$name" -- "$new" || give_up 4 "could not be written."
    [ -L "$new" ] || [ -L "$at" ] || [ ! -f "$at" ] || there+=("$name")
  done
  look_who "${there[@]}"
  there=()
  while IFS= read -r -d '' name; do
    at=$live/${name#./}
    at=${at%/}
    ! exists "$at" || [ -w "${at%/*}" ] || unlock "${at%/*}" || give_up 4 "cannot be deleted: this account may not change its folder."
    goes[$name]=1
    [[ $name = */ ]] || { there+=("$name"); old_names[${name##*/}]=$name; }
  done < "$3"
  # What counts is what was copied, since the copy may be worked on all the time.
  say "${ready[@]}" | sums > "$work/held"
  while IFS= read -r -d '' sum; do held[${sum#*  }]=${sum%%  *}; done < "$work/held"
  [ ${#held[@]} = ${#files[@]} ] || { name="What was copied"; give_up 4 "could not be read again."; }
  if [ "$6" ]; then while IFS= read -r -d '' sum; do seen[${sum#*  }]=${sum%%  *}; done < "$6"; fi
  # Nothing that comes back would bring those that were empty.
  [ ! -f "$7.made.cleared" ] || while IFS= read -r -d '' name; do folders+=("$name/"); done < "$7.made.cleared"
  for name in "${files[@]}" "${folders[@]}"; do
    while name=${name%/*}; [ ! "${fresh[$name]}" ] && { [ ! -d "$name" ] || [ -L "$name" ]; }; do fresh[$name]=1; done
  done
  say "${!fresh[@]}" | sort -z > "$work/fresh"
  if [ ! "$6" ]; then
    while IFS= read -r -d '' entry; do
      name=${entry#* * } entry=${entry%% ./*} name=${name%/}
      whose[$name]=${entry% *} modes[$name]=0${entry#* }
    done < "$7.access"
    part=()
    for name in "${!fresh[@]}"; do [ ! -d "$from/$name" ] || part+=("$from/$name"); done
    look_who "${part[@]}"
    for name in "${!fresh[@]}"; do ! has_list "$from/$name" || lists[$name]=$from/$name; done
  else
    (cd -- "$from" && say "${folders[@]}" | xargs -0r stat --printf='%04a %n\0' --) > "$work/modes" || { name="What was copied"; give_up 4 "could not be read again."; }
    while IFS= read -r -d '' entry; do name=${entry#* } modes[${name%/}]=${entry%% *}; done < "$work/modes"
    [ ${#fresh[@]} = 0 ] || new_folders
  fi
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
      # Where not everybody may read it, it needs the group that it had, under this name or an older one, or that files around it have.
      if [ $((8#$mode & 4)) != 0 ]; then
        [ ! "$6" ] || write_around "$name" "$new" "$mode"
        continue
      fi
      if [ ! "$6" ]; then
        entry=${whose[$name]#*:}
        [ ! "$entry" ] || [ $((8#$mode & 040)) = 0 ] || [ "$(stat -c %g -- "$new")" = "$entry" ] ||
            { chgrp "$entry" -- "$new" 2>/dev/null && chmod "$mode" -- "$new"; } || share "$new" "$entry" "$mode"
        continue
      fi
      if [ $((8#$mode & 077)) = 0 ] && is_shown "$name" && around "$name" "-perm -004"; then say "$new" >> "$work/mode.0644"; continue; fi
      [ ${#origins[@]} != 0 ] || find_origins
      at=${origins[$sum]:-${old_names[${name##*/}]}}
      if [ ! "$at" ] || [ ! -f "$live/$at" ] || [ -L "$live/$at" ]; then
        [ $((8#$mode & 040)) = 0 ] || share_around "$name" "$new" "$mode"
        continue
      fi
      keep_access "$live/$at" "$new" "$mode" || { ! exists "$copy/$at" && is_now "$at" "$sum" && ln -f -- "$live/$at" "$new" 2>/dev/null; } ||
        { read -r -a who < <(ls -ldn -- "$live/$at"); [[ $who != *+ ]] && share "$new" "${who[3]}" "$mode"; } ||
        give_up 4 "cannot have the group or the access list that it had as ${at#./}, by which others read it."
      continue
    fi
    # A new text has whatever permissions the program gave it that wrote it. The old ones stay, but it may have become a program.
    if [ "$6" ] && [ "$old" ] && [ "${old%.*}" != "${sum%.*}" ] && [ "${old#*.}" != "$mode" ]; then
      mode=$((8#${old#*.}))
      [ $((8#${sum#*.} & 0100)) = 0 ] || mode=$((mode | mode >> 2 & 0111))
      printf -v mode %04o "$mode"
    fi
    who=(${access[$name]})
    # Whoever owned it, such as the web server, and could write it does so by their group from now on.
    owner=${who[1]}
    [ "$6" ] || owner=${whose[$name]%%:*}
    if [ "$EUID" != 0 ] && [ "${owner:-$EUID}" != "$EUID" ] && [ $((8#$mode & 0220)) = $((0200)) ] && [[ $groups == *" ${who[2]} "* ]] &&
      [ "$(id -g "$owner" 2> /dev/null)" = "${who[2]}" ]; then
      printf -v mode %04o $((8#$mode | 020))
      [ ! "$6" ] || chmod g+w -- "$from/$name"
    fi
    if [[ $new != "$work"/* && $who && $who != *+ ]] && { [ "$EUID" = 0 ] || { [ -O "$at" ] && [[ $groups == *" ${who[2]} "* ]]; }; }; then
      if [ -O "$at" ] && [ -G "$at" ] && [ -G "$new" ]; then [ "$mode" = "${sum#*.}" ] || say "$new" >> "$work/mode.$mode"
      else say "$new" | tee -a "$work/owner.${who[1]}:${who[2]}" >> "$work/mode.$mode"
      fi
    else keep_access "$at" "$new" "$mode" || {
      inside[$index]=$mode
      # What grows needs room while it is written.
      more=$((more + $(stat -c %s -- "$new") - $(stat -c %s -- "$at")))
      [ "$((more / 1024))" -lt "$(df -Pk -- "$at" | awk 'NR == 2 { print $4 }')" ] || give_up 4 "could not be written: the disk is full."
    }
    fi
    # Programs that write a file anew often close it to others, and a site may need it open. So that waits to be looked at by itself.
    [ $((8#$mode & ~8#${sum#*.})) = 0 ] || held[$new]=${sum%.*}.$mode
  done
  set_access || { name="What is replaced"; give_up 4 "could not be given its permissions."; }

  # A live file that looks as it did when it was last read holds the same.
  for name in "${files[@]}"; do [ ! -e "$name" ] || [ -d "$name" ] || there+=("$name"); done
  look_again() {
    now=()
    say "$@" | xargs -0r stat --printf='%i:%s:%.9Y:%.9Z %n\0' -- > "$work/look" 2>/dev/null
    while IFS= read -r -d '' entry; do now[${entry#* }]=${entry%% *}; done < "$work/look"
  }
  look_again "${there[@]}"
  say "${there[@]}" | sums > "$work/known"
  while IFS= read -r -d '' sum; do
    name=${sum#*  } sum=${sum%%  *}
    [ "${sum%.*}" != "${was[$name]%.*}" ] || known[$name]=${now[$name]}
  done < "$work/known"
  same() {
    local now=
    if [ -L "$1" ]; then now=$(aim "$1" "$1" | sha256sum); elif [ -f "$1" ]; then now=$(sha256sum < "$1"); fi
    [ "${now%% *}" = "${was[$1]%.*}" ]
  }
  # After another look at it.
  is_same() { { [ "${now[$1]}" ] && [ "${now[$1]}" = "${known[$1]}" ]; } || same "$1"; }
  note() { printf '%s  %s\0' "$1" "$2" >> "$notes" || give_up 5 "could not be noted."; }
  delete() { say "$@" | gone >> "$notes" && say "$@" | xargs -0r rm -f -- || give_up 5 "could not be done, since something could not be deleted."; }
  clear_way() {
    local other
    for other in "${way[@]}"; do [ "${goes[$other]}" ] && same "$other" || return; done
    for other in "${way[@]}"; do goes[$other]=; done
    [ ${#way[@]} = 0 ] || delete "${way[@]}"
    # Where a folder stood whose files have all gone, a file may come.
    [ -L "$name" ] || [ ! -d "$name" ] || find "$name" -depth -type d -empty -print0 -delete >> "$notes.cleared"
  }
  leave_as_is() {
    say "left $1"
    ! exists "$1" || is_data "$1" || older=1
  }
  # Moves up to a hundred files of one folder to their places.
  move_batch() {
    local index name new going=() names=()
    [ ${#moves[@]} != 0 ] || return 0
    for index in "${moves[@]}"; do names+=("${files[index]}"); done
    # Of a new one there is nothing to look at.
    if [ $round = new ]; then now=(); else look_again "${names[@]}"; fi
    for index in "${moves[@]}"; do
      name=${files[index]} new=${ready[index]}
      unset "files[$index]"
      if { ! exists "$name" && [ ! "${was[$name]}" ]; } || is_same "$name"; then
        note "${held[$new]}" "$name"
        going+=("$new")
      else leave_as_is "$name"
      fi
    done
    moves=()
    [ ${#going[@]} != 0 ] || return 0
    make_room "$into"
    # Whatever the site has made of the old ones, such as pages of its templates, it makes anew from those that are newer than that.
    touch -hc -- "${going[@]}" 2> /dev/null
    mv -f -t "$into" -- "${going[@]}" || give_up 5 "could not be replaced."
  }
  trap '' HUP INT TERM
  : >> "$notes" || { name="What is done"; give_up 4 "could not be noted."; }
  older=
  make_room() {
    local up=$1 missing=()
    while [ ! -d "$up" ]; do missing=("$up" "${missing[@]}") up=${up%/*}; done
    make_folders "${missing[@]}" || give_up 5 "has no folder there, and none could be made."
  }
  # All at once those that nothing stands in the way of.
  part=()
  while IFS= read -r -d '' name; do
    above "$name/"
    [ ${#way[@]} != 0 ] || part+=("$name")
  done < "$work/fresh"
  make_folders "${part[@]}" || give_up 5 "and the other new folders could not be made."
  # What a changed file may need is there before it.
  for round in new changed swaps; do
    for index in "${!files[@]}"; do
      name=${files[index]} new=${ready[index]}
      in_way "$name"
      [ ${#way[@]} = 0 ] || [ $round = swaps ] || continue
      [ $round != new ] || ! exists "$name" || continue
      if [ ${#way[@]} = 0 ] && [ ! "${inside[$index]}" ] && { [ -L "$name" ] || [ ! -d "$name" ]; }; then
        [ "${name%/*}" = "$into" ] && [ ${#moves[@]} -lt 100 ] || move_batch
        into=${name%/*}
        moves+=("$index")
        continue
      fi
      unset "files[$index]"
      if ! clear_way || ! same "$name"; then leave_as_is "$name"; continue; fi
      note "${held[$new]}" "$name"
      make_room "${name%/*}"
      mode=${inside[$index]}
      if [ "$mode" ]; then overwrite "$new" "$name" && { [ ! -O "$name" ] || chmod "$mode" -- "$name"; }
      else mv -fT -- "$new" "$name"
      fi || give_up 5 "could not be replaced."
    done
    move_batch
  done
  for name in "${folders[@]}"; do
    above "$name"
    if [ ${#way[@]} != 0 ] && ! clear_way; then leave_as_is "$name"; continue; fi
    note "$GONE" "$name"
    if [ -d "$name" ]; then say "$name" >> "$work/mode.${modes[${name%/}]}"; else make_room "${name%/}"; fi
  done
  set_access || give_up 5 "could not be given its permissions."
  # A file that stays as it is may need what would go.
  [ ! "$older" ] || sed -z 's/^/kept /' "$3"
  while [ ! "$older" ] && mapfile -d '' -t -n 100 part && [ ${#part[@]} != 0 ]; do
    files=()
    look_again "${part[@]}"
    for name in "${part[@]}"; do
      [ "${goes[$name]}" ] && [[ $name != */ ]] || continue
      if ! exists "$name" || is_same "$name"; then files+=("$name"); else say "left $name"; fi
    done
    delete "${files[@]}"
  done < "$3"
  # Of the folders, the inner ones go first, and none that holds something.
  if [ ! "$older" ]; then
    sed -z -n '/\/$/p' "$3" | sort -zr > "$work/empty" && gone < "$work/empty" >> "$notes" || { name="What is done"; give_up 5 "could not be noted."; }
    xargs -0r rmdir -- < "$work/empty" 2>/dev/null
  fi
  settle "$notes"
  finished=1
}
