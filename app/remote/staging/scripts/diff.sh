# Reads file names, and prints each as "./name" with its unified diff, truncated to $3 bytes.
while IFS= read -r -d '' name; do
  say "$name"
  old=$live/$name
  [ -f "$old" ] || old=/dev/null
  [ ! -f "$copy/$name" ] || [ -L "$copy/$name" ] || diff -U2 -- "$old" "$copy/$name" | tail -n +3 | head -c "$3"
  say ''
done
