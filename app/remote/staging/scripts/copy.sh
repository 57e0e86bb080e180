# Creates the copy, or updates an existing one, in which undeployed changes are preserved.
comm -z /dev/null /dev/null && sha256sum -z /dev/null > /dev/null || stop 9 "The server's tools are too old for it (it needs GNU coreutils 8.25)."
[ -d "$live" ] || stop 3 "$live is no folder."
mkdir -p -- "$root" && chmod 700 -- "$root" || exit 5
# Some hosting providers serve the account's home folder, with a web server that can read everything. Deny access.
closing=${root%/staging/*}/.htaccess
exists "$closing" || printf 'Require all denied\n' > "$closing" || exit 5
real=$(realpath -- "$live") || exit 5
[[ $(realpath -- "$root") != "$real"/* ]] || stop 3 "$live holds the account's home folder, and so the copy as well."
say "real $real"
workplace
new=$work/site
mkdir -- "$new" || exit 5

# Reads names of symbolic links. Links that lead out of the site are rewritten to the same target.
lead() {
  local name to
  while IFS= read -r -d '' name; do
    to=$(aim "$name" "$name")
    [[ $to != /* ]] || ln -sfn -- "$to" "$name" || exit 5
  done
}
# Makes WordPress use the host name of the request, so that links stay in the copy.
settings() {
  local own='if (!empty($_SERVER["HTTP_HOST"])) { define("WP_HOME", "http://" . $_SERVER["HTTP_HOST"]); define("WP_SITEURL", "http://" . $_SERVER["HTTP_HOST"]); }'
  sed -i -E -e 's~^([[:space:]]*define[[:space:]]*\([[:space:]]*.(WP_HOME|WP_SITEURL).)~// velmo-staging: \1~' \
    -e "1s~^<\?php~<?php /* velmo-staging */ $own~" "$new/wp-config.php" || exit 5
}

make() {
  # Lists everything to copy, including folders, settings and logs, which help to find errors.
  everything() { find . \( "${never[@]}" \) -prune -o ! -type d ! -name "*.log" \( "${runtime[@]}" \) -prune -o \( -type f -o -type d -o -type l \) "$@" 2>/dev/null || :; }
  local need free
  cd -- "$live" || exit 5
  need=$(everything -printf '%s\n' | awk '{ sum += $1 + 4096 } END { printf "%.0f", sum / 1048576 }')
  free=$(df -Pk -- "$root" | awk 'NR == 2 { printf "%.0f", $4 / 1024 }')
  # Leave at least 200 MB of free disk space for the live site.
  [ "$((need + 200))" -lt "$free" ] || stop 4 "It needs $need MB, and the server has $free MB left."
  # Unreadable files are skipped, but everything that is read must be copied completely.
  { everything -print0 | tar --no-recursion --null --no-unquote -T - -cf - 2>/dev/null || :; } | tar -xpf - -C "$new" ||
    stop 4 "Not all of it could be copied."
  cd -- "$new" || exit 5
  open_folders .
  find . -type l ! -lname '/*' -print0 | lead || exit 5
  if [ -d "$live/wp-content/uploads" ] && ! exists wp-content/uploads; then ln -s -- "$live/wp-content/uploads" wp-content/uploads; fi
  [ ! -f wp-config.php ] || settings
  list -print0 | sums | sort -z > "$work/sums" && looks > "$root/looks" && folders > "$root/folders" && [ "$(count "$work/sums")" = "$(count "$root/looks")" ] ||
    stop 5 "What was copied could not be read again."
  # Include the settings, so that those of a site deleted by its owner do not count as new.
  configs | sums | sort -z -o "$work/sums" - "$work/sums" || no_room
  mv -T -- "$new" "$copy" && : > "$root/copied" && : > "$root/meant" && : > "$root/runs" || exit 5
  # Written last: this file marks the copy as complete.
  mv -- "$work/sums" "$root/sums" || exit 5
}

