# Lists what a deploy would do.
# "changed 3 1 sum ./name": lines added and removed. "permissions 644 600 sum ./name": only permissions changed. Also "new", "deleted",
# "left" (changed on the live site too) and "kept" (not deleted, because a skipped file may need it).
# "written": changed while pages of the copy ran. "taken": live before, until a deploy was undone. "closed": new files that the web server
# could not read. "lost": deleted files that it could not read after an undo. "working": a command is still running in the copy.
# Lines are counted in the first $3 files.
most=$3
workplace
[ ! "$(at_work)" ] || say working
compare
weigh
declare -A held was
while IFS= read -r -d '' sum; do held[${sum#*  }]=${sum%%  *}; done < "$work/touched"
while IFS= read -r -d '' sum; do was[${sum#*  }]=${sum%%  *}; done < "$work/live"
if [ -f "$work/live.folders" ]; then
  while IFS= read -r -d '' entry; do held[${entry#* }]=-.${entry%% *}; done < "$work/copied"
  while IFS= read -r -d '' entry; do was[${entry#* }]=-.${entry%% *}; done < "$work/live.folders"
fi
texts=()
while IFS= read -r -d '' name; do
  sum=${held[$name]:--}
  if ! exists "$live/$name" || { [[ $name != */ ]] && [ -d "$live/$name" ] && [ ! -L "$live/$name" ]; }; then
    say "new 0 0 $sum $name"
    if [[ $name != */ ]] && [ $((8#${sum#*.} & 077)) = 0 ] && ! is_shown "$name" && around "$name" "-perm -004"; then say "closed 0 0 - $name"; fi
  elif [ "${was[$name]%.*}" = "${sum%.*}" ]; then
    printf 'permissions %o %o %s %s\0' "$((8#${was[$name]#*.}))" "$((8#${sum#*.}))" "$sum" "$name"
  else texts+=("$name")
  fi
done < "$work/bring"
# One `awk` process counts the lines of all diffs.
mapfile -t counts < <(for name in "${texts[@]:0:most}"; do
  echo =
  [ -L "$live/$name" ] || [ -L "$copy/$name" ] || diff -- "$live/$name" "$copy/$name"
done | awk '/^=/ { if (NR > 1) print added + 0, removed + 0; added = removed = 0 } /^>/ { added++ } /^</ { removed++ } END { print added + 0, removed + 0 }')
for index in "${!texts[@]}"; do
  name=${texts[index]}
  [ "$index" -lt "$most" ] && count=${counts[index]} || count='0 0'
  say "changed $count ${held[$name]} $name"
done
sed -z 's/^/deleted 0 0 - /' "$work/remove"
sed -z 's/^/left 0 0 - /' "$work/left"
# Only empty folders are listed on their own.
{ sed -z '/\/$/d' "$work/written"; sort -z "$work/bring" "$work/going" | comm -z -12 - "$work/written"; } | sort -z -u | comm -z -23 - "$work/done" |
  sed -z 's/^/written 0 0 - /'
comm -z -23 "$work/going" "$work/remove" | sed -z 's/^/kept 0 0 - /'
if [ -s "$root/taken" ]; then
  sort -z -u "$work/bring" "$work/going" "$work/remove" "$work/left" | comm -z -12 - "$root/taken" > "$work/taken" && cp -- "$work/taken" "$root/taken" || no_room
  sed -z 's/^/taken 0 0 - /' "$work/taken"
fi

# Deleted files are preserved as hard links. On another disk that is impossible, and restoring their group then needs ACL support.
if [ "$EUID" != 0 ] && [ "$(stat -c %d -- "$live")" != "$(stat -c %d -- "$root")" ]; then
  groups=" $(id -G) "
  while IFS= read -r -d '' entry; do
    read -r mode group <<< "${entry%% ./*}"
    [ $((8#$mode & 044)) = $((040)) ] && [[ $groups != *" $group "* ]] || continue
    can_share "$live" "$group" || say "lost 0 0 - ./${entry#* ./}"
  done < <(cd -- "$live" && sed -z '/\/$/d' "$work/remove" | xargs -0r stat --printf='%a %g %n\0' -- 2>/dev/null)
fi
