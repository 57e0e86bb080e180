# Lists what has changed on the live site since the deploys with the path prefixes $3 and following, latest first. "goes": would be lost by
# an undo. "entry": may be from visitors, removed only if the person agrees. "stays": always preserved.
workplace
shift 2
unfinished=
for stem; do [ -f "$stem.done" ] || unfinished=1; done
cd -- "$live" || stop 6 "$live is not on the server any more."
for stem; do [ ! -f "$stem.made" ] || sed -z '/\/$/d' "$stem.made"; done | sort -z -s -u -k 1.72 > "$work/made" &&
  names < "$work/made" | standing | sort -z > "$work/there" && sums < "$work/there" | sort -z > "$work/now" || no_room
# Files that were deleted and are still missing count as unchanged.
{ sed -z -n "/^$GONE /p" "$work/made" | names | sort -z | comm -z -23 - "$work/there"; same_text "$work/made" "$work/now"; } | sort -z > "$work/same"
names < "$work/made" | sort -z | comm -z -23 - "$work/same" | while IFS= read -r -d '' name; do
  # Data written by the site is preserved, unless a deploy was interrupted.
  if [ "$unfinished" ] || ! exists "$name" || ! is_entry "$name"; then say "goes $name"
  elif is_data "$name"; then say "stays $name"
  else say "entry $name"
  fi
done
