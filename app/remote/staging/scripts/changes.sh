# Lists what a deploy would do: "changed 3 1 sum ./name" with the lines added and removed, "permissions 644 600 sum ./name" where only
# those change, "new", "deleted", "left" and "kept". Lines are counted in the first $3 files.
most=$3
workplace
compare
weigh
declare -A held was
while IFS= read -r -d '' sum; do held[${sum#*  }]=${sum%%  *}; done < "$work/touched"
while IFS= read -r -d '' sum; do was[${sum#*  }]=${sum%%  *}; done < "$work/live"
while IFS= read -r -d '' name; do
  if ! exists "$live/$name" || { [[ $name != */ ]] && [ -d "$live/$name" ] && [ ! -L "$live/$name" ]; }; then say "new 0 0 ${held[$name]:--} $name"; continue; fi
  if [[ $name == */ || ${was[$name]%.*} == "${held[$name]%.*}" ]]; then
    say "permissions $(stat -c %a -- "$live/$name") $(stat -c %a -- "$copy/$name") ${held[$name]:--} $name"
    continue
  fi
  counts='0 0'
  if [ "$((most--))" -gt 0 ] && [ ! -L "$live/$name" ] && [ ! -L "$copy/$name" ]; then
    counts=$(diff -- "$live/$name" "$copy/$name" | awk '/^>/ { added++ } /^</ { removed++ } END { print added + 0, removed + 0 }')
  fi
  say "changed $counts ${held[$name]:--} $name"
done < "$work/bring"
sed -z 's/^/deleted 0 0 - /' "$work/remove"
sed -z 's/^/left 0 0 - /' "$work/left"
comm -z -23 "$work/going" "$work/remove" | sed -z 's/^/kept 0 0 - /'