# Replaces the file $1 in the copy by $2, or deletes it. Skips the file if it has changed since the comparison, because another computer may
# be using the copy.
replace() {
  local out=$work/out look=
  ! mv -T -- "$1" "$out" 2>/dev/null || look=$(find "$out" -maxdepth 0 -printf '%y%i:%s:%T@')
  if [ "$look" = "${looked[$1]}" ] && { [ ! "$2" ] || ln -P -- "$2" "$1" 2>/dev/null; }; then rm -f -- "$out"; return; fi
  [ ! "$look" ] || mv -nT -- "$out" "$1"
  rm -rf -- "$out"
  return 1
}

# Updates files that are unchanged in the copy to their live versions.
catch_up() {
  local name way look
  local -A looked=()
  cd -- "$live" || exit 5
  # Read only files whose metadata has changed since both sides were equal: a site may be large.
  touch -- "$root/alike" && looks > "$work/live" && comm -z -23 "$work/live" "$root/alike" | names | sums | sort -z | comm -z -23 - "$root/sums" > "$work/now" &&
    names < "$work/now" | sort -z > "$work/differs" &&
    { sed -z 's/^/= /' "$work/differs" && cat "$work/live"; } | sort -z -s -u -k 2 | sort -z > "$work/alike" && mv -f -- "$work/alike" "$root/alike" || no_room
  sort -z "$work/changed" "$work/gone" > "$work/mine" &&
    names < "$work/live" | sort -z | comm -z -13 - "$work/known" | comm -z -23 - "$work/mine" > "$work/drop" &&
    comm -z -23 "$work/differs" "$work/mine" > "$work/newer" &&
    comm -z -23 "$work/now" "$work/touched" | names | sort -z | comm -z -12 - "$work/changed" | sed -z 's/^/stuck /' || no_room
  # Files written by pages of the copy are moved to the folder `replaced` before live versions replace them.
  sort -z "$work/drop" "$work/newer" | comm -z -12 - "$work/written" | while IFS= read -r -d '' name; do is_data "$name" || ! exists "$copy/$name" || say "$name"; done > "$work/replaced" || no_room
  # Report each file only once.
  while IFS= read -r -d '' name; do exists "$root/replaced/$name" || say "replaced $name"; done < "$work/replaced"
  [ ! -s "$work/replaced" ] || (cd -- "$copy" && mkdir -p -- "$root/replaced" && xargs -0 cp -P --parents --backup=numbered -t "$root/replaced" -- < "$work/replaced") || no_room
  # Copy all new versions first, then replace the files.
  { tar -cf - --no-recursion --null --no-unquote -T "$work/newer" || :; } | tar -xpf - -C "$new" && cd -- "$new" &&
    find . -type l ! -lname '/*' -print0 | lead || stop 5 "An earlier copy could not be brought up to date."
  if [ -r "$live/wp-config.php" ] && [ "$live/wp-config.php" -nt "$copy/wp-config.php" ]; then
    cp -p -- "$live/wp-config.php" . && settings && mv -f -- wp-config.php "$copy" || exit 5
  fi
  [ -s "$work/drop" ] || [ -s "$work/newer" ] || return 0
  while IFS= read -r -d '' look; do name=${look#* } look=${look%% *}; looked[$name]=${look%:*}; done < "$work/looks"
  cd -- "$copy" || exit 5
  while IFS= read -r -d '' name; do ! replace "$name" || say "$name"; done < "$work/drop" | gone > "$work/taken"
  # Delete folders that the live site no longer has: they would count as new.
  xargs -0r dirname -z -- < "$work/drop" | sort -z -u | while IFS= read -r -d '' name; do
    while [ "$name" != . ] && [ ! -d "$live/$name" ] && rmdir -- "$name" 2>/dev/null; do name=${name%/*}; done
  done
  while IFS= read -r -d '' name; do
    in_way "$name"
    if [ ${#way[@]} = 0 ]; then
      if [ -d "$name" ] && [ ! -L "$name" ]; then find "$name" -depth -type d -empty -delete; fi
      [ -d "${name%/*}" ] || mkdir -p -- "${name%/*}" || exit 5
      if replace "$name" "$new/$name"; then say "$name"; continue; fi
    fi
    # The live site has a folder in place of a file, or the reverse, and the copy has changes there. Keep them.
    rm -f -- "$new/$name"
  done < "$work/newer" > "$work/placed"
  cd -- "$new" && find . -mindepth 1 -type d -empty -delete && sums < "$work/placed" >> "$work/taken" || no_room
  settle "$work/taken"
  # Store the new metadata.
  (cd -- "$copy" && xargs -0r sh -c 'exec find "$@" -maxdepth 0 -printf "%y%i:%s:%T@:%C@ %p\0"' sh < "$work/placed") > "$work/looks" && renew "$work/looks" looks || no_room
  # New folders get the permissions of the live ones.
  cd -- "$new" && folders | sed -z 's/^[0-7]* //' | sort -z | comm -z -23 - <(sed -z 's/^[0-7]* //' "$root/folders" | sort -z) > "$work/came" &&
    cd -- "$copy" && while IFS= read -r -d '' name; do
      chmod --reference="$live/$name" -- "$name" && chmod u+rwx -- "$name" && stat --printf='%04a %n\0' -- "$name"
    done < "$work/came" > "$work/folders" && renew "$work/folders" folders
}

# Two live folders may map to the same copy folder, because special characters are replaced. The data of the inactive site is stored in a
# subfolder. `live` is moved last and restored first, so that the next run completes an interrupted move.
apart() { printf %s "$root/of-$(printf %s "$1" | sha256sum | head -c 16)"; }
place() { ! exists "$1" || mv -T -- "$1" "$2" || exit 5; }
parts=(site sums looks alike folders copied taken meant runs uploads)
other=$(cat "$root/live" 2> /dev/null)
if [ "$other" ] && [ "$other" != "$live" ]; then
  stop_server
  mkdir -p -- "$(apart "$other")" || exit 5
  for part in "${parts[@]}" live; do place "$root/$part" "$(apart "$other")/$part"; done
fi
for part in live "${parts[@]}"; do place "$(apart "$live")/$part" "$root/$part"; done
# Move an incomplete copy, or one without its baseline, to a backup folder. It is neither reused nor deleted.
if [ -d "$copy" ] && { [ ! -f "$root/sums" ] || [ ! -f "$root/live" ]; }; then
  stop_server
  mv -- "$copy" "$root/aside-$(date +%Y%m%d-%H%M%S)" && rm -f -- "$root/sums" || exit 5
fi
printf %s "$live" > "$work/live" && mv -f -- "$work/live" "$root/live" || no_room
found=copied
if [ ! -d "$copy" ]; then
  stop_server
  make
# $3 is set if the copy is in use. Usually nothing has changed then.
elif [ "$3" ] && [ ! "$live/wp-config.php" -nt "$copy/wp-config.php" ] && cmp -s -- "$root/alike" <(cd -- "$live" && looks); then
  say copied
  exit
else
  compare
  # Live data from visitors replaces test data written by pages of the copy.
  for list in changed gone; do comm -z -23 "$work/$list" "$work/written" > "$work/mine" && mv -- "$work/mine" "$work/$list" || no_room; done
  [ ! -s "$work/changed" ] && [ ! -s "$work/gone" ] || found=kept
  catch_up
fi
cd -- "$copy" || exit 5
find . -type l -lname '/*' -printf 'link %p\0' | head -z -n 50
[ ! -f wp-config.php ] || say wordpress
[ -O "$live" ] || [ "$(find "$live/" -type d -writable -print -quit 2> /dev/null)" ] || say closed
say "$found"
