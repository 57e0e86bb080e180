# Makes the changes that were decided on and saved under the stem $3.
workplace
put "$copy" "$3.list" "$3.deleted" "$3.was" "$3.made" "$3.seen" > "$3.left"
[ "$finished" ] || stop 5 "It ended early."
mv -- "$3.left" "$3.done" && cat "$3.done"
