# Puts back what the deploy of the stem $3 replaced and deleted, and removes what it added. What the live site has there now is
# saved first.
[ -f "$3.tar" ] || stop 3 "Its saved files are not on the server any more."
workplace
cd -- "$live" || exit 5
sort -z "$3.old" "$3.new" | while IFS= read -r -d '' name; do ! exists "$name" || say "$name"; done > "$work/now"
tar -cf "$3.undone.tar" --no-recursion --null --no-unquote -T "$work/now" || stop 4 "What is live now could not be saved first, so nothing was changed."
mkdir -- "$work/old" && tar -xpf "$3.tar" -C "$work/old" || stop 4 "The saved files could not be read, so nothing was changed."
put "$work/old" "$3.old" "$3.new"
say restored
