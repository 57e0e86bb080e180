/*
 * Builds the public page on which founders learn about the startup programme and go on to
 * register. The texts stand in tables of title and text, which are turned into lists, and the
 * questions are used twice: as visible entries and as structured data for search engines. The page
 * works without its script. The script only changes links that are marked for it, to the dashboard
 * for visitors with a stored session and to the phone version of the guide on small screens.
 */
import { type Deployment, headTag, structuredData } from "./deployment.ts";
import { html, Markup } from "./html.ts";
import { GUIDES, inlineScript, sitePage } from "./page.ts";
import { faqData, organization, website } from "./studio-page.ts";

/**
 * The keys are the headings, shown in the order written here. A key that looks like a whole number
 * would break that order, since JavaScript lists such keys first. The table is exported, so a
 * change of wording can reach beyond this page.
 */
export const GETS = {
  "A startup dashboard": "See where your application stands, and manage your key and its limits in one place.",
  "API access": "Call the Velmo models from your own product, with a key of your startup’s own.",
  "The Velmo models": "Velmo for general work, and Velmo Tulm for security.",
  "Finished work, not a transcript": "Use Velmo yourself for the documents, sites and tools that a young company needs.",
  "One account everywhere": "The account you register with works on the web, on your computer and on your phone.",
  "Support from the team": "Write to us, and somebody who knows the programme answers.",
};
/**
 * The order matters: the list numbers its entries with a CSS counter, so the third entry gets a 3
 * although no number stands in the text. A step put in between renumbers those after it.
 */
export const STEPS = {
  "Sign in or create your Velmo account": "Use the address at which we can reach you about your application.",
  "Fill in the application":
    "Tell us who you are, what you are building and what you want to use Velmo for. It takes a few minutes.",
  "Get reviewed by the Velmo team": "Somebody reads each application. Your dashboard shows the decision.",
  "Start building": "Once you are accepted, make your API key in the dashboard and call the models.",
};
/**
 * Each answer appears both on the page and in the structured data, so it has to be plain text that
 * makes sense without markup or links.
 */
const QUESTIONS = {
  "Who can apply?": "Founders of a company that is building a product, at any stage.",
  "Does my startup have to be registered as a company?": "No. Tell us in the application how far you are.",
  "What does it cost?": "Applying is free. Your dashboard shows how many tokens your startup has.",
  "How do I follow my application?":
    "Sign in to your startup dashboard. It shows whether your application is being read, accepted or turned down.",
  "Can I change my application?": "Until it is decided, you can read and correct it from your dashboard.",
  "How do I get an API key?":
    "Accepted startups make one in the dashboard, under API. It is shown once, so keep it somewhere safe.",
  "Which limits does the key have?": "Your dashboard shows them, with what you have used.",
  "Do I need a separate account?": "No. Your Velmo account is your startup account too.",
};

/**
 * This is fixed text, so it is made once when the module loads. The browser's own marker of
 * `summary` is hidden, and `::after` shows a plus or, when the entry is open, a minus instead. On
 * narrow screens the first link of the top navigation is hidden, whichever that is, so the order
 * of the links in `header` matters.
 */
const STYLE = new Markup(`<style>
.gets { display: grid; grid-template-columns: 1fr 1fr; gap: 32px 24px; list-style: none; } .gets h3, .steps h3 { font-size: 16px; line-height: 26px; } .gets p, .steps p { color: var(--ink-soft); font-size: 15px; line-height: 24px; }
.steps { list-style: none; counter-reset: step; } .steps li { position: relative; padding: 0 0 28px 48px; counter-increment: step; }
.steps li::before { content: counter(step); position: absolute; left: 0; width: 28px; height: 28px; border: 1px solid var(--line-strong); border-radius: 50%; font-size: 13px; line-height: 26px; text-align: center; }
details { border-top: 1px solid var(--line); } summary { display: flex; justify-content: space-between; gap: 16px; padding: 16px 0; font-weight: 600; cursor: pointer; list-style: none; } summary::-webkit-details-marker { display: none; }
summary::after { content: "+"; color: var(--ink-soft); font-weight: 400; } details[open] summary::after { content: "−"; } details p { padding-bottom: 20px; color: var(--ink-soft); }
@media (width < 560px) { .gets { grid-template-columns: minmax(0, 1fr); gap: 20px; } .top nav a:first-child { display: none; } }
</style>`);
/**
 * Gives the list items without the list around them: the caller chooses `ul` for `GETS` and `ol`
 * for `STEPS`, with the class that styles them.
 */
