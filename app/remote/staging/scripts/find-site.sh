# Prints the first of the given folders that is the root of a site. $1 is their common parent. A site has an index page, is a program, or
# has all pages in one subfolder. Prints a second line if other sites are beside it.
top=$1
shift
# Ignore empty index pages: they only prevent a folder listing.
has_page() {
  for name in index start home default; do
    for page in "$1/$name".ph* "$1/$name".*htm*; do [ ! -s "$page" ] || return 0; done
  done
  return 1
}
# In a program, a file named like an index page may be a template.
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
    # The parent of these folders may be the home of an account.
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
# No site found: take the first writable folder. Others may be shared by several accounts.
for dir; do
  if [ -d "$dir" ] && [ -w "$dir" ]; then printf %s "$dir"; exit; fi
done
printf %s "$top"
