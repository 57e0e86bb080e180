# Collects information about a server. Read-only: lists folders, prints versions and a few lines of known files, never the content of .env
# or key files. "$1" is the project folder, or empty.
exec 2>/dev/null
has() { command -v "$1" >/dev/null 2>&1; }
section() { printf '\n## %s\n' "$1"; }
T=; has timeout && T='timeout 6'
start=$PWD
cd "$HOME" || cd /

bare_urls() { sed -E 's#//[^/@[:space:]]+@#//***@#g'; }
mask() {
  bare_urls | sed -E \
    -e 's/([Bb]earer|[Bb]asic|[Tt]oken)[[:space:]]+[A-Za-z0-9._~+\/=-]{8,}/\1 ***/g' \
    -e 's/((pass|password|pwd|passwd|token|secret|api[_-]?key|access[_-]?key|auth|authorization|bearer|cookie|session)[=:" ]+)[^[:space:]&"]+/\1***/Ig' |
    cut -c1-220
}

section 'System'
echo "signed in as: $(id | cut -c1-120)"
echo "host: $(hostname)"
uname -a | cut -c1-160
[ -r /etc/os-release ] && (. /etc/os-release; echo "os: $PRETTY_NAME")
echo "home: $HOME"
echo "starts in: $start"
df -h "$HOME" | tail -n 1
has free && free -m | sed -n 2p

section 'Tools'
for tool in git node npm pnpm yarn bun php composer wp python3 pip3 ruby go cargo java docker mysql psql redis-cli nginx apache2 httpd; do
  has "$tool" || continue
  query=--version
  [ "$tool" = go ] && query=version
  echo "$tool: $($T "$tool" "$query" 2>&1 </dev/null | grep -v '^Picked up' | head -n 1 | cut -c1-80)"
done

