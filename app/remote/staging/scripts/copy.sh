# Makes the copy. An earlier one is brought up to date instead: what was changed there and not deployed stays as it is.
comm -z /dev/null /dev/null && sha256sum -z /dev/null > /dev/null || stop 9 "The server's tools are too old for it (it needs GNU coreutils 8.25)."
[ -d "$live" ] || stop 3 "$live is no folder."
mkdir -p -- "$root" && chmod 700 -- "$root" || exit 5
# Some hosts serve the account's home, by a web server that may read all of it.
closing=${root%/staging/*}/.htaccess
exists "$closing" || printf 'Require all denied\n' > "$closing" || exit 5
real=$(realpath -- "$live") || exit 5
[[ $(realpath -- "$root") != "$real"/* ]] || stop 3 "$live holds the account's home folder, and so the copy as well."
say "real $real"
workplace
new=$work/site
mkdir -- "$new" || exit 5

# Reads the names of links. One that leads out of the site leads to the same place from here.
lead() {
  local name to
  while IFS= read -r -d '' name; do
    to=$(aim "$name" "$name")
    [[ $to != /* ]] || ln -sfn -- "$to" "$name" || exit 5
  done
}
# The copy answers at the address that it is visited at.
settings() {
  local own='if (!empty($_SERVER["HTTP_HOST"])) { define("WP_HOME", "http://" . $_SERVER["HTTP_HOST"]); define("WP_SITEURL", "http://" . $_SERVER["HTTP_HOST"]); }'
  sed -i -E -e 's~^([[:space:]]*define[[:space:]]*\([[:space:]]*.(WP_HOME|WP_SITEURL).)~// velmo-staging: \1~' \
    -e "1s~^<\?php~<?php /* velmo-staging */ $own~" "$new/wp-config.php" || exit 5
}

make() {
  # Everything that the copy will have, folders and settings included, and the logs, which tell what is wrong.
  everything() { find . \( "${never[@]}" \) -prune -o ! -type d ! -name "*.log" \( "${runtime[@]}" \) -prune -o \( -type f -o -type d -o -type l \) "$@" 2>/dev/null || :; }
  local need free
  cd -- "$live" || exit 5
  need=$(everything -printf '%s\n' | awk '{ sum += $1 + 4096 } END { printf "%.0f", sum / 1048576 }')
  free=$(df -Pk -- "$root" | awk 'NR == 2 { printf "%.0f", $4 / 1024 }')
  # The live site needs room to go on.
  [ "$((need + 200))" -lt "$free" ] || stop 4 "It needs $need MB, and the server has $free MB left."
  # What this account may not read stays out; what is read must arrive whole.
  { everything -print0 | tar --no-recursion --null --no-unquote -T - -cf - 2>/dev/null || :; } | tar -xpf - -C "$new" ||
    stop 4 "Not all of it could be copied."
  cd -- "$new" || exit 5
  open_folders .
  find . -type l ! -lname '/*' -print0 | lead || exit 5
  if [ -d "$live/wp-content/uploads" ] && ! exists wp-content/uploads; then ln -s -- "$live/wp-content/uploads" wp-content/uploads; fi
  [ ! -f wp-config.php ] || settings
  list -print0 | sums | sort -z > "$work/sums" && looks > "$root/looks" && folders > "$root/folders" && [ "$(count "$work/sums")" = "$(count "$root/looks")" ] ||
    stop 5 "What was copied could not be read again."
  # Without them, those of a site that its owner deletes would count as new.
  configs | sums | sort -z -o "$work/sums" - "$work/sums" || no_room
  mv -T -- "$new" "$copy" && : > "$root/copied" && : > "$root/meant" && : > "$root/runs" || exit 5
  # It comes last: it says that the copy is whole.
  mv -- "$work/sums" "$root/sums" || exit 5
}

# Puts the file $2, or none, in the place of $1 in the copy. Another computer may have the copy in use: whatever is not as it was when
# it was compared has just been worked on, and stays.
replace() {
  local out=$work/out look=
  ! mv -T -- "$1" "$out" 2>/dev/null || look=$(find "$out" -maxdepth 0 -printf '%y%i:%s:%T@')
  if [ "$look" = "${looked[$1]}" ] && { [ ! "$2" ] || ln -P -- "$2" "$1" 2>/dev/null; }; then rm -f -- "$out"; return; fi
  [ ! "$look" ] || mv -nT -- "$out" "$1"
  rm -rf -- "$out"
  return 1
}

