# Decides what of the wanted changes is made ("+./name" and "-./name" come in), and saves what the live site has there now.
workplace
cat > "$work/input"
sed -z -n 's/^+//p' "$work/input" | sort -z > "$work/files"
sed -z -n 's/^-//p' "$work/input" | sort -z > "$work/deletions"
compare
weigh
mkdir -p -- "$root/backups"
stem() { backup=$root/backups/$(date +%Y%m%d-%H%M%S); }
stem
while [ -e "$backup.tar" ]; do sleep 1; stem; done
comm -z -12 "$work/bring" "$work/files" > "$backup.list"
comm -z -12 "$work/remove" "$work/deletions" > "$backup.deleted"
sort -z "$backup.list" "$backup.deleted" | comm -z -12 - "$work/there" > "$backup.old"
comm -z -23 "$backup.list" "$work/there" > "$backup.new"
tar -cf "$backup.tar.new" --no-recursion --null --no-unquote -T "$backup.old" && mv -- "$backup.tar.new" "$backup.tar" || {
  rm -f -- "$backup".*
  stop 4 "The live versions could not be saved first, so nothing was changed."
}
say "backup $backup"
sed -z 's/^/bring /' "$backup.list"
sed -z 's/^/remove /' "$backup.deleted"
sort -z "$work/files" "$work/deletions" | comm -z -23 - <(sort -z "$backup.list" "$backup.deleted") | comm -z -23 - "$work/done" | sed -z 's/^/left /'
