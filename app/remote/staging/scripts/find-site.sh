# Says which of some folders is a site of its own: the first that has a first page or is a program. The top one of them is $1, which may
# also have all its pages in one folder, beside what they need.
top=$1
shift
has_page() { [ -f "$1/index.php" ] || [ -f "$1/index.html" ] || [ -f "$1/index.htm" ]; }
# Below a program, a file named like a first page may be its template.
is_program() {
  for file in .git composer.json package.json requirements.txt pyproject.toml manage.py Gemfile go.mod; do [ ! -e "$1/$file" ] || return 0; done
  return 1
}
is_site() { has_page "$1" || has_page "$1/public" || is_program "$1"; }
has_one() {
  only=
  for folder in "$1"/*/; do
    is_site "${folder%/}" || continue
    [ ! "$only" ] || return 1
    only=$folder
  done
  case $only in */web/ | */htdocs/ | */public_html/ | */httpdocs/ | */html/ | */www/ | */dist/ | */build/) ;; *) return 1 ;; esac
}
for dir; do
  if is_site "$dir" || { [ "$dir" = "$top" ] && has_one "$dir"; }; then printf %s "$dir"; exit; fi
done
# Without any, what this account may not write in may be there for several accounts.
for dir; do
  if [ -d "$dir" ] && [ -w "$dir" ]; then printf %s "$dir"; exit; fi
done
printf %s "$top"
