/** Product information for the landing page, the static pages and their plain-text versions. */

import { formatRupees, formatTokenCount } from "./amounts.ts";
import { PLANS, TEAM_SEAT_PAISE } from "./plans.ts";

/**
 * One labelled row of a model card or product. `specs` builds these rows from a record.
 */
export type Spec = { label: string; value: string };
export type ModelCard = {
  id: string;
  name: string;
  tag?: string;
  blurb: string;
  colour: string;
  /** Parameter counts as labels, and as numbers in billions. */
  params?: { total: string; totalB: number; active: string; activeB: number };
  specs: Spec[];
};

/**
 * Rows appear in the order in which they are written. A label that is a whole number, such as "2",
 * would move to the front, because JavaScript lists such keys first.
 */
const specs = (rows: Record<string, string>): Spec[] => Object.entries(rows).map(([label, value]) => ({ label, value }));
/**
 * Used for the model Velmo and the product Velmo. The answer to "Where does it run?" words the
 * same list by hand, so a new platform has to be added there too.
 */
export const PLATFORMS = "Web, Mac, Windows, iPhone, Android";

/**
 * In `params`, each label and its number are written separately and must change together: "1.5B
 * active" goes with 1.5. Rows may differ between cards; Velmo Tulm has none for context or
 * platforms.
 */
export const MODEL_CARDS: ModelCard[] = [
  {
    id: "velmo",
    name: "Velmo",
    blurb: "For general work, with a million tokens in view.",
    colour: "#7c3aed",
    params: { total: "280B total", totalB: 280, active: "14B active", activeB: 14 },
    specs: specs({
      Architecture: "MoE-Mamba",
      "Sequence mixer": "Selective state space, linear time, no KV cache",
      Experts: "256 routed + 1 shared, top-8 per token",
      Context: "1M tokens",
      Input: "Text, code, images (PNG, JPEG, WebP), .docx, .xlsx",
      "Available on": PLATFORMS,
    }),
  },
  {
    id: "velmo-tulm",
    name: "Velmo Tulm",
    tag: "NEW",
    blurb: "For security work. Small, and made for text and code.",
    colour: "#b4295c",
    params: { total: "7B total", totalB: 7, active: "1.5B active", activeB: 1.5 },
    specs: specs({
      Architecture: "MoE-Mamba",
      "Sequence mixer": "Selective state space, linear time, no KV cache",
      Experts: "16 routed, top-2 per token",
      Input: "Text, code",
    }),
  },
];

/**
 * `price` and `grant` are finished text, not numbers to calculate with. `grant` is the monthly
 * allowance for the plans from `PLANS`, but the billing unit for the team plan.
 */
export type LandingPlan = { id: string; name: string; price: string; grant: string; blurb: string; featured?: boolean };
/**
 * Keyed by the ids in `PLANS`. These are literal types, so under strict type checking a new plan
 * without a blurb here is a compile error.
 */
const BLURBS = { free: "To try it out", starter: "For now and then", pro: "For every day", studio: "For all day" };
/**
 * Keeps the order of `PLANS`, cheapest first, and puts the team plan last, because it is priced
 * per seat and has no entry there. Amounts are in paise: 59,900 for Starter are 599 rupees.
 * `featured` is true for "pro", false for the other monthly plans and absent for the team plan.
 */
export const LANDING_PLANS: LandingPlan[] = [
  ...PLANS.map(({ id, label, pricePaise, monthlyCredits }) => ({
    id,
    name: label,
    price: formatRupees(pricePaise),
    grant: `${formatTokenCount(monthlyCredits)} tokens / month`,
    blurb: BLURBS[id],
    featured: id === "pro",
  })),
  { id: "team", name: "Team", price: formatRupees(TEAM_SEAT_PAISE), grant: "per seat / month", blurb: "For companies" },
];
/**
 * Text for display; code that compares sizes needs a number of its own.
 */
export const UPLOAD_LIMIT = "50 MB";

export type Passage = { title: string; text: string };
/**
 * Like `specs`, but for titles with a sentence: the order of writing is kept, and a title can
 * occur only once in a list.
 */
const passages = (rows: Record<string, string>): Passage[] => Object.entries(rows).map(([title, text]) => ({ title, text }));

export const CAPABILITIES = passages({
  Reasoning: "They think a task through before they answer.",
  Code: "They read a project, write the change and run it.",
  "Agentic work": "They plan the steps, use tools and carry on until the files are there.",
  "Long context": "Velmo holds up to a million tokens at once.",
  Vision: "Velmo reads photos, screenshots and drawings.",
  Security: "Velmo Tulm is made for security work.",
});
/**
 * The image and document formats also appear in the "Input" row of the Velmo card and in
 * `QUESTIONS`. All three are written by hand, so a change to one has to be repeated in the others.
 */
export const INPUTS = passages({
  "Text and code": "Write it, paste it or attach the file.",
  Images: "PNG, JPEG and WebP.",
  Documents: "Word and Excel files: .docx and .xlsx.",
  Repositories: "A project folder, or a repository on GitHub.",
});
export const BEHAVIOURS = passages({
  "It finishes": "You get finished files, not a transcript.",
  "It asks first": "Changes wait until you approve them.",
  "It hands over": "What it makes is yours to edit by hand.",
  "It reaches your tools": "It works with the accounts you connect.",
  "It extends": "Connect more tools over MCP.",
  "It stays private": "Velmo Code’s server runs on your own computer.",
});

/**
 * The id is unique only within its own list: "velmo" is both a product here and a model in
 * `MODEL_CARDS`.
 */
export type Product = { id: string; name: string; tag?: string; blurb: string; specs: Spec[] };
export const PRODUCTS: Product[] = [
  {
    id: "velmo",
    name: "Velmo",
    blurb: "Describe an outcome. Get files you can open, change and ship.",
    specs: specs({
      Returns: "Documents, sheets, slides, sites and apps",
      "Runs on": PLATFORMS,
      Changes: "Wait for your approval",
      Editing: "By hand, whenever you like",
    }),
  },
  {
    id: "velmo-code",
    name: "Velmo Code",
    tag: "DESKTOP",
    blurb: "Works on your own project, in a folder on your computer.",
    specs: specs({
      Returns: "Changes to your project’s files",
      "Runs on": "Mac and Windows",
      Server: "On your computer, at 127.0.0.1",
      Models: "The full range",
    }),
  },
];

/**
 * The last entry is a protocol rather than a service; `BEHAVIOURS` names it as the way to connect
 * more tools.
 */
export const CONNECTORS = [
  "Slack",
  "Notion",
  "Linear",
  "GitHub",
  "Google",
  "Supabase",
  "Confluence",
  "Home Assistant",
  "Spotify",
  "Cloudflare",
  "Email",
  "MCP",
];

/**
 * The answer about the free plan takes its amount from `PLANS[0]`, so the free plan must stay
 * first there. The other answers are fixed text and don't follow changes to the lists above.
 */
export const QUESTIONS = passages({
  "What is Velmo?":
    "An agent that makes what you describe: documents, sheets, slides, sites and apps, as files you can open, change and ship.",
  "Which models are there?": "Velmo for general work and Velmo Tulm for security.",
  "Where does it run?": "On the web, Mac, Windows, iPhone and Android.",
  "What can I give it?": "Text, code, images (PNG, JPEG, WebP), .docx and .xlsx. Audio and PDF aren’t supported.",
  "Do changes apply at once?": "No. They wait until you approve them.",
  "What does the free plan hold?": `${formatTokenCount(PLANS[0].monthlyCredits)} tokens every month.`,
});
