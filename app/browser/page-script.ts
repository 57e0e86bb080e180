/** Returns an expression that calls a page script (one function) with JSON arguments. */
export const scriptCall = (script: string, ...given: (boolean | number | object)[]) =>
  `(${script.trim().replace(/;$/, "")})(${given.map((value) => JSON.stringify(value)).join()})`;
