/** Ignores the second click of a double click. For buttons whose action may move another button under the pointer. */
export const ignoreDoubleClick =
  (work: () => unknown) =>
  ({ detail }: { detail: number }) => {
    if (detail <= 1) work();
  };
