# Notes which files of the copy were changed in the last $3 seconds: a program did so that the agent ran, and no page of the copy.
workplace
cd -- "$copy" && looks | comm -z -13 "$root/looks" - | names | sort -z > "$work/changed" &&
  list -newerct "-$3 seconds" -print0 | sort -z | comm -z -12 - "$work/changed" >> "$root/meant"
