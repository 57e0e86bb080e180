import { webContents } from "./web-contents.ts";

let text = "";

/** One clipboard for shell and pages: pages report what they copy, and what the shell writes is given to Chromium's. */
export const clipboard = {
  readText: async () => text,
  async writeText(value: string) {
    text = value;
    const page = webContents.getAllWebContents()[0];
    const write = `navigator.clipboard.writeText(${JSON.stringify(value)}).catch(() => {})`;
    void page?.runIn("", "velmo-host", write, true).catch(() => {});
  },
  async clear() {
    await clipboard.writeText("");
  },
  copied(value: string) {
    text = value;
  },
};
