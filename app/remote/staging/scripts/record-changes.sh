# Notes what Velmo has just changed in the copy, as it is by now: the files and folders whose paths come in. Where the list $3 says what was
# there as a command began, its text names them, and what else came or went meanwhile counts as well, unless a page ran.
[ ! "$3" ] || [ -f "$3" ] || exit 0
workplace
top=$(realpath -- "$copy") && cd -- "$top" || exit 6
[ ! "$3" ] || note_server "$3"
{
  xargs -0r realpath -mz -- | while IFS= read -r -d '' name; do
    [[ $name == "$top"/* ]] && name=./${name#"$top"/} || continue
    if ! exists "$name"; then cat -- "$root/sums" "$root/folders" | names | grep -zF -- "$name/"
    elif [ ! "$3" ]; then find "$name" -type d -printf '%p/\0' -o -print0
    elif [ ! "$name" -nt "$3" ]; then continue
    fi
    say "$name"
    [ ! -d "$name" ] || name+=/
    # Folders that were made for it are needed, whatever a page writes there.
    while name=${name%/*}; [ "$name" != . ]; do say "$name/"; done
  done
  [ ! "$3" ] || [[ $(runs | tail -n 1) > $(stat -c %.6Y -- "$3") ]] || find "$copy/" -type d -printf './%P/\0' -o -printf './%P\0' | cat "$3" - | sort -z | uniq -zu
} | while IFS= read -r -d '' name; do
  # No command brings a database or a log, but it may delete a log.
  { [ "$3" ] && stays_own "$name" && { exists "$name" || [[ ${name,,} != *.log ]]; }; } || say "$name"
done | as_now > "$work/meant" && renew "$work/meant" meant
# Of other commands, nobody may have heard the end.
[ ! "$3" ] || { rm -f -- "$3"; find "$root" -maxdepth 1 -name "begun.*" -mtime +0 -delete; }
