# Prints what differs in the files that come in, each as "./name" and the lines of a unified diff; of a large one, the first $3 bytes.
while IFS= read -r -d '' name; do
  say "$name"
  old=$live/$name
  [ -f "$old" ] || old=/dev/null
  [ ! -f "$copy/$name" ] || [ -L "$copy/$name" ] || diff -U2 -- "$old" "$copy/$name" | tail -n +3 | head -c "$3"
  say ''
done
