/** Returns a hue from 0 to 359 that is always the same for a name or id. */
export function nameHue(name: string): number {
  let hue = 0;
  for (let index = 0; index < name.length; index++) hue = (hue * 31 + name.charCodeAt(index)) % 360;
  return hue;
}

/** Returns the two gradient colours of an agent. As the `background` of an `Avatar`: `linear-gradient(140deg, from, to)`. */
export function agentGradient(id: string): { from: string; to: string } {
  const hue = nameHue(id);
  return { from: `oklch(52% 0.16 ${hue})`, to: `oklch(38% 0.13 ${(hue + 40) % 360})` };
}
