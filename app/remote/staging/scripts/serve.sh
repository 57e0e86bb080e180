# Starts a web server for the copy on the loopback port $3, unless one is running. $4, $5 and $6 are the scripts for PHP, Python and Node.
# PHP pages are programs that may do what their account may. $7 is "guarded" if the person allows them to run, "unguarded" if also without
# protection of the live site, otherwise empty. $8 is "yes" if the live site uses HTTPS.
# Every account of the server can connect. So only files are served that all accounts can read, and page resources that the web server can
# read through its group, but never private file types. If other accounts cannot enter the live folder, only page resources are served.
port=$3
# The document root may be a subfolder.
for pages in . public web htdocs public_html httpdocs html www dist build .; do [ -z "$(ls -- "$copy/$pages"/index.{php,html,htm} 2> /dev/null)" ] || break; done
[ -d "$live" ] || stop 6 "$live is not on the server any more."
cd -- "$copy" || stop 6 "The staging copy is not on the server any more."
site=$(realpath -- "$live") folder=$(realpath -m -- "$copy/$pages")
export VELMO_COPY=$copy VELMO_PAGES=${folder/#"$(pwd -P)"/"$site"} VELMO_OPEN=44 VELMO_HTTPS=$8 VELMO_LOGIN=$EUID
up=$VELMO_PAGES
while [ "$up" ]; do
  [ ! -d "$up" ] || [ $((8#$(stat -c %a -- "$up") & 1)) != 0 ] || VELMO_OPEN=40
  up=${up%/*}
done
export VELMO_HIDDEN='(^|/)\.|~$|\.(sqlite3?|db3?|mdb|sql|bak|old|orig|swp|log|ini|conf|cfg|ya?ml|toml|env|inc|phtml|pem|key|py|rb|pl|sh)(\.(gz|bz2|xz|zip|\d+)|-(journal|wal|shm))?$'
export VELMO_SHOWN='\.(html?|css|m?js|svg|png|jpe?g|gif|webp|avif|ico|woff2?|ttf|otf|mp[34]|webm)$'
# Runs a program that can write only to the copy $1 and to the folder $2. That folder replaces those before "--", where other programs have
# temporary files and sockets. Databases stay reachable there. The SSH keys in the home folder $3 and the sockets of sessions are hidden. The
# program cannot remove these restrictions.
READ_ONLY='copy=$1 temp=$2 home=$3
shift 3
declare -A mounted
while read -r _ _ _ _ place options _; do mounted[$(printf %b "$place")]=$options; done < <(cat /proc/self/mountinfo)
# /proc must stay writable, otherwise programs cannot drop privileges.
mounted[/proc]=
mount --rbind -- "$copy" "$copy" || exit 1
mounted[$copy]=
# Pages may have left symbolic links with these names, through which root would create files elsewhere.
rm -rf -- "$temp"/{mysql,maria,.s.PGSQL}*
for place; do
  [ "$place" != -- ] || break
  for socket in "$place"/{mysql,maria,.s.PGSQL}*; do
    # The same socket may be in two temporary folders.
    [ -S "$socket" ] && [ ! -S "$temp/${socket##*/}" ] || continue
    : >> "$temp/${socket##*/}" && mount --bind -- "$socket" "$temp/${socket##*/}" || exit 1
  done
done
while [ "$1" != -- ]; do
  mount --rbind -- "$temp" "$1" || exit 1
  mounted[$1]=
  shift
done
shift
for place in /run/user /run/screen "$home/.ssh"; do
  [ ! -d "$place" ] || mount -t tmpfs -o ro,mode=755 velmo-staging "$place" || exit 1
done
for place in "${!mounted[@]}"; do
  # Mounts that no path leads to can be ignored.
  [ ! "${mounted[$place]}" ] || mount -o "remount,bind,ro${mounted[$place]#r?}" none "$place" 2> /dev/null || [ ! -e "$place" ] || exit 1
done
cd -- "$copy" && exec "$@"'
# Runs a program in a mount namespace where the copy in $1 replaces the live site $2. So pages find neighbouring files and absolute paths.
# The rest of the folder $3 around the copy is hidden.
IN_PLACE='root=$1 site=$2
exec 7< "$root/site" 8< "$root/router.php"
[ ! -d "$root/uploads" ] || exec 9< "$root/uploads"
mount -t tmpfs -o mode=755 velmo-staging "$3" && mkdir -p -- "$root/uploads" "$site" && ln -s -- "$site" "$root/site" &&
  cat <&8 > "$root/router.php" && mount --no-canonicalize --rbind /proc/self/fd/7 "$site" &&
  { [ ! -e /proc/self/fd/9 ] || mount --no-canonicalize --rbind /proc/self/fd/9 "$root/uploads"; } &&
  mount -o remount,bind,ro none "$3" && cd -- "$site" || exit 1
shift 3
exec 7<&- 8<&- 9<&- "$@"'
answers() { (: < "/dev/tcp/127.0.0.1/$port") 2> /dev/null; }
pages=$(find "$copy" -name '*.php' -print -quit 2> /dev/null)
# Reuse a running server only if it was started with the same settings.
if pid=$(server); then
  php=$(grep -c router.php "/proc/$pid/cmdline")
  if { [ ! "$pages" ] || [ "$php" != 0 ]; } && { [ "$7" ] || [ "$php" = 0 ]; } && [ "/proc/$pid/fd/1" -ef "$root/runs" ] && [ "$(grep -czxF -e "VELMO_HIDDEN=$VELMO_HIDDEN" -e "VELMO_OPEN=$VELMO_OPEN" -e "VELMO_PAGES=$VELMO_PAGES" -e "VELMO_HTTPS=$VELMO_HTTPS" -e "VELMO_LOGIN=$EUID" "/proc/$pid/environ")" = 5 ]; then say "port $(cat "$root/port")"; exit 0; fi
  stop_server
fi
if answers; then say busy; exit 0; fi
start() {
  # The router prints the times of page runs to this file.
  begin_runs
  # The router checks which account connects. If it opened this list itself, in a user namespace, all other accounts would have the same id.
  local connections=/proc/net/tcp
  [ -r "$connections" ] || connections=/dev/null
  nohup "$@" >> "$root/runs" 2> "$root/server.log" < "$connections" &
  printf %s $! > "$root/server.pid"
  printf %s "$port" > "$root/port"
}
run=()
if command -v php > /dev/null && { [ "$pages" ] || [ "$7" ] || ! { command -v python3 || command -v node; } > /dev/null; }; then
  printf %s "$4" > "$root/router.php"
  account=$(id -un) around=$root
  if [ "$EUID" = 0 ]; then
    for account in "$(stat -c %U -- "$live")" www-data apache nginx http nobody; do [ "$account" = root ] || ! id "$account" || break; done > /dev/null 2>&1
    # Hides the home folder of root.
    around=${root%/.velmo/staging/*}
  fi
  mkdir -p -m 700 -- "$root/temp" && { [ "$EUID" != 0 ] || chown -- "$account" "$root/temp"; }
  temporary=()
  for place in /tmp /var/tmp /dev/shm "$(php -r 'echo preg_replace("/.*;/", "", session_save_path());' 2> /dev/null)"; do
    place=$(realpath -e -- "$place" 2> /dev/null) && [ -d "$place" ] || continue
    [[ $site/ == "${place%/}"/* || $place/ == "$site"/* || $root/ == "${place%/}"/* ]] || temporary+=("$place")
  done
  home=$(getent passwd "$account" | cut -d: -f6)
  apart=(bash -c "$READ_ONLY" velmo-staging "$(realpath -- "$copy")" "$root/temp" "$home" "${temporary[@]}" -- bash -c "$IN_PLACE" velmo-staging "$root" "$site" "$around")
  if [ "$EUID" = 0 ]; then
    apart=(unshare --mount "${apart[@]}" setpriv --reuid="$(id -u "$account")" --regid="$(id -g "$account")" --init-groups --no-new-privs)
    # Other processes of that account have write access. A user namespace keeps pages from reaching files through them.
    own=(unshare --user --map-user="$(id -u "$account")" --map-group="$(id -g "$account")")
    ! "${apart[@]}" "${own[@]}" true 2> /dev/null || apart+=("${own[@]}")
  else
    apart=(unshare --user --map-root-user --mount "${apart[@]}" unshare --user --map-user="$EUID" --map-group="$(id -g)")
  fi
  # In the namespace, the link to the live uploads would point to itself. Use another link.
  if [ "$(readlink -- wp-content/uploads)" = "$live/wp-content/uploads" ]; then
    ln -sfn -- "$live/wp-content/uploads" "$root/uploads" && ln -sfn -- "$root/uploads" wp-content/uploads
  fi
  # Several workers would share the file position of standard input, from which the router reads the list of connections.
  unset PHP_CLI_SERVER_WORKERS
  # Disable the opcode cache, which would serve old versions of pages for some seconds.
  run=(php -d opcache.enable=0 -S "127.0.0.1:$port" -t)
  guard=guarded
  if "${apart[@]}" true 2> /dev/null; then run=("${apart[@]}" "${run[@]}" "$VELMO_PAGES" "$root/router.php")
  elif [ "$EUID" = 0 ]; then say as-root; exit 0
  else
    guard=unguarded
    run+=("$folder" "$root/router.php")
  fi
  if [ "$7" != "$guard" ] && [ "$7" != unguarded ]; then say ask "$guard" "$account"; exit 0; fi
fi
if [ ${#run[@]} != 0 ]; then
  start "${run[@]}"
elif [ "$pages" ]; then
  # Other servers would serve the source of PHP pages, including passwords, to every account.
  say no-php; exit 0
elif command -v python3 > /dev/null && python3 -c '' 2> /dev/null; then
  start python3 -c "$5" "$port" "$folder"
elif command -v node > /dev/null; then
  start node -e "$6" "$port" "$folder"
else
  say no-server; exit 0
fi
for try in 1 2 3 4 5 6 7 8 9 10; do
  sleep 0.5
  server > /dev/null || break
  if answers; then say "port $port"; exit 0; fi
done
stop_server
say busy
