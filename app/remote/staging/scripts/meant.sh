# Notes which files of the copy were changed in the last $3 seconds: a program did so that the agent ran, and no page of the copy.
cd -- "$copy" && looks -newerct "-$3 seconds" | comm -z -13 "$root/looks" - | names >> "$root/meant"
