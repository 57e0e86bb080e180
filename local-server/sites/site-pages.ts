import { TEST_MENU } from "../test-menu.ts";

type Page = { title: string; body: string };

/** The public pages of a server that a person runs for themselves, where the studio ships none of its own. */
export const SITE_PAGES: Record<string, Page> = {
  about: {
    title: "About Velmo Test",
    body: `<p>Velmo makes what you describe, as files you can open, change and ship. Velmo Test is the same application with a server of its own: this one. It runs on your computer, starts and stops with the application, and keeps its accounts, chats and files there.</p>
      <p>Nothing of that leaves the computer until you turn on AI. Then what you write to it, and the files you attach, go to OpenRouter and the model it chooses.</p>`,
  },
  models: {
    title: "Models",
    body: `<p>Velmo Test has no models of its own. Once you turn on AI, it asks OpenRouter, which chooses a model for each request. Your OpenRouter account pays for it.</p>
      <p>To turn on AI, copy your OpenRouter key, then choose Use OpenRouter Key from Clipboard… in ${TEST_MENU}.</p>`,
  },
  support: {
    title: "Support",
    body: `<p>Velmo Test looks after itself; these are the things people ask.</p>
      <p><strong>Where is my confirmation email?</strong> This server sends none. Its code and link are in the server’s log: choose Open Server Log Folder in ${TEST_MENU}.</p>
      <p><strong>How do I turn on AI?</strong> Copy your OpenRouter key, then choose Use OpenRouter Key from Clipboard… in ${TEST_MENU}.</p>
      <p><strong>Something hangs.</strong> Choose Restart Built-in Server in ${TEST_MENU}. Nothing is lost.</p>`,
  },
};
