# Lists what a deploy would do: "changed 3 1 ./name" with the lines added and removed, "new", "deleted" and "left".
most=$3
workplace
compare
weigh
head -z -n "$most" "$work/bring" | while IFS= read -r -d '' name; do
  if ! exists "$live/$name"; then say "new 0 0 $name"; continue; fi
  counts='0 0'
  if [ ! -L "$live/$name" ] && [ ! -L "$copy/$name" ]; then
    counts=$(diff -- "$live/$name" "$copy/$name" | awk '/^>/ { added++ } /^</ { removed++ } END { print added + 0, removed + 0 }')
  fi
  say "changed $counts $name"
done
head -z -n "$most" "$work/remove" | sed -z 's/^/deleted 0 0 /'
head -z -n "$most" "$work/left" | sed -z 's/^/left 0 0 /'
