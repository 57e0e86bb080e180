# Lists what a deploy would do: "changed 3 1 sum ./name" with the lines added and removed, "new", "deleted" and "left".
most=$3
workplace
compare
weigh
declare -A held
while IFS= read -r -d '' sum; do held[${sum#*  }]=${sum%%  *}; done < "$work/touched"
# Those that something has to make way for come last, as what was deleted does.
{ comm -z -23 "$work/bring" "$work/swaps"; cat "$work/swaps"; } | head -z -n "$most" | while IFS= read -r -d '' name; do
  if ! exists "$live/$name" || { [[ $name != */ ]] && [ -d "$live/$name" ] && [ ! -L "$live/$name" ]; }; then say "new 0 0 ${held[$name]:--} $name"; continue; fi
  counts='0 0'
  if [[ $name != */ ]] && [ ! -L "$live/$name" ] && [ ! -L "$copy/$name" ]; then
    counts=$(diff -- "$live/$name" "$copy/$name" | awk '/^>/ { added++ } /^</ { removed++ } END { print added + 0, removed + 0 }')
  fi
  say "changed $counts ${held[$name]:--} $name"
done
head -z -n "$most" "$work/remove" | sed -z 's/^/deleted 0 0 - /'
head -z -n "$most" "$work/left" | sed -z 's/^/left 0 0 - /'
