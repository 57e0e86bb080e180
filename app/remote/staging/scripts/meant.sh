# Notes what was meant to change in the copy, and was not written by its pages: the files whose paths come in, with all that a folder holds,
# and with $3 whatever was changed or deleted there in so many seconds, while a program of the agent ran. Pages may have been at work
# meanwhile, too, and no program brings a database.
top=$(realpath -- "$copy") && cd -- "$top" || exit 6
{
  xargs -0r realpath -mz -- | while IFS= read -r -d '' name; do
    [[ $name == "$top"/* ]] && { [ ! "$3" ] || ! is_data "$name"; } || continue
    say "./${name#"$top"/}"
    [ "$3" ] || [ ! -d "$name" ] || find "./${name#"$top"/}" ! -type d -print0
  done
  if [ "$3" ]; then
    looks -newerct "-$3 seconds" | comm -z -13 "$root/looks" - | names | while IFS= read -r -d '' name; do stays_own "$name" || say "$name"; done
    declare -A changed
    while IFS= read -r -d '' name; do changed[$name]=1; done < <(find . -type d -newerct "-$3 seconds" -print0)
    say "${!changed[@]}"
    comm -z -23 <(names < "$root/sums" | sort -z) <(list -print0 | sort -z) | while IFS= read -r -d '' name; do
      up=${name%/*}
      while [ ! -d "$up" ]; do up=${up%/*}; done
      [ ! "${changed[$up]}" ] || say "$name"
    done
  fi
} >> "$root/meant"
