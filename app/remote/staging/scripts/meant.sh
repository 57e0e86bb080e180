# Notes what was meant to change in the copy, and was not written by its pages: the files whose paths come in, with all that a folder holds,
# and with the list $3 of what was there as a program of the agent began, whatever came, went or was changed since. Pages may have been at
# work meanwhile, too, and no program brings a database or a log. It may delete a log.
[ ! "$3" ] || [ -f "$3" ] || exit 0
top=$(realpath -- "$copy") && cd -- "$top" || exit 6
{
  xargs -0r realpath -mz -- | while IFS= read -r -d '' name; do
    [[ $name == "$top"/* ]] && { [ ! "$3" ] || ! is_data "$name"; } || continue
    say "./${name#"$top"/}"
    [ "$3" ] || [ ! -d "$name" ] || find "./${name#"$top"/}" -type d -printf '%p/\0' -o -print0
  done
  if [ "$3" ]; then
    find "$copy/" -type d -printf '%i:%s:%C@ ./%P/\0' -o -printf '%i:%s:%C@ ./%P\0' | cat "$3" - | sort -z | uniq -zu | names | while IFS= read -r -d '' name; do
      { [[ ${name,,} == *.log ]] && ! exists "$name"; } || ! stays_own "$name" || continue
      say "$name"
    done
  fi
} >> "$root/meant"
# Of other commands, nobody may have heard the end.
[ ! "$3" ] || { rm -f -- "$3"; find "$root" -maxdepth 1 -name "begun.*" -mtime +0 -delete; }
