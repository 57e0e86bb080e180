/** For a button whose press may move another one under the pointer: the second half of a double click does nothing. */
export const ignoreDoubleClick =
  (work: () => unknown) =>
  ({ detail }: { detail: number }) => {
    if (detail <= 1) work();
  };
