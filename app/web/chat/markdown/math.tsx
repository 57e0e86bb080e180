import { type ComponentType, useEffect, useReducer } from "react";

type Formula = { tex: string; display: boolean };
let Typeset: ComponentType<Formula> | null = null;
let loading: Promise<void> | null = null;
const load = () =>
  (loading ??= import("./typeset-math.tsx").then(({ TypesetMath }) => {
    Typeset = TypesetMath;
  }));

/** A formula. The typesetter and its fonts are fetched with the first one; until then its source shows. */
export function MathFormula(formula: Formula) {
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!Typeset) load().then(drawAgain, () => {});
  }, []);
  return Typeset ? <Typeset {...formula} /> : <code>{formula.tex}</code>;
}
