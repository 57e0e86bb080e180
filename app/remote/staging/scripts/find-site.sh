# Says which of some folders, the top one of them being $1, is a site of its own: the first that has a first page, is a program, or has all its
# pages in one folder, beside what they need. A second line says so where other sites lie beside it.
top=$1
shift
# An empty one only keeps visitors from the list of a folder.
has_page() {
  for name in index start home default; do
    for page in "$1/$name".ph* "$1/$name".*htm*; do [ ! -s "$page" ] || return 0; done
  done
  return 1
}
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
  case $only in
    */web/ | */html/ | */dist/ | */build/) ;;
    # The folder around one of these may be an account's home.
    */htdocs/ | */public_html/ | */httpdocs/ | */www/) [ "$1" = "$top" ] ;;
    *) return 1 ;;
  esac
}
for dir; do
  is_site "$dir" || has_one "$dir" || continue
  printf %s "$dir"
  for other in "${dir%/*}"/*/; do
    [ "${other%/}" = "$dir" ] || ! is_site "${other%/}" || { printf '\none of several'; break; }
  done
  exit
done
# Without any, what this account may not write in may be there for several accounts.
for dir; do
  if [ -d "$dir" ] && [ -w "$dir" ]; then printf %s "$dir"; exit; fi
done
printf %s "$top"
