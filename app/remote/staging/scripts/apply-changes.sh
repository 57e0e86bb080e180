# Functions that change the live site. Prepended to deploy.sh and undo.sh.

# Reads the access of the files and folders $@ into `access`: permissions, owner and group. A "+" after the permissions means an access
# control list (ACL), which only `ls` reports.
look_who() {
  local all index names=("$@")
  mapfile -t all < <(say "$@" | xargs -0r ls -ldnUb -- 2>/dev/null | awk '{ print $1, $3, $4 }')
  [ ${#all[@]} != $# ] || for index in "${!names[@]}"; do access[${names[index]}]=${all[index]}; done
}
has_list() { [[ ${access[$1]} == *+\ * ]]; }

# Applies the owners and permissions in the list files "owner.33:33" and "mode.0644".
set_access() {
  local list to
  for list in "$work"/owner.* "$work"/mode.*; do
    [ -f "$list" ] || continue
    to=${list##*/}
    if [[ $to == owner.* ]]; then xargs -0 chown "${to#*.}" -- < "$list"; else xargs -0 chmod "${to#*.}" -- < "$list"; fi && rm -- "$list" || return
  done
}

# Creates the folders $@ in the live site, parents first, with the access in `modes`, `whose` and `lists`.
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
    # Five digits mean exact permissions. Otherwise keep the setgid bit inherited from the parent folder.
    [ ${#mode} = 5 ] || printf -v mode %04o $((8#$mode | 8#$now & 02000))
    [ "$EUID" = 0 ] || next=:${next#*:} who=:${who#*:}
    if [ "$EUID" != 0 ] && [ "$next" != "$who" ] && [[ $groups != *" ${next#:} "* ]]; then has_list "$name" || share "$name" "${next#:}" "$mode"
    else
      [ "$next" = "$who" ] || say "$name" >> "$work/owner.$next"
      [ ! "${lists[$name]}" ] || { [ ${#mode} != 5 ] && has_list "$name"; } ||
        { (cd -- "${lists[$name]}" && tar --acls --numeric-owner --no-recursion -cf - .) | (cd -- "$name" && tar --acls --numeric-owner -xpf -) && now=0; } 2>/dev/null
    fi
    # chmod could remove the setgid bit, so call it only if the permissions differ.
    [ $((8#$now)) = $((8#$mode)) ] || say "$name" >> "$work/mode.$mode"
  done
  set_access && for name in "${names[@]}"; do [ -w "$name" ] || unlock "$live/$name" || return; done
}

# Decides the access to new folders of a deploy (`fresh`). The web server may need it through a group or an ACL. A renamed folder keeps its
# old access; renames are detected by the files inside. Any other folder gets the access of its parent.
new_folders() {
  local name new old at mode entry group count up who own
  local -A stays=() votes=() most=() was_called=() like=() about=()
  own=$EUID:$(id -g)
  # A folder that still contains an unchanged file was not renamed.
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
      # Content that many files share, such as an empty page, is weak evidence.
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
  # Folders that were temporarily made writable get their permissions back.
  for entry in "${shut[@]}"; do
    old=.${entry#* "$live"}
    about[$old]="${about[$old]% *} 0${entry%% *}"
  done
  look_who "${like[@]}"
  while IFS= read -r -d '' new; do
    old=${like[$new]} entry=${about[${like[$new]}]}
    group=${entry% *} group=${group#*:} at=$((8#${modes[$new]}))
    if [ "${was_called[$new]}" ]; then
      # Folders in the copy are always open for this account, so ignore that difference.
      [ $((8#${entry#* } | 0700)) != "$at" ] || at=$((8#${entry#* }))
      printf -v mode %05o "$at"
      modes[$new]=$mode
    else
      # Accounts that can write to the parent folder and read the new one get write access. Others get none.
      printf -v mode %04o $((at | at >> 1 & 8#${entry#* } & 022))
      modes[$new]=$mode
      # The parent's owner, such as the web server, must be able to write to a folder that root created.
      [ "$EUID" != 0 ] || whose[$new]=${whose[$new]:-${entry% *}}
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

# Overwrites the file $2 with $1 in place. Data beyond the old size is written first, so that a full disk leaves the old content intact.
overwrite() {
  local size
  size=$(stat -c %s -- "$2") || return
  tail -c "+$((size + 1))" -- "$1" >> "$2" || { truncate -s "$size" -- "$2"; return 1; }
  dd if="$1" of="$2" bs=1M conv=notrunc status=none && truncate -s "$(stat -c %s -- "$1")" -- "$2"
}

# Gives the file $2 the permissions $3 and the owner, group and ACL of the live file $1. Fails if the live file must be overwritten in place
# instead, or if others, such as the web server, would lose access.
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
  # The live file is not writable, so it must be replaced. This is safe if everybody may read it.
  [ $((8#$3 & 4)) != 0 ] || [ "${old[0]:10} ${old[3]}" = "${new[0]:10} ${new[3]}" ] || { [[ ${old[0]} != *+ ]] && share "$2" "${old[3]}" "$3"; } ||
    give_up 4 "cannot be replaced: this account could not give it the group or the access list by which others read it."
}

# Maps sums to live files (`origins`), to detect renamed files. Files that the copy no longer has come first. `twins`: sums that several
# files share.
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
# Gives read access to the new file $2 (final name $1) to the group or ACL that can read neighbouring live files, or else the files that
# will be deleted.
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

# Reads the access of the folder $1, unless it is known.
look_at_folder() {
  local mode who
  [ "${modes[$1]}" ] || { read -r mode who && modes[$1]=$mode whose[$1]=$who; } < <(stat -c '%04a %u:%g' -- "$live/$1")
}
# Whether root created the new file $1. Root can work in the folders of all accounts, so such a file gets the owner of its folder.
is_roots() { [ "$EUID" = 0 ] && [ -O "$1" ]; }

# Gives write access to the new file $2 (final name $1, permissions $3, sum $4) to those who can write to its folder, such as the web server
# for data files.
write_around() {
  local up=${1%/*} group mode at
  look_at_folder "$up"
  group=${whose[$up]#*:}
  if [ "$EUID" = 0 ]; then
    [ ${#origins[@]} != 0 ] || find_origins
    at=${origins[$4]:-${old_names[${1##*/}]}}
    # Root's files stay root's when they are renamed: the web server must not get write access to its configuration.
    if [ "$at" ] && [ -f "$live/$at" ] && [ -O "$live/$at" ] && ! exists "$copy/$at"; then
      { [ -O "$2" ] && [ -G "$2" ] && [ -G "$live/$at" ]; } || chown --reference="$live/$at" -- "$2" || give_up 4 "could not be given its owner."
      return 0
    fi
    ! is_roots "$2" || say "$2" >> "$work/owner.${whose[$up]}"
  fi
  printf -v mode %04o $((8#$3 | 8#$3 >> 1 & 8#${modes[$up]:-0} & 022))
  [ "$mode" != "$3" ] || return 0
  say "$2" >> "$work/mode.$mode"
  if [ "$EUID" = 0 ] || [[ $groups == *" $group "* ]]; then say "$2" >> "$work/owner.:$group"
  elif [ "$group" ] && [ "$(stat -c %g -- "$2")" != "$group" ]; then share "$2" "$group" "$mode"
  fi
}

# Makes the live site match the folder $1 for the files in list $2, and deletes those in list $3. All new files are prepared beside the old
# ones first: until then, a failure (status 4) has changed nothing.
# Files that differ from the sums $4 were changed on the live site at the last moment. They are skipped and printed as "left", and files to
# delete as "kept". Each change is recorded in $5 before it is made.
# $6: for a deploy, the sums as they were listed; other content is not deployed. $7: for an undo, the path prefix of the deploy, whose old
# access to files and folders is restored.
#
# A site may have thousands of files, so programs are run for many files at once.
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
    # If the folder is not writable but the file is, the file is overwritten in place. That is impossible for symbolic links.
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
    # Restore deleted files as hard links to the saved originals: this account may be unable to give a new file the old group.
    [ $kind != back ] || ! xargs -0 cp -al -t "$bay" -- < "$list" 2>/dev/null || continue
    # New files inherit permissions from their folder.
    [ $kind = new ] && sum=timestamps || sum=mode,timestamps
    (umask 0 && exec xargs -0 cp --remove-destination --preserve="$sum" -t "$bay" --) < "$list" || { IFS= read -r -d '' name < "$list"; name=${name#"$from/"}; give_up 4 "could not be written."; }
  done
  for index in "${!files[@]}"; do
    name=${files[index]} new=${ready[index]} at=$live/${name#./}
    # Preserve the owner and group, as far as this account may.
    old=$at; exists "$old" || old=$from/$name
    if [ -L "$new" ] || ! exists "$at"; then
      { [ -O "$old" ] && [ -G "$old" ]; } || chown -h --reference="$old" -- "$new" 2>/dev/null || chgrp -h --reference="$old" -- "$new" 2>/dev/null
    fi
    # Writing a file or changing its owner clears the setuid and setgid bits. Restore them.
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
  # Hash the prepared files, because the copy may change at any time.
  say "${ready[@]}" | sums > "$work/held"
  while IFS= read -r -d '' sum; do held[${sum#*  }]=${sum%%  *}; done < "$work/held"
  [ ${#held[@]} = ${#files[@]} ] || { name="What was copied"; give_up 4 "could not be read again."; }
  if [ "$6" ]; then while IFS= read -r -d '' sum; do seen[${sum#*  }]=${sum%%  *}; done < "$6"; fi
  # Empty folders must be listed, because no restored file recreates them.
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
    # A new file gets only the permissions that its live folder allows. It still counts as unchanged since it was listed.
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
      if [ "$6" ] && [ $((8#$mode & 077)) = 0 ] && is_shown "$name" && around "$name" "-perm -004"; then
        mode=0644
        say "$new" >> "$work/mode.$mode"
      fi
      # A file that not everybody may read needs its previous group, under this or an older name, or the group of neighbouring files.
      if [ $((8#$mode & 4)) != 0 ]; then
        [ ! "$6" ] || write_around "$name" "$new" "$mode" "$sum"
        continue
      fi
      if [ ! "$6" ]; then
        entry=${whose[$name]#*:}
        [ ! "$entry" ] || [ $((8#$mode & 040)) = 0 ] || [ "$(stat -c %g -- "$new")" = "$entry" ] ||
            { chgrp "$entry" -- "$new" 2>/dev/null && chmod "$mode" -- "$new"; } || share "$new" "$entry" "$mode"
        continue
      fi
      [ ${#origins[@]} != 0 ] || find_origins
      at=${origins[$sum]:-${old_names[${name##*/}]}}
      if [ ! "$at" ] || [ ! -f "$live/$at" ] || [ -L "$live/$at" ]; then
        if is_roots "$new"; then
          look_at_folder "${name%/*}"
          # Done now, because the next step may give it another group.
          chown "${whose[${name%/*}]}" -- "$new" || give_up 4 "could not be given its owner."
        fi
        [ $((8#$mode & 040)) = 0 ] || share_around "$name" "$new" "$mode"
        continue
      fi
      keep_access "$live/$at" "$new" "$mode" || { ! exists "$copy/$at" && is_now "$at" "$sum" && ln -f -- "$live/$at" "$new" 2>/dev/null; } ||
        { read -r -a who < <(ls -ldn -- "$live/$at"); [[ $who != *+ ]] && share "$new" "${who[3]}" "$mode"; } ||
        give_up 4 "cannot have the group or the access list that it had as ${at#./}, by which others read it."
      continue
    fi
    # Programs that rewrite a file may change its permissions. Keep the old ones, but add the executable bit if it is new.
    if [ "$6" ] && [ "$old" ] && [ "${old%.*}" != "${sum%.*}" ] && [ "${old#*.}" != "$mode" ]; then
      mode=$((8#${old#*.}))
      [ $((8#${sum#*.} & 0100)) = 0 ] || mode=$((mode | mode >> 2 & 0111))
      printf -v mode %04o "$mode"
    fi
    who=(${access[$name]})
    # If the previous owner, such as the web server, could write to the file, give that right to the owner's group.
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
      # Files that grow need free disk space while they are overwritten.
      more=$((more + $(stat -c %s -- "$new") - $(stat -c %s -- "$at")))
      [ "$((more / 1024))" -lt "$(df -Pk -- "$at" | awk 'NR == 2 { print $4 }')" ] || give_up 4 "could not be written: the disk is full."
    }
    fi
    # Programs that rewrite a file often remove permissions for others, which a site may need. The removal is listed as a separate change
    # after the deploy.
    [ $((8#$mode & ~8#${sum#*.})) = 0 ] || held[$new]=${sum%.*}.$mode
  done
  set_access || { name="What is replaced"; give_up 4 "could not be given its permissions."; }

  # A live file with the same inode, size and times has not changed since it was last hashed.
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
  # Uses the metadata check first, and hashes the file only if that fails.
  is_same() { { [ "${now[$1]}" ] && [ "${now[$1]}" = "${known[$1]}" ]; } || same "$1"; }
  note() { printf '%s  %s\0' "$1" "$2" >> "$notes" || give_up 5 "could not be noted."; }
  delete() { say "$@" | gone >> "$notes" && say "$@" | xargs -0r rm -f -- || give_up 5 "could not be done, since something could not be deleted."; }
  clear_way() {
    local other
    for other in "${way[@]}"; do [ "${goes[$other]}" ] && same "$other" || return; done
    for other in "${way[@]}"; do goes[$other]=; done
    [ ${#way[@]} = 0 ] || delete "${way[@]}"
    # A file may replace a folder that contains only empty folders.
    [ -L "$name" ] || [ ! -d "$name" ] || find "$name" -depth -type d -empty -print0 -delete >> "$notes.cleared"
  }
  leave_as_is() {
    say "left $1"
    ! exists "$1" || is_data "$1" || older=1
  }
  # Moves up to 100 files of one folder to their final places.
  move_batch() {
    local index name new going=() names=()
    [ ${#moves[@]} != 0 ] || return 0
    for index in "${moves[@]}"; do names+=("${files[index]}"); done
    # New files have no live version to check.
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
    # Update the modification time: frameworks rebuild cached pages only from newer templates.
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
  # Create all folders whose paths are free in one batch.
  part=()
  while IFS= read -r -d '' name; do
    above "$name/"
    [ ${#way[@]} != 0 ] || part+=("$name")
  done < "$work/fresh"
  make_folders "${part[@]}" || give_up 5 "and the other new folders could not be made."
  # New files first, since changed files may need them.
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
  # If a file was skipped, nothing is deleted: the skipped file may need it.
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
  # Delete empty folders, innermost first.
  if [ ! "$older" ]; then
    sed -z -n '/\/$/p' "$3" | sort -zr > "$work/empty" && gone < "$work/empty" >> "$notes" || { name="What is done"; give_up 5 "could not be noted."; }
    xargs -0r rmdir -- < "$work/empty" 2>/dev/null
  fi
  settle "$notes"
  finished=1
}
