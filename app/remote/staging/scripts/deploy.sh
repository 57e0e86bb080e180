# Deploys the changes that back-up-live.sh has selected and saved with the path prefix $3.
workplace
put "$copy" "$3.list" "$3.deleted" "$3.was" "$3.made" "$3.seen" > "$3.left"
[ "$finished" ] || stop 5 "It ended early."
# Record the permissions of new folders, so that later changes to them are detected.
made() { (cd -- "$1" && xargs -0r stat --printf='%04a %n\0' -- < "$2") 2> /dev/null | sort -z; }
[ ! -f "$3.made.folders" ] || { comm -z -12 <(made "$copy" "$3.made.folders") <(made "$live" "$3.made.folders") > "$work/folders" && renew "$work/folders" folders; } || no_room
# Remove the deployed files from the list of intended changes.
names < "$3.made" | sed -z 's/^/= /' > "$work/done" && renew "$work/done" meant
mv -- "$3.left" "$3.done" && cat "$3.done"