section 'Project folders'
candidates=$(
  {
    [ -n "$1" ] && printf '%s\n' "$1"
    printf '%s\n' "$HOME" "$HOME/public_html" "$HOME/htdocs" "$HOME/www" "$HOME/app" "$HOME/site" \
      "$HOME"/domains/*/public_html "$HOME"/sites/* /var/www /var/www/* /srv/* /opt/*
  } | awk '!seen[$0]++'
)
# Prints the keys of an object in a JSON file, each after a space.
keys() { sed -n "/\"$2\"[[:space:]]*:/,/}/p" "$1" | sed 1d | grep -oE '"[^"]+"[[:space:]]*:' | tr -d '": \t' | head -n "$3" | sed 's/^/ /' | tr -d '\n'; echo; }
printf '%s\n' "$candidates" | {
  reported=0
  while IFS= read -r dir; do
    [ -d "$dir" ] || continue
    [ "$reported" -lt 8 ] || break
    reported=$((reported + 1))
    printf '\n### %s\n' "$dir"
    ls -A "$dir" | head -n 40 | tr '\n' ' ' | cut -c1-500
    present=
    for name in wp-config.php wp-content artisan composer.json package.json pnpm-lock.yaml yarn.lock package-lock.json tsconfig.json \
      next.config.js nuxt.config.ts astro.config.mjs vite.config.ts requirements.txt pyproject.toml manage.py Gemfile go.mod Cargo.toml \
      Dockerfile docker-compose.yml compose.yaml ecosystem.config.js Procfile Makefile wrangler.toml vercel.json netlify.toml web.config \
      php.ini .user.ini .git .github .htaccess nginx.conf README.md index.php index.html .env; do
      [ -e "$dir/$name" ] && present="$present $name"
    done
    [ -n "$present" ] && echo "has:$present"
    if [ -f "$dir/wp-includes/version.php" ]; then
      echo "WordPress $(grep -m 1 'wp_version =' "$dir/wp-includes/version.php" | cut -d "'" -f 2)"
    fi
    if [ -f "$dir/package.json" ]; then
      echo 'package.json:'
      grep -E '"(name|version|packageManager)"[[:space:]]*:' "$dir/package.json" | head -n 3 | mask
      sed -n '/"scripts"/,/}/p' "$dir/package.json" | head -n 14 | mask
      printf 'dependencies:'
      keys "$dir/package.json" dependencies 25
    fi
    if [ -f "$dir/composer.json" ]; then
      printf 'composer requires:'
      keys "$dir/composer.json" require 20
    fi
    if [ -f "$dir/requirements.txt" ]; then
      echo "requirements:$(grep -vE '^[[:space:]]*(#|$)' "$dir/requirements.txt" | cut -d = -f 1 | bare_urls | head -n 20 | sed 's/^/ /' | tr -d '\n')"
    fi
    if [ -d "$dir/wp-content/plugins" ]; then
      echo "wordpress plugins: $(ls "$dir/wp-content/plugins" | head -n 30 | tr '\n' ' ')"
      echo "wordpress themes: $(ls "$dir/wp-content/themes" | head -n 10 | tr '\n' ' ')"
    fi
    if [ -d "$dir/.git" ] && has git; then
      echo 'git:'
      $T git -c core.fsmonitor=false -C "$dir" status -sb | head -n 6
      git -C "$dir" log --oneline -n 5 | cat
      git -C "$dir" remote -v | head -n 2 | bare_urls
    fi
  done
}

section 'Site addresses (suggestions only: ask the user which is theirs)'
# Prints the site URL from the configuration of WordPress.
wordpress_home() { sed -nE "s/.*define\([[:space:]]*['\"]WP_(HOME|SITEURL)['\"][[:space:]]*,[[:space:]]*['\"]([^'\"]+)['\"].*/\2/p" "$1" | head -n "$2" | bare_urls; }
for dir in "$HOME"/domains/*/; do
  [ -d "$dir" ] && echo "https://$(basename "$dir")  (a folder in domains/)"
done | head -n 30
for domain in "$HOME"/domains/*/; do
  [ -d "${domain}public_html" ] || continue
  name=$(basename "$domain")
  for dir in "${domain}public_html"/*/; do
    [ -d "$dir" ] || continue
    sub=$(basename "$dir" | tr 'A-Z_' 'a-z-')
    case "$sub" in
      wp-* | cgi-bin | assets | images | img | css | js | static | vendor | node_modules | uploads | tmp | cache | logs | backup*) continue ;;
      '' | *[!a-z0-9-]* | -* | *-) continue ;;
    esac
    for file in index.php index.html index.htm wp-config.php artisan public/index.php package.json server.js app.js .htaccess \
      dist/index.html build/index.html; do
      [ -f "$dir$file" ] || continue
      echo "https://$sub.$name  (a folder in domains/$name/public_html/, probably that subdomain)"
      break
    done
    [ -f "${dir}wp-config.php" ] && wordpress_home "${dir}wp-config.php" 1
  done
done | head -n 40
printf '%s\n' "$candidates" | while IFS= read -r dir; do
  [ -f "$dir/wp-config.php" ] && wordpress_home "$dir/wp-config.php" 2
done
for file in /etc/nginx/sites-enabled/* /etc/nginx/conf.d/*.conf /etc/apache2/sites-enabled/*; do
  [ -f "$file" ] && [ -r "$file" ] && grep -iE '^[[:space:]]*(server_name|ServerName|ServerAlias)[[:space:]]' "$file"
done | cut -d ';' -f 1 | tr -s ' \t' ' ' | cut -c1-120 | head -n 10

section 'Web server'
for file in /etc/nginx/sites-enabled/* /etc/nginx/conf.d/*.conf /etc/apache2/sites-enabled/* /etc/httpd/conf.d/*.conf \
  /usr/local/lsws/conf/vhosts/*/vhost.conf; do
  [ -f "$file" ] && [ -r "$file" ] || continue
  echo "$file:"
  # `mask` would take "proxy_pass" for a password.
  grep -iE '^[[:space:]]*(server_name|root|proxy_pass|listen|ServerName|DocumentRoot|ProxyPass|vhRoot|docRoot)[[:space:]]' "$file" |
    head -n 8 | bare_urls | sed 's/[?].*//' | cut -c1-220
done | head -n 60
for file in "$HOME/.htaccess" "$HOME/public_html/.htaccess"; do
  [ -r "$file" ] && echo "$file: present ($(wc -l <"$file" | tr -d ' ') lines)"
done

section 'Recent log lines (last few, secrets masked)'
for file in "$HOME"/logs/*error*.log "$HOME"/logs/*.log "$HOME/public_html/error_log" "$HOME/public_html/wp-content/debug.log" \
  "$HOME"/domains/*/logs/*error*.log "$HOME"/domains/*/public_html/error_log \
  /var/log/nginx/error.log /var/log/apache2/error.log /var/log/httpd/error_log /var/log/php*-fpm.log; do
  [ -f "$file" ] && [ -r "$file" ] && [ -s "$file" ] && printf '%s\n' "$file"
done | awk '!seen[$0]++' | head -n 3 | while IFS= read -r file; do
  echo "$file:"
  tail -n 8 "$file" | mask
done
printf '%s\n' "$candidates" | while IFS= read -r dir; do
  for file in storage/logs/laravel.log npm-debug.log logs/error.log; do
    [ -f "$dir/$file" ] && [ -r "$dir/$file" ] && [ -s "$dir/$file" ] || continue
    echo "$dir/$file:"
    tail -n 6 "$dir/$file" | mask
  done
done | head -n 40

section 'Running'
has systemctl && systemctl list-units --type=service --state=running --no-legend | head -n 25 | cut -c1-90
has docker && $T docker ps --format '{{.Names}}  {{.Image}}  {{.Status}}' | head -n 15
ps -eo comm= | sort | uniq -c | sort -rn | head -n 12
has ss && ss -ltn | head -n 15
true
