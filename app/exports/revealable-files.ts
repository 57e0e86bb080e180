/** Paths of the files that the person saved since the start. A page may only reveal these in their folder. */
export const savedFiles = new Set<string>();
