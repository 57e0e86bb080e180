# Puts back what the deploy of the stem $3 replaced and deleted, and removes what it added, as far as it came. What the live site has
# there now is saved first.
[ -f "$3.tar" ] || stop 3 "Its saved files are not on the server any more."
workplace
cd -- "$live" || exit 5
touch -- "$3.made" && names < "$3.made" | sort -z > "$work/made" && comm -z -12 "$3.old" "$work/made" > "$work/back" &&
  comm -z -12 "$3.new" "$work/made" > "$work/away" && sort -z "$work/back" "$work/away" | standing > "$work/now" &&
  sums < "$work/now" > "$work/was" || no_room
saved=$3.undone
while [ -e "$saved.tar" ]; do saved+=-again; done
tar -cf "$saved.tar" --no-recursion --null --no-unquote -T "$work/now" || stop 4 "What is live now could not be saved first, so nothing was changed."
mkdir -- "$work/old" && tar -xpf "$3.tar" -C "$work/old" || stop 4 "The saved files could not be read, so nothing was changed."
say "saved $saved.tar"
put "$work/old" "$work/back" "$work/away" "$work/was" "$work/put" > "$work/late"
# Its folders are to be brought again as well.
{ sed -z -n '/\/$/p' "$work/back" | (cd -- "$work/old" && xargs -0r stat --printf='%04a %n\0' --) && sed -z -n '/\/$/s/^/0000 /p' "$work/away"; } > "$work/folders" &&
  settle_folders "$work/folders"
[ ! -s "$work/late" ] || stop 5 "Some files were changed on the live site at this very moment, and stayed. Try again."
say restored
