import { defineQuery, useQuery } from "../../foundation/query-cache.ts";

type Formula = { tex: string; display: boolean };
const typesetter = defineQuery(async (_: typeof globalThis) => (await import("./typeset-math.tsx")).TypesetMath, {
  what: "the typesetter of formulas",
  everybodys: true,
});

/** A formula. KaTeX and its fonts are loaded with the first one. Until then, the source is shown. */
export function MathFormula(formula: Formula) {
  const { value: Typeset } = useQuery(typesetter, globalThis);
  return Typeset ? <Typeset {...formula} /> : <code>{formula.tex}</code>;
}
