let text = "";

/** One clipboard for shell and pages: pages report what they copy, and what the shell writes is given to Chromium's. */
export const clipboard = {
  readText: async () => text,
  async writeText(value: string) {
    text = value;
    copying.toPages(value);
  },
  async clear() {
    await clipboard.writeText("");
  },
};

export const copying = {
  fromPage(value: string) {
    text = value;
  },
  /** `web-contents.ts` fills it in. */
  toPages: (_value: string): void => {},
};
