# Notes what was meant to change in the copy, and was not written by its pages: the files whose paths come in, and with $3 whatever changed
# there in so many seconds, while a program of the agent ran. Pages may have been at work meanwhile, too, and no program brings a database.
top=$(realpath -- "$copy") && cd -- "$top" || exit 6
{
  xargs -0r realpath -mz -- | while IFS= read -r -d '' name; do [[ $name != "$top"/* ]] || { [ "$3" ] && is_data "$name"; } || say "./${name#"$top"/}"; done
  [ ! "$3" ] || looks -newerct "-$3 seconds" | comm -z -13 "$root/looks" - | names | while IFS= read -r -d '' name; do stays_own "$name" || say "$name"; done
} >> "$root/meant"
