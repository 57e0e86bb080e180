# Prints the settings of each folder's repository and of its submodules, in which Git runs programs, too. If settings can't be read, prints a
# section that isn't plain.
export GIT_NO_LAZY_FETCH=1 GIT_ALLOW_PROTOCOL=none

# `--git-common-dir` isn't used: Git before 2.5 doesn't know this option, and some later versions print a wrong path in subfolders.
print_config() {
  if [ -f commondir ]; then
    cat config
    echo
    cat -- "$(cat commondir)/config"
  else
    cat config
  fi && echo
}

print_settings() (
  cd -- "$1" && repository=$(git rev-parse --git-dir) || exit
  (cd -- "$repository" && print_config) || echo '[unreadable]'
  top=$(git rev-parse --show-toplevel) && cd -- "$top" || exit
  git -c core.fsmonitor=false ls-files --stage | sed -n 's/^160000 .* 0	//p' | while IFS= read -r submodule; do
    case $submodule in
      '"'*) echo '[unreadable]' ;;
      *) [ ! -e "$submodule/.git" ] || print_settings "$submodule" ;;
    esac
  done
)

for folder; do
  case $folder in "~" | "~/"*) folder=$HOME${folder#"~"} ;; esac
  print_settings "$folder" 2>/dev/null
done
:
