# Undoes the deploy with the path prefix $3, even a partial one: restores replaced and deleted files, and removes added ones. The current
# live versions are backed up first. Logs and databases always stay. With $4, other data that visitors may have added stays too.
[ -f "$3.tar" ] || stop 3 "Its saved files are not on the server any more."
workplace
[ ! "$4" ] || is_data() { is_entry "$1"; }
# The undo was already completed, but the connection was lost before the result arrived.
if [ -f "$3.undo" ]; then cat "$3.undo"; exit 0; fi
cd -- "$live" || exit 5
[ ! -f "$3.real" ] || [ "$(cat "$3.real")" = "$(pwd -P)" ] ||
  stop 3 "$live leads to another folder by now, as after a new release, so nothing was changed there."
touch -- "$3.made" "$3.made.folders" && names < "$3.made" | sort -z > "$work/made" && comm -z -12 "$3.old" "$work/made" > "$work/back" &&
  comm -z -12 "$3.new" "$work/made" > "$work/away" && sort -z "$work/back" "$work/away" | standing > "$work/now" &&
  sums < "$work/now" > "$work/was" || no_room
declare -A fresh
while IFS= read -r -d '' name; do fresh[${name%/}]=1; done < "$3.made.folders"
# Finds the .htaccess files that protect each file: the nearest one above that denies access, and all in folders that were created by the
# deploy.
guards() {
  local up
  sed -z 's/\/[^/]*$//' | sort -z -u | while IFS= read -r -d '' up; do
    until grep -qsiE "denied|deny from" -- "$up/.htaccess" && say "$up/.htaccess" || [ "$up" = . ]; do
      [ ! "${fresh[$up]}" ] || say "$up/.htaccess"
      up=${up%/*}
    done
  done | sort -z -u
}
# Data that the site has written since stays, such as orders: in deployed files and in new folders. Partially written files of an
# interrupted deploy do not count. A deployed .htaccess that protects this data stays too, but files from before the deploy need only the
# older ones.
[ -f "$3.stay" ] || {
  if [ -f "$3.done" ]; then
    sort -z "$work/now" | comm -z -23 - <(same_text "$3.made" "$work/was" | sort -z) | while IFS= read -r -d '' name; do
      ! is_data "$name" || say "$name"
    done
    { xargs -0r sh -c 'exec find "$@" ! -type d -print0' sh < "$3.made.folders" 2> /dev/null || :; } | sort -z -u | comm -z -23 - "$work/made"
  fi | sort -z > "$work/written" && { guards < "$work/written" | comm -z -12 - "$work/away"; comm -z -23 "$work/written" "$work/back" | guards; } |
    sort -z | comm -z -12 - "$work/now" | sort -z -u - "$work/written" > "$work/stay" && mv -- "$work/stay" "$3.stay"
} || no_room
for list in back away now; do comm -z -23 <(sort -z "$work/$list") "$3.stay" > "$work/list" && mv -- "$work/list" "$work/$list" || no_room; done
saved=$3.undone
while [ -e "$saved.tar" ]; do saved+=-again; done
trap '[ -s "$work/put" ] || rm -f -- "$saved.tar"; leave' EXIT
tar -cf "$saved.tar" --no-recursion --null --no-unquote -T "$work/now" || stop 4 "What is live now could not be saved first, so nothing was changed."
mkdir -- "$work/old" && tar --acls --numeric-owner -xpf "$3.tar" -C "$work/old" || stop 4 "The saved files could not be read, so nothing was changed."
# Folders count as changes in the copy again too.
{ sed -z -n '/\/$/p' "$work/back" | (cd -- "$work/old" && xargs -0r stat --printf='%04a %n\0' --); } > "$work/folders" &&
  open_folders "$work/old" || no_room
# Deleted files are still available as hard links.
if cd -- "$3.gone" 2>/dev/null; then
  find . -type f -print0 > "$work/kept" && sums < "$work/kept" > "$work/gone" && (cd -- "$work/old" && sums < "$work/kept") > "$work/saved" &&
    same_text "$work/gone" "$work/saved" > "$work/very" && (cd -- "$work/old" && xargs -0r rm -f -- < "$work/very") || no_room
  keep_in "$work/old" "$work/very"
fi
# Files that were edited on the live site since the deploy are copied to the staging copy, unless they were changed there too.
comm -z -23 "$work/now" <({ same_text "$3.made" "$work/was"; same_text "$3.was" "$work/was"; } | sort -z -u) > "$work/corrected" || no_room
if cd -- "$copy" 2>/dev/null; then
  sums < "$work/corrected" > "$work/copied" && same_text "$3.made" "$work/copied" > "$work/corrected" && cd -- "$live" &&
    xargs -0r cp -pP --remove-destination --parents -t "$copy" -- < "$work/corrected" || no_room
fi
put "$work/old" "$work/back" "$work/away" "$work/was" "$work/put" "" "$3" > "$work/late"
[ "$finished" ] || stop 5 "It ended early."
# Delete folders that were created by the deploy.
sort -zru "$3.made.folders" | xargs -0r rmdir -- 2>/dev/null
cat -- "$work/away" "$3.made.folders" | sed -z -n '/\/$/s/^/0000 /p' >> "$work/folders" && renew "$work/folders" folders
while IFS= read -r -d '' name; do
  is_data "$name" || stop 5 "${name#./} was changed on the live site at this very moment, and stayed. Try again."
done < <(sed -z -n 's/^left //p' "$work/late")
sed -z 's/^/left /' "$3.stay" >> "$work/late"
# Record which files were live before, to distinguish them from new ones.
{ cat -- "$work/back" "$work/away"; [ ! -f "$root/taken" ] || cat -- "$root/taken"; } | sort -z -u > "$work/taken" && mv -- "$work/taken" "$root/taken" || no_room
! cd -- "$copy" 2> /dev/null || { sort -z "$work/back" "$work/away" | as_now > "$work/meant" && renew "$work/meant" meant; } || no_room
rm -rf -- "$3.gone"
{ say "saved $saved.tar" && cat "$work/late" && say restored; } > "$work/undo" && mv -- "$work/undo" "$3.undo" && cat "$3.undo"
