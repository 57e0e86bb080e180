# Makes the copy. One that holds edits which were not deployed stays as it is.
comm -z /dev/null /dev/null && sha256sum -z /dev/null > /dev/null || stop 9 "The server's tools are too old for it (it needs GNU coreutils 8.25)."
[ -d "$live" ] || stop 3 "$live is no folder."
mkdir -p -- "$root" && chmod 700 -- "$root" || exit 5
real=$(realpath -- "$live") || exit 5
[[ $(realpath -- "$root") != "$real"/* ]] || stop 3 "$live holds the account's home folder, and so the copy as well."
say "real $real"
workplace
# Whatever nobody touched in a copy that is taken up again becomes what the live site has by now.
catch_up() {
  sort -z "$work/changed" "$work/gone" > "$work/mine"
  cd -- "$live" || exit 5
  list -print0 | sums | sort -z > "$work/now"
  { gone < "$work/mine"; comm -z -23 "$work/now" "$root/sums"; } | sort -z -s -u -k 1.67 | sed -z "/^$GONE /d" > "$work/newer"
  names < "$work/now" | sort -z | comm -z -13 - "$work/known" | comm -z -23 - "$work/mine" > "$work/drop"
  names < "$work/newer" | tar -cf - --no-recursion --null --no-unquote -T - | tar -xpf - -C "$copy" && cd -- "$copy" && xargs -0r rm -f -- < "$work/drop" ||
    stop 5 "An earlier copy could not be brought up to date."
  gone < "$work/drop" >> "$work/newer"
  settle "$work/newer"
}
wordpress() { [ ! -f "$copy/wp-config.php" ] || say wordpress; }
# Another site's folder may have led here as well, since not every character of its path counts; and nobody knows what a copy holds
# that was never finished, or whose sums are gone. Neither is taken up or removed.
if [ -d "$copy" ] && { [ ! -f "$root/sums" ] || [ "$(cat "$root/live")" != "$live" ]; }; then
  stop_server
  mv -- "$copy" "$root/aside-$(date +%Y%m%d-%H%M%S)" && rm -f -- "$root/sums" || exit 5
fi
printf %s "$live" > "$root/live"
if [ -d "$copy" ]; then
  compare
  if [ -s "$work/changed" ] || [ -s "$work/gone" ]; then
    catch_up
    say kept; wordpress; exit 0
  fi
fi
stop_server
rm -f -- "$root/sums"
rm -rf -- "$copy" || stop 5 "An earlier copy could not be removed."

# Everything that the copy will have, folders and settings included.
everything() { find . \( "${never[@]}" \) -prune -o \( -type f -o -type d -o -type l \) "$@" 2>/dev/null; }
cd -- "$live" || exit 5
need=$(everything -printf '%s\n' | awk '{ sum += $1 + 4096 } END { printf "%.0f", sum / 1048576 }')
free=$(df -Pk -- "$root" | awk 'NR == 2 { printf "%.0f", $4 / 1024 }')
# The live site needs room to go on.
[ "$((need + 200))" -lt "$free" ] || stop 4 "It needs $need MB, and the server has $free MB left."

new=$work/site
mkdir -- "$new"
# What this account may not read stays out; what is read must arrive whole.
everything -print0 | tar --no-recursion --null --no-unquote -T - -cf - 2>/dev/null | tar -xpf - -C "$new" || stop 4 "Not all of it could be copied."
cd -- "$new" || exit 5
find . -type d ! -perm -u=rwx -exec chmod u+rwx {} +

# A link that leads out of the site leads to the same place from here.
find . -type l ! -lname '/*' -print0 | while IFS= read -r -d '' name; do
  to=$(realpath -m -- "$live/$name")
  [[ $to == "$real"/* || $to == "$real" ]] || ln -sfn -- "$to" "$name"
done
if [ -d "$live/wp-content/uploads" ] && ! exists wp-content/uploads; then ln -s -- "$live/wp-content/uploads" wp-content/uploads; fi
find . -type l -lname '/*' -printf 'link %p\0' | head -z -n 50
if [ -f wp-config.php ]; then
  # The copy answers at the address that it is visited at.
  own='if (!empty($_SERVER["HTTP_HOST"])) { define("WP_HOME", "http://" . $_SERVER["HTTP_HOST"]); define("WP_SITEURL", "http://" . $_SERVER["HTTP_HOST"]); }'
  sed -i -E -e 's~^([[:space:]]*define[[:space:]]*\([[:space:]]*.(WP_HOME|WP_SITEURL).)~// velmo-staging: \1~' \
    -e "1s~^<\?php~<?php /* velmo-staging */ $own~" wp-config.php || exit 5
fi

list -print0 | sums | sort -z > "$work/sums"
looks > "$root/looks"
[ "$(count "$work/sums")" = "$(count "$root/looks")" ] || stop 5 "What was copied could not be read again."
mv -T -- "$new" "$copy" || exit 5
# It comes last: it says that the copy is whole.
mv -- "$work/sums" "$root/sums" || exit 5
wordpress
say copied