const passages = (rows: Record<string, string>) =>
  Object.entries(rows).map(([title, text]) => html`<li><h3>${title}</h3><p>${text}</p></li>`);

/**
 * As built, the guide links open the desktop PDF and the account link leads to the sign-in page.
 * The script finds the latter by the id `account-link` and replaces `/startups/signin` in its
 * address, so the id and that path must be kept in step with the script.
 */
export function startupsPage(site: Deployment): string {
  // `origin` begins the links that visitors follow, while `home` begins the addresses and ids in
  // the structured data.
  const { origin, home } = site;
  // `data-guide` marks the link for the script, which replaces `-desktop.pdf` with `-mobile.pdf`
  // on phones. If the file name in `GUIDES.desktop` lost that ending, the replacement would find
  // nothing and phones would get the desktop file.
  const guide = (name: string) => html`<a href="${origin}${GUIDES.desktop}" target="_blank" data-guide>${name}</a>`;
  const title = "Velmo for Startups: register, grow and get support | Velmo";
  // Brings the table into the shape with `title` and `text` that `faqData` takes. The visible list
  // reads the same array, so the two can't drift apart.
  const questions = Object.entries(QUESTIONS).map(([question, text]) => ({ title: question, text }));
  // `isPartOf` points to the id that `website` writes, and `website` in turn names the id from
  // `organization` as its publisher, so the graph needs both entries. The last button opens a mail
  // to the contact address if the deployment has one, and the support page otherwise.
  return sitePage(site, {
    path: "/startups",
    title,
    description: "Register your startup with Velmo, build it on the Velmo models and get help from the team.",
    analytics: false,
    head: [
      headTag("link", { rel: "apple-touch-icon", href: "/brand/velmo-icon-192.png" }),
      structuredData({
        "@context": "https://schema.org",
        "@graph": [
          organization(site),
          website(site),
          { "@type": "WebPage", url: `${home}/startups`, name: title, isPartOf: { "@id": `${home}/#website` } },
          {
            "@type": "BreadcrumbList",
            itemListElement: [
              { "@type": "ListItem", position: 1, name: "Velmo", item: `${home}/` },
              { "@type": "ListItem", position: 2, name: "Velmo for Startups", item: `${home}/startups` },
            ],
          },
          faqData(questions),
        ],
      }),
      STYLE,
    ],
    header: html`<a href="${origin}/models/">Models</a>${guide("User guide")}<a class="button" id="account-link" href="${origin}/startups/signin">Sign in</a>`,
    brand: "Velmo for Startups",
    footer: ["home", "startupSignIn", "guide", "models", "about", "blog", "privacy", "terms", "contact"],
    body: html`<main id="main">
<h1>Register your startup, and build it on Velmo.</h1>
<p class="lede">API access to the Velmo models, a dashboard of your own and help from the team.</p>
<p class="buttons"><a class="button first" href="${origin}/startups/signup">Register your startup</a><a class="button" href="${origin}/startups/signin">Sign in to your startup dashboard</a></p>
<p class="lede">New here? The ${guide("step-by-step user guide")} shows the way from the first page to the first answer.</p>
<section class="part"><h2>What is Velmo for Startups?</h2><div><p>A programme for founders who want to build their product on the Velmo models. You apply once, the team decides, and your dashboard holds everything from then on.</p></div></section>
<section class="part"><h2>Who it is for</h2><div><p>Founders with a product in the making, alone or with a team, before the first customer or long after.</p></div></section>
<section class="part"><h2>What you get</h2><div><ul class="gets">${passages(GETS)}</ul></div></section>
<section class="part"><h2>How to register your startup</h2><div><ol class="steps">${passages(STEPS)}</ol>
<p class="buttons"><a class="button first" href="${origin}/startups/signup">Register your startup</a><a class="button" href="${origin}${GUIDES.desktop}" target="_blank" data-guide>Read the user guide</a></p></div></section>
<section class="part"><h2>Frequently asked questions</h2><div>${questions.map((item) => html`<details><summary>${item.title}</summary><p>${item.text}</p></details>`)}</div></section>
<section class="part"><h2>Register your startup today</h2><div><p>It takes a few minutes, and it is free.</p>
<p class="buttons"><a class="button first" href="${origin}/startups/signup">Register your startup</a><a class="button" href="${origin}/startups/signin">Sign in</a>${
      site.contact
        ? html`<a class="button" href="mailto:${site.contact}">Ask a question</a>`
        : html`<a class="button" href="${origin}/support/">Ask a question</a>`
    }</p></div></section>
</main>`,
    script: inlineScript("startups-page.js"),
  });
}