# Whatever nobody touched in an earlier copy becomes what the live site has by now.
catch_up() {
  local name way look
  local -A looked=()
  cd -- "$live" || exit 5
  # Only what doesn't look as it did when both sides held the same is read again: a site may be large.
  touch -- "$root/alike" && looks > "$work/live" && comm -z -23 "$work/live" "$root/alike" | names | sums | sort -z | comm -z -23 - "$root/sums" > "$work/now" &&
    names < "$work/now" | sort -z > "$work/differs" &&
    { sed -z 's/^/= /' "$work/differs" && cat "$work/live"; } | sort -z -s -u -k 2 | sort -z > "$work/alike" && mv -f -- "$work/alike" "$root/alike" || no_room
  sort -z "$work/changed" "$work/gone" > "$work/mine" &&
    names < "$work/live" | sort -z | comm -z -13 - "$work/known" | comm -z -23 - "$work/mine" > "$work/drop" &&
    comm -z -23 "$work/differs" "$work/mine" > "$work/newer" &&
    comm -z -23 "$work/now" "$work/touched" | names | sort -z | comm -z -12 - "$work/changed" | sed -z 's/^/stuck /' || no_room
  # What somebody saved by the copy's own pages is kept beside it where the live site's takes its place.
  sort -z "$work/drop" "$work/newer" | comm -z -12 - "$work/written" | while IFS= read -r -d '' name; do is_data "$name" || ! exists "$copy/$name" || say "$name"; done > "$work/replaced" || no_room
  # The person is told once of each.
  while IFS= read -r -d '' name; do exists "$root/replaced/$name" || say "replaced $name"; done < "$work/replaced"
  [ ! -s "$work/replaced" ] || (cd -- "$copy" && mkdir -p -- "$root/replaced" && xargs -0 cp -P --parents --backup=numbered -t "$root/replaced" -- < "$work/replaced") || no_room
  # All of it is there before any of it takes its place.
  { tar -cf - --no-recursion --null --no-unquote -T "$work/newer" || :; } | tar -xpf - -C "$new" && cd -- "$new" &&
    find . -type l ! -lname '/*' -print0 | lead || stop 5 "An earlier copy could not be brought up to date."
  if [ -r "$live/wp-config.php" ] && [ "$live/wp-config.php" -nt "$copy/wp-config.php" ]; then
    cp -p -- "$live/wp-config.php" . && settings && mv -f -- wp-config.php "$copy" || exit 5
  fi
  [ -s "$work/drop" ] || [ -s "$work/newer" ] || return 0
  while IFS= read -r -d '' look; do name=${look#* } look=${look%% *}; looked[$name]=${look%:*}; done < "$work/looks"
  cd -- "$copy" || exit 5
  while IFS= read -r -d '' name; do ! replace "$name" || say "$name"; done < "$work/drop" | gone > "$work/taken"
  # Their folders would count as new ones, and where the live site still has them, as deleted.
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
    # A file became a folder there, or a folder a file, and here it holds edits: they stay.
    rm -f -- "$new/$name"
  done < "$work/newer" > "$work/placed"
  cd -- "$new" && find . -mindepth 1 -type d -empty -delete && sums < "$work/placed" >> "$work/taken" || no_room
  settle "$work/taken"
  # From now on it looks so.
  (cd -- "$copy" && xargs -0r sh -c 'exec find "$@" -maxdepth 0 -printf "%y%i:%s:%T@:%C@ %p\0"' sh < "$work/placed") > "$work/looks" && renew "$work/looks" looks || no_room
  # Folders that came along are as they are there.
  cd -- "$new" && folders | sed -z 's/^[0-7]* //' | sort -z | comm -z -23 - <(sed -z 's/^[0-7]* //' "$root/folders" | sort -z) > "$work/came" &&
    cd -- "$copy" && while IFS= read -r -d '' name; do
      chmod --reference="$live/$name" -- "$name" && chmod u+rwx -- "$name" && stat --printf='%04a %n\0' -- "$name"
    done < "$work/came" > "$work/folders" && renew "$work/folders" folders
}

# Another site's folder may have led here as well, since not every character of its path counts. What belongs to its copy waits apart, and is
# there again once its turn comes. Its name goes last and comes first, so that what was killed on the way is finished by the next step.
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
# Nobody knows what a copy holds that was never finished, or whose sums or site are gone. It is neither taken up nor removed.
if [ -d "$copy" ] && { [ ! -f "$root/sums" ] || [ ! -f "$root/live" ]; }; then
  stop_server
  mv -- "$copy" "$root/aside-$(date +%Y%m%d-%H%M%S)" && rm -f -- "$root/sums" || exit 5
fi
printf %s "$live" > "$work/live" && mv -f -- "$work/live" "$root/live" || no_room
found=copied
if [ ! -d "$copy" ]; then
  stop_server
  make
# With $3 the copy is in use, and mostly there is nothing to take over.
elif [ "$3" ] && [ ! "$live/wp-config.php" -nt "$copy/wp-config.php" ] && cmp -s -- "$root/alike" <(cd -- "$live" && looks); then
  say copied
  exit
else
  compare
  # What visitors write on the live site takes the place of what somebody tried in the copy.
  for list in changed gone; do comm -z -23 "$work/$list" "$work/written" > "$work/mine" && mv -- "$work/mine" "$work/$list" || no_room; done
  [ ! -s "$work/changed" ] && [ ! -s "$work/gone" ] || found=kept
  catch_up
fi
cd -- "$copy" || exit 5
find . -type l -lname '/*' -printf 'link %p\0' | head -z -n 50
[ ! -f wp-config.php ] || say wordpress
[ -O "$live" ] || [ "$(find "$live/" -type d -writable -print -quit 2> /dev/null)" ] || say closed
say "$found"
