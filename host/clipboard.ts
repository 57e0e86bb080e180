let text = "";

/**
 * The clipboard of the application and its pages. With a screen, it is synchronised with the desktop's clipboard through Chromium. Without
 * one, it exists only in this process.
 */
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
  /** Assigned by `page-clipboards.ts`. */
  paste: async (_page: object): Promise<void> => {},
  fromPage(value: string) {
    text = value;
  },
  /** Both are assigned by `desktop-clipboard.ts`. */
  toPages: (_value: string): void => {},
  fromDesktop: async (): Promise<string | null> => null,
};
