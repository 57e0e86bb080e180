/** "Ada", "Ada and Ben", "Ada, Ben, and Cleo". The rules are loaded only here: a page that did so at its start would come 10 to 60 ms later. */
export const formatList = (names: string[]): string => new Intl.ListFormat("en").format(names);
