/*
 * Renders the guided path from signing in to a first call from code. Five timed steps come first,
 * built by the local step helper, and then two untimed sections built by the shared section
 * helper. Commands appear in pairs for macOS or Linux and for Windows PowerShell, because the two
 * set variables and call curl differently. Token figures come from PRICES, so they agree with the
 * billing texts on the other pages.
 */
import { codeBlock } from "../code.ts";
import { html, type Markup } from "../html.ts";
import { section } from "../page.ts";
import * as examples from "./examples.ts";
import { type Place, PRICES, table } from "./frame.ts";

/**
 * Used in place of section because a step shows its minutes under the heading. The number in the
 * name is plain text and not counted, so inserting a step means renumbering the later ones by
 * hand, along with the sentences that mention them.
 */
const step = (name: string, minutes: number, content: Markup, id: string) =>
  html`<section class="row" id="${id}"><div class="name"><h2>${name}</h2><p>${minutes} min</p></div><div>${content}</div></section>\n`;

/** How to set the API key in a terminal, for each operating system. */
export const setKey = () =>
  html`<div class="pair">${codeBlock("bash", 'export VELMO_API_KEY="your key"', "macOS / Linux")}${codeBlock("powershell", '$env:VELMO_API_KEY = "your key"', "Windows PowerShell")}</div>`;

/**
 * The minutes add up to 2 + 1 + 1 + 2 + 3 = 9, which has to stay within the ten that the heading
 * promises. The id "key" is the target of KEY_STEP, to which the header and footer of every
 * documentation page link, so renaming it breaks them all. The trouble table sends readers to
 * steps 3, 4 and 5 by number, and the opening hint links to "#code". In the last list,
 * "#streaming" and "#tools" follow the prefix in up, so they open sections of the first page and
 * not of this one.
 */
export const quickstart = ({ site, up, api }: Place) => html`<p class="eyebrow">Quickstart · Velmo for Startups</p>
<h1>Your first API call in 10 minutes</h1>
<p class="lede">Make a key, check it, and get a reply from Velmo in your terminal. Then do the same from your code.</p>
<p class="aside">Do you use an OpenAI or Anthropic SDK already? Go to <a href="#code">step 5</a>.</p>
<div class="rows">
${step(
  "1. Sign in",
  2,
  html`<p>Open the Velmo app on your computer and sign in. Any account can call the API. The Free plan holds ${PRICES.free} tokens a month, enough for about ${PRICES.freeCalls} short calls.</p>`,
  "sign-in",
)}
${step(
  "2. Make an API key",
  1,
  html`<p>In the app, press your picture at the bottom left, choose “Profile” and go to “API keys”. Name the key after where it will run, press “Create key” and copy it at once: it is shown only this time.</p>`,
  "key",
)}
${step(
  "3. Put the key in your environment",
  1,
  html`${setKey()}
<p class="hint">In a project, keep it in an environment file that version control leaves out.</p>`,
  "environment",
)}
${step(
  "4. Check the key, then call a model",
  2,
  html`<p>List the models. This costs no tokens, and <code>velmo/pro</code> should be among them.</p>
${codeBlock("bash", examples.listModels(api), "macOS / Linux")}
${codeBlock("powershell", examples.listModelsOnWindows(api), "Windows PowerShell")}
<p>Now ask something. The reply is at <code>choices[0].message.content</code>.</p>
${codeBlock("bash", examples.firstCall(api), "macOS / Linux")}
${codeBlock("powershell", examples.firstCallOnWindows(api), "Windows PowerShell")}`,
  "call",
)}
${step(
  "5. Call it from your code",
  3,
  html`<p>Use the OpenAI client and change its base address.</p>
${codeBlock("python", examples.openaiPython(api), "Python")}
${codeBlock("javascript", examples.openaiNode(api), "Node")}
<p class="hint">With an Anthropic client, the base address is <code>${site.home}/api</code>.</p>`,
  "code",
)}
${section(
  "If something goes wrong",
  table(
    ["You see", "Why", "What to do"],
    [
      [
        html`<strong>401</strong> Missing API key`,
        "The variable is empty in this terminal.",
        "Do step 3 again, in the same window.",
      ],
      [
        html`<strong>401</strong> Invalid API key`,
        "Part of the key is missing, or it holds quotes or spaces.",
        "Copy the whole key, or make a new one.",
      ],
      [
        html`<strong>404</strong> No model is called …`,
        "The name comes from another provider.",
        "Take one from the list in step 4.",
      ],
      [html`<strong>404</strong> Not part of the API`, "The base address is wrong.", "Compare it with step 5."],
      [html`<strong>402</strong>`, "The plan’s tokens are used up.", "Upgrade, buy a top-up or wait for next month."],
      [
        html`PowerShell refuses <code>-H</code>`,
        html`There, <code>curl</code> is another command.`,
        html`Write <code>curl.exe</code>.`,
      ],
    ],
  ),
  "trouble",
)}
${section(
  "Next",
  html`<ul class="next">${Object.entries({
    "samples/support-triage/": ["Support inbox triage", "A complete sample to download and run"],
    "reference/": ["Reference", "Every endpoint, field and error"],
    "#streaming": ["Streaming", "Show a reply while it is written"],
    "#tools": ["Tools and images", "Let the model call your functions and see pictures"],
  }).map(([to, [name, about]]) => html`<li><a href="${up}${to}"><strong>${name}</strong><span>${about}</span></a></li>`)}</ul>`,
  "next",
)}
</div>`;
