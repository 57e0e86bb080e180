# Prints the state of the deploy with the path prefix $3, after its connection was lost.
exec 9>> "$root/lock"
if ! lock 0; then say going
elif [ -f "$3.done" ]; then say "done"; cat "$3.done"
elif [ -f "$3.made" ]; then say stopped
else say unbegun
fi
