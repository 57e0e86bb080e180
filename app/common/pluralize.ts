/** Returns "1 file", "2 files", "1 memory", "2 memories". */
export const pluralize = (number: number, one: string, more = `${one}s`): string => `${number} ${number === 1 ? one : more}`;
