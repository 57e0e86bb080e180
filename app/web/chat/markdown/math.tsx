import { defineAnswer, useAnswer } from "../../foundation/answers.ts";

type Formula = { tex: string; display: boolean };
const typesetter = defineAnswer(async (_: typeof globalThis) => (await import("./typeset-math.tsx")).TypesetMath, {
  what: "the typesetter of formulas",
  everybodys: true,
});

/** A formula. The typesetter and its fonts are fetched with the first one; until then its source shows. */
export function MathFormula(formula: Formula) {
  const { value: Typeset } = useAnswer(typesetter, globalThis);
  return Typeset ? <Typeset {...formula} /> : <code>{formula.tex}</code>;
}
