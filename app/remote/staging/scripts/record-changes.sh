# Records changes in the copy as made by Velmo, with their current times. Reads the changed paths. $3: list of all files before a command.
# Files that were created or deleted since then count too, unless a page ran meanwhile.
[ ! "$3" ] || [ -f "$3" ] || exit 0
workplace
top=$(realpath -- "$copy") && cd -- "$top" || exit 6
[ ! "$3" ] || note_server "$3"
# Gives the new file $1, which root wrote, and its new folders the owner of the folder around them. The copy's pages run as that account.
give_to_owner() {
  local up=${1%/*}
  [ "$up" = . ] || give_to_owner "$up"
  [ ! -O "$1" ] || exists "$live/$1" || chown -h --reference="$up" -- "$1"
}
{
  xargs -0r realpath -mz -- | while IFS= read -r -d '' name; do
    [[ $name == "$top"/* ]] && name=./${name#"$top"/} || continue
    if ! exists "$name"; then cat -- "$root/sums" "$root/folders" | names | grep -zF -- "$name/"
    elif [ ! "$3" ]; then
      [ "$EUID" != 0 ] || give_to_owner "$name"
      find "$name" -type d -printf '%p/\0' -o -print0
    elif [ ! "$name" -nt "$3" ]; then continue
    fi
    say "$name"
    [ ! -d "$name" ] || name+=/
    # Parent folders are needed too, whatever pages write in them.
    while name=${name%/*}; [ "$name" != . ]; do say "$name/"; done
  done
  [ ! "$3" ] || [[ $(runs | tail -n 1) > $(stat -c %.6Y -- "$3") ]] || find "$copy/" -type d -printf './%P/\0' -o -printf './%P\0' | cat "$3" - | sort -z | uniq -zu
} | while IFS= read -r -d '' name; do
  # Commands never deploy databases or logs, but they may delete logs.
  { [ "$3" ] && stays_own "$name" && { exists "$name" || [[ ${name,,} != *.log ]]; }; } || say "$name"
done | as_now > "$work/meant" && renew "$work/meant" meant
# Delete old lists of commands whose end was never recorded.
[ ! "$3" ] || { rm -f -- "$3"; find "$root" -maxdepth 1 -name "begun.*" -mtime +0 -delete; }
