/** Where a slash command stood among the words that came with it: those before it and those after it, set apart by spaces. */
export function aroundCommand({ args, commandPosition = 0 }: { args: string; commandPosition?: number }) {
  const position = Math.min(Math.max(0, commandPosition), args.length);
  const [before, after] = [args.slice(0, position), args.slice(position)];
  return {
    position,
    before: before && !/\s$/.test(before) ? `${before} ` : before,
    after: after && !/^\s/.test(after) ? ` ${after}` : after,
  };
}
