# Names what was changed on the live site since the deploys of the stems $3 and following, the latest first: what would go with them
# ("goes"), what visitors may have left there, which goes only if the person says so ("entry"), and what stays in any case ("stays").
workplace
shift 2
unfinished=
for stem; do [ -f "$stem.done" ] || unfinished=1; done
cd -- "$live" || stop 6 "$live is not on the server any more."
for stem; do [ ! -f "$stem.made" ] || sed -z '/\/$/d' "$stem.made"; done | sort -z -s -u -k 1.72 > "$work/made" &&
  names < "$work/made" | standing | sort -z > "$work/there" && sums < "$work/there" | sort -z > "$work/now" || no_room
# What was deleted, and is still gone, is as the deploy left it.
{ sed -z -n "/^$GONE /p" "$work/made" | names | sort -z | comm -z -23 - "$work/there"; same_text "$work/made" "$work/now"; } | sort -z > "$work/same"
names < "$work/made" | sort -z | comm -z -23 - "$work/same" | while IFS= read -r -d '' name; do
  # What the site writes by itself stays, unless a deploy ended half-way.
  if [ "$unfinished" ] || ! exists "$name" || ! is_entry "$name"; then say "goes $name"
  elif is_data "$name"; then say "stays $name"
  else say "entry $name"
  fi
done
