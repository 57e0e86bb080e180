# Prints the settings of each folder's repository, and those in `.gitmodules`, which can make Git enter submodules. With "add" as $1, also
# prints the settings of all repositories below: `git add` turns them into submodules, and enters submodules. If settings can't be read,
# prints a section that isn't plain.
export GIT_NO_LAZY_FETCH=1 GIT_ALLOW_PROTOCOL=none GIT_CONFIG_PARAMETERS="'core.fsmonitor=false'"

# `--git-common-dir` isn't used: Git before 2.5 doesn't know this option, and some later versions print a wrong path in subfolders.
PRINT_CONFIG='cd -- "${1%/.git}" && repository=$(git rev-parse --git-dir) && cd -- "$repository" &&
  if [ -f commondir ]; then cat config; echo; cat -- "$(cat commondir)/config"; else cat config; fi && echo || echo "[unreadable]"'

command=$1
shift
for folder; do
  case $folder in "~" | "~/"*) folder=$HOME${folder#"~"} ;; esac
  (
    cd -- "$folder" && git rev-parse --git-dir > /dev/null || exit
    sh -c "$PRINT_CONFIG" sh .
    top=$(git rev-parse --show-toplevel) && cd -- "$top" || exit
    # If the file is missing, Git reads the staged or committed one.
    cat .gitmodules || git cat-file blob :.gitmodules || git cat-file blob HEAD:.gitmodules
    echo
    [ "$command" != add ] || find . -name .git -exec sh -c "$PRINT_CONFIG" sh {} \;
  ) 2> /dev/null
done
:
