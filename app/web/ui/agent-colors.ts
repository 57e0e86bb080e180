/** A hue that always belongs to the same name or id, 0 to 359. */
export function nameHue(name: string): number {
  let hue = 0;
  for (let index = 0; index < name.length; index++) hue = (hue * 31 + name.charCodeAt(index)) % 360;
  return hue;
}

/** The two colours of an agent's card and dot, as `background` for an `Avatar` too: `linear-gradient(140deg, from, to)`. */
export function agentGradient(id: string): { from: string; to: string } {
  const hue = nameHue(id);
  return { from: `oklch(52% 0.16 ${hue})`, to: `oklch(38% 0.13 ${(hue + 40) % 360})` };
}
