/** Splits the text around a slash command into the parts before and after it, and adds the missing spaces. */
export function aroundCommand({ args, commandPosition = 0 }: { args: string; commandPosition?: number }) {
  const position = Math.min(Math.max(0, commandPosition), args.length);
  const [before, after] = [args.slice(0, position), args.slice(position)];
  return {
    position,
    before: before && !/\s$/.test(before) ? `${before} ` : before,
    after: after && !/^\s/.test(after) ? ` ${after}` : after,
  };
}
