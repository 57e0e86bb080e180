/** How many lines of a file were added and taken out; nothing for a change of another kind, such as a picture's. */
export function LineCounts({ additions, deletions }: { additions: number; deletions: number }) {
  if (additions + deletions === 0) return null;
  return (
    <span className="flex-none text-small tabular-nums">
      <span className="text-good">+{additions}</span> <span className="text-bad">−{deletions}</span>
    </span>
  );
}
