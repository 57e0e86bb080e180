# Notes what was meant to change in the copy, and was not written by its pages: the files whose paths come in, with all that a folder holds.
# Where the list $3 says what was there as a program of the agent began, that is whatever came, went or was written since; the paths are
# those that its text names. No program brings a database or a log, but it may delete a log. Where pages were at work meanwhile, as when the
# program asked for one, orders may be theirs, and a cancelled one is no reason to delete a customer's.
[ ! "$3" ] || [ -f "$3" ] || exit 0
top=$(realpath -- "$copy") && cd -- "$top" || exit 6
given() { xargs -0r realpath -mz -- | while IFS= read -r -d '' name; do [[ $name != "$top"/* ]] || say "./${name#"$top"/}"; done; }
if [ ! "$3" ]; then
  given | while IFS= read -r -d '' name; do
    say "$name"
    [ ! -d "$name" ] || find "$name" -type d -printf '%p/\0' -o -print0
  done >> "$root/meant"
  exit
fi
declare -A named
while IFS= read -r -d '' name; do is_data "$name" || named[$name]=1; done < <(given)
ran=
if [ "$root/runs" -nt "$3" ] || [[ $(tail -n 1 -- "$root/runs") == *+ ]]; then ran=1; fi
find "$copy/" -type d -printf '%i:%s:%T@ ./%P/\0' -o -printf '%i:%s:%T@ ./%P\0' | cat "$3" - | sort -z | uniq -zu | names | while IFS= read -r -d '' name; do
  { [ "${named[$name]}" ] && exists "$name"; } || {
    { [[ ${name,,} == *.log ]] && ! exists "$name"; } || ! stays_own "$name" || continue
    [ ! "$ran" ] || [[ $name == */ ]] || ! is_entry "$name" || continue
  }
  say "$name"
done >> "$root/meant"
# Of other commands, nobody may have heard the end.
rm -f -- "$3"
find "$root" -maxdepth 1 -name "begun.*" -mtime +0 -delete
