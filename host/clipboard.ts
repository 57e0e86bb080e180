let text = "";

/** One clipboard for shell and pages. On a screen it is the desktop's, which Chromium reads and writes; else it lives here. */
export const clipboard = {
  readText: async () => (await copying.fromDesktop()) ?? text,
  async writeText(value: string) {
    text = value;
    copying.toPages(value);
  },
  async clear() {
    await clipboard.writeText("");
  },
};

export const copying = {
  /** `page-clipboards.ts` fills it in. */
  paste: async (_page: object): Promise<void> => {},
  fromPage(value: string) {
    text = value;
  },
  /** `desktop-clipboard.ts` fills both in. */
  toPages: (_value: string): void => {},
  fromDesktop: async (): Promise<string | null> => null,
};
