/** What calls a script that is one function, for a page to run. */
export const callOf = (script: string, ...given: (boolean | number | object)[]) =>
  `(${script.trim().replace(/;$/, "")})(${given.map((value) => JSON.stringify(value)).join()})`;
