/*
 * Holds the texts of the server's public pages, keyed by path without a leading slash, such as
 * `startups/api-docs`. Each entry pairs a title with a fragment of HTML, which needs a page put
 * around it before a browser gets it. The name of the menu comes from TEST_MENU and is filled in
 * once, when this module loads, so the instructions in several texts follow a change of that name
 * together.
 */
import { TEST_MENU } from "../test-menu.ts";

/**
 * The `body` is markup: a literal `<` or `&` in it has to be written as an entity, while links and
 * emphasis are plain tags. A path that isn't a key of SITE_PAGES gives undefined, so whoever looks
 * one up has to handle that case.
 */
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
  startups: {
    title: "Velmo for Startups",
    body: `<p>Founders apply in a few minutes, and whoever runs this server decides. Accepted startups get a dashboard and a key, with which their own products call Velmo’s models.</p>
      <p><a href="/startups/signup">Register your startup</a> or <a href="/startups/signin">sign in</a>.</p>`,
  },
  "startups/api-docs": {
    title: "The Velmo API",
    body: `<p>Accepted startups call it with their key, which the API tab of the <a href="/startups/dashboard?tab=api">dashboard</a> makes.</p>
      <p><strong>Header.</strong> <code>Authorization: Bearer</code> and the key.</p>
      <p><strong>POST /v1/chat/completions</strong> takes <code>model</code> and <code>messages</code>, and answers a chat completion. With <code>stream</code> it comes piece by piece.</p>
      <p><strong>GET /v1/models</strong> lists the models. The name <code>velmo</code> means the first one.</p>
      <p><strong>Limits.</strong> The API tab shows yours. Too many requests are answered with 429, used up tokens with 402, a wrong key with 401.</p>`,
  },
};
