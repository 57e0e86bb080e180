# Selects the changes to deploy, and backs up the live versions. Input: "+" and the listed sum for a changed file, "-./name" for a deleted
# one. $3: path prefix of the previous deploy, if it can be undone.
workplace
[ ! "$3" ] || [ ! -s "$3.made" ] || [ -f "$3.done" ] || say unfinished
cat > "$work/input"
sed -z -n 's/^+//p' "$work/input" > "$work/seen" && names < "$work/seen" | sort -z > "$work/files" &&
  sed -z -n 's/^-//p' "$work/input" | sort -z > "$work/deletions" || no_room
compare
weigh
: > "$work/cleared"
# Deploy all reviewed changes or none: they may depend on each other.
sort -z "$work/files" "$work/deletions" | comm -z -23 - <(sort -z "$work/bring" "$work/remove" "$work/done") > "$work/other" || no_room
if IFS= read -r -d '' name < <(comm -z -12 "$work/other" "$work/left"; cat "$work/other"); then
  stop 4 "${name#./} is not as it was when the changes were listed. Look through them once more."
fi
# A folder that was deleted in the copy is deleted only if everything in it is.
comm -z -23 "$work/remove" "$work/deletions" | while IFS= read -r -d '' name; do
  while name=${name%/*}; [ "$name" != . ]; do say "$name/"; done
done | sort -z -u | comm -z -23 "$work/emptied" - > "$work/whole" && mv -- "$work/whole" "$work/emptied" || no_room
mkdir -p -- "$root/backups"
stem() { backup=$root/backups/$(date +%Y%m%d-%H%M%S); }
stem
while [ -e "$backup.tar" ]; do sleep 1; stem; done
# A file or folder that a new file replaces is deleted with it.
comm -z -12 "$work/bring" "$work/files" > "$backup.list" && comm -z -12 "$backup.list" "$work/swaps" | while IFS= read -r -d '' name; do
  in_way "$name"
  say "${way[@]}"
  [ -L "$name" ] || [ ! -d "$name" ] || find "$name" -type d -printf '%p/\0' >> "$work/cleared"
done > "$work/ways" && comm -z -12 "$work/remove" "$work/deletions" | sort -z -u - "$work/ways" "$work/emptied" > "$backup.deleted" &&
  sort -z "$backup.list" "$backup.deleted" | comm -z -12 - "$work/there" > "$backup.old" &&
  comm -z -23 "$backup.list" "$work/there" > "$backup.new" && cp -- "$work/live" "$backup.was" && cp -- "$work/seen" "$backup.seen" &&
  sort -z -u "$work/cleared" "$backup.old" > "$work/save" && folders "%U:%G " > "$backup.access" &&
  tar --acls --numeric-owner -cf "$backup.tar.new" --no-recursion --null --no-unquote -T "$work/save" && mv -- "$backup.tar.new" "$backup.tar" || {
  rm -f -- "$backup".*
  stop 4 "The live versions could not be saved first, so nothing was changed."
}
# `tar` may be unable to restore the group of a file. Deleted files are therefore preserved as hard links. That fails on another disk, so
# groups and permissions are also recorded.
while IFS= read -r -d '' name; do
  [[ $name == */ ]] || { [ -f "$copy/$name" ] && [ ! -L "$copy/$name" ]; } || say "$name"
done < "$backup.old" > "$work/keep"
mkdir -- "$backup.gone" && keep_in "$backup.gone" "$work/keep"
xargs -0r stat --printf='%u:%g %04a %n\0' -- < "$backup.old" >> "$backup.access" 2>/dev/null
realpath -- "$live" > "$backup.real"
say "backup $backup"
sed -z 's/^/bring /' "$backup.list"
comm -z -23 "$backup.deleted" "$work/emptied" | sed -z 's/^/remove /'
