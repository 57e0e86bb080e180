# Serves the copy on the port $3 of the server's own address, unless it is served already. $4, $5 and $6 are what PHP, Python and
# Node run for it, and $7 is "yes" where the person lets pages run that could change the live site. Every account of the server can ask
# there, so a file is handed out only when all of them may read it, or when it is part of a page and the web server may read it through
# its group; and never one that no web server should hand out. Where the live site lies in a folder that is closed to others, they may
# read nothing of it, and get only what is part of a page.
port=$3
# A site may have its pages in a folder of their own, and its address leads there.
for pages in . public web htdocs public_html httpdocs html www dist build .; do [ -z "$(ls -- "$copy/$pages"/index.{php,html,htm} 2> /dev/null)" ] || break; done
[ -d "$live" ] || stop 6 "$live is not on the server any more."
cd -- "$copy" || stop 6 "The staging copy is not on the server any more."
site=$(realpath -- "$live") folder=$(realpath -m -- "$copy/$pages")
export VELMO_COPY=$copy VELMO_PAGES=${folder/#"$(pwd -P)"/"$site"} VELMO_OPEN=44
up=$VELMO_PAGES
while [ "$up" ]; do
  [ ! -d "$up" ] || [ $((8#$(stat -c %a -- "$up") & 1)) != 0 ] || VELMO_OPEN=40
  up=${up%/*}
done
export VELMO_HIDDEN='(^|/)\.|~$|\.(sqlite3?|db3?|mdb|sql|bak|old|orig|swp|log|ini|conf|cfg|ya?ml|toml|env|inc|phtml|pem|key|py|rb|pl|sh)(\.(gz|bz2|xz|zip|\d+)|-(journal|wal|shm))?$'
export VELMO_SHOWN='\.(html?|css|m?js|svg|png|jpe?g|gif|webp|avif|ico|woff2?|ttf|otf|mp[34]|webm)$'
# Runs a program in the copy $1. It can write there and in the other folders before "--", nowhere else, and has no rights to change that.
READ_ONLY='copy=$1
declare -A mounted
while read -r _ _ _ _ place options _; do mounted[$(printf %b "$place")]=$options; done < <(cat /proc/self/mountinfo)
# Without it, no program can give up its rights.
mounted[/proc]=
while [ "$1" != -- ]; do
  mount --rbind -- "$1" "$1" || exit 1
  mounted[$1]=
  shift
done
shift
for place in "${!mounted[@]}"; do
  # What no path leads to can stay as it is.
  [ ! "${mounted[$place]}" ] || mount -o "remount,bind,ro${mounted[$place]#r?}" none "$place" 2> /dev/null || [ ! -e "$place" ] || exit 1
done
cd -- "$copy" && exec "$@"'
# Runs it where the copy in $1 has the place of the live site $2, so that pages find what lies beside it, and each other by its path. They see
# nothing else of the folder $3 around the copy.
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
# One that was started earlier may hand out more, or other pages, or run none.
if pid=$(server); then
  if { [ ! "$pages" ] || grep -q router.php "/proc/$pid/cmdline"; } && [ "/proc/$pid/fd/1" -ef "$root/runs" ] && [ "$(grep -czxF -e "VELMO_HIDDEN=$VELMO_HIDDEN" -e "VELMO_OPEN=$VELMO_OPEN" -e "VELMO_PAGES=$VELMO_PAGES" "/proc/$pid/environ")" = 3 ]; then say "port $(cat "$root/port")"; exit 0; fi
  stop_server
fi
if answers; then say busy; exit 0; fi
start() {
  # The router prints when pages run.
  begin_runs
  nohup "$@" >> "$root/runs" 2> "$root/server.log" < /dev/null &
  printf %s $! > "$root/server.pid"
  printf %s "$port" > "$root/port"
}
run=()
if command -v php > /dev/null; then
  printf %s "$4" > "$root/router.php"
  # Pages do as they like, and so do programs that they start: they write in the copy, and where programs keep what is temporary.
  open=("$(realpath -- "$copy")")
  for place in /tmp /var/tmp /dev/shm "$(php -r 'echo preg_replace("/.*;/", "", session_save_path());' 2> /dev/null)"; do
    place=$(realpath -e -- "$place" 2> /dev/null) && [ -d "$place" ] || continue
    [[ $site/ == "${place%/}"/* || $place/ == "$site"/* ]] || open+=("$place")
  done
  around=$root
  # It sees nothing of root's home.
  [ "$EUID" != 0 ] || around=${root%/.velmo/staging/*}
  apart=(bash -c "$READ_ONLY" velmo-staging "${open[@]}" -- bash -c "$IN_PLACE" velmo-staging "$root" "$site" "$around")
  if [ "$EUID" = 0 ]; then
    for account in "$(stat -c %U -- "$live")" www-data apache nginx http nobody; do [ "$account" = root ] || ! id "$account" || break; done > /dev/null 2>&1
    apart=(unshare --mount "${apart[@]}" setpriv --reuid="$(id -u "$account")" --regid="$(id -g "$account")" --init-groups --no-new-privs)
    # That account's other programs write everywhere, so where the server can, it keeps pages from reaching through them.
    own=(unshare --user --map-user="$(id -u "$account")" --map-group="$(id -g "$account")")
    ! "${apart[@]}" "${own[@]}" true 2> /dev/null || apart+=("${own[@]}")
  else
    apart=(unshare --user --map-root-user --mount "${apart[@]}" unshare --user --map-user="$EUID" --map-group="$(id -g)")
    # There, a page can't tell root's connections from those of others, and some servers make all of them as root.
    ! grep -q "^Uid:[[:space:]]*0[[:space:]]" "/proc/$PPID/status" 2> /dev/null || apart=(false)
  fi
  # The link to the live uploads would lead to itself there.
  if [ "$(readlink -- wp-content/uploads)" = "$live/wp-content/uploads" ]; then
    ln -sfn -- "$live/wp-content/uploads" "$root/uploads" && ln -sfn -- "$root/uploads" wp-content/uploads
  fi
  # It would go on with the old version of a page for some seconds after a change.
  run=(php -d opcache.enable=0 -S "127.0.0.1:$port" -t)
  if "${apart[@]}" true 2> /dev/null; then run=("${apart[@]}" "${run[@]}" "$VELMO_PAGES" "$root/router.php")
  elif [ "$EUID" != 0 ] && [ "$7" = yes ]; then run+=("$folder" "$root/router.php")
  else
    # A page may come into the copy at any time.
    run=()
    if [ "$pages" ] || ! { command -v python3 || command -v node; } > /dev/null; then
      [ "$EUID" = 0 ] && say as-root || say unguarded
      exit 0
    fi
  fi
fi
if [ ${#run[@]} != 0 ]; then
  start "${run[@]}"
elif [ "$pages" ]; then
  # Any other server would hand out their source, passwords included, to every account here.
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
