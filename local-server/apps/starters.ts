import type { Blueprint, OutputKind } from "../../server-api/index.ts";
import { keptKind, nameOfKind } from "../workspaces/output-formats.ts";
import CALLS from "./formats/shared/calls.js?raw";
import { FORMAT_APPS } from "./formats.ts";
import { serverSide } from "./server-modules.ts";
import PAGE from "./starters/client.jsx?raw";
import CHECKLIST from "./starters/pictures/checklist.webp?inline";
import DOCUMENT from "./starters/pictures/document.webp?inline";
import EXPENSES from "./starters/pictures/expenses.webp?inline";
import GUESTS from "./starters/pictures/guests.webp?inline";
import PRESENTATION from "./starters/pictures/presentation.webp?inline";
import SPREADSHEET from "./starters/pictures/spreadsheet.webp?inline";
import SERVER from "./starters/server.js?raw";
import STYLE from "./starters/style.css?raw";

type Field = {
  name: string;
  label: string;
  type: "text" | "number" | "date";
  optional?: boolean;
  initial?: string;
  /** Keep the field's value for the next entry. */
  keep?: boolean;
};
/** The configuration of a list app. The first field is the title of an entry. */
type About = {
  heading: string;
  empty: string;
  fields: Field[];
  /** The label of the checkbox, if entries have one. */
  tick?: string;
  /** The summary: counts unticked entries, or adds up a field of all entries or of the ticked ones. */
  total: { label: string; field?: string; ticked?: boolean };
};
type Starter = {
  blueprint: Blueprint;
  files: Record<string, string>;
  /** The output kind, if the starter is a standard format. */
  output?: OutputKind;
};

/** Screenshots of the apps with some entries, at 1280 × 720. */
const PICTURES: Record<string, string> = {
  checklist: CHECKLIST,
  document: DOCUMENT,
  expenses: EXPENSES,
  guests: GUESTS,
  presentation: PRESENTATION,
  spreadsheet: SPREADSHEET,
};
const MADE = new Date("2026-11-02");

function starter(id: string, title: string, description: string, files: Record<string, string>, output?: OutputKind): Starter {
  const metadata = {
    title,
    description,
    version: 1,
    author: { name: "Velmo" },
    lastUpdated: MADE,
    bindings: {},
    ...(output && { output: nameOfKind(output) }),
  };
  return { blueprint: { id, metadata, screenshotUrl: PICTURES[id] }, files, output };
}
function list(id: string, description: string, about: About): Starter {
  const said = Object.entries(about).map(([name, value]) => `export const ${name} = ${JSON.stringify(value, null, 2)};\n`);
  // The page imports `tick` even if the list has no checkboxes.
  const text = `${said.join("")}${about.tick ? "" : "export const tick = null;\n"}`;
  return starter(id, about.heading, description, {
    "server.js": SERVER,
    "client.jsx": PAGE,
    "style.css": STYLE,
    "about.js": text,
    "calls.js": CALLS,
  });
}

/** The built-in templates: small complete apps to start from. */
export const STARTERS: Starter[] = [
  list("checklist", "What is to do, and by when. Everybody in the workspace ticks off the same list.", {
    heading: "Checklist",
    empty: "Nothing to do yet. Write the first thing above.",
    fields: [
      { name: "what", label: "To do", type: "text" },
      { name: "by", label: "By", type: "date", optional: true },
    ],
    tick: "Done",
    total: { label: "to do" },
  }),
  list("expenses", "Write down what was spent, and see at any time what it comes to.", {
    heading: "Expenses",
    empty: "Nothing spent yet. Write the first expense above.",
    fields: [
      { name: "what", label: "What for", type: "text" },
      { name: "amount", label: "Amount", type: "number" },
      { name: "day", label: "Day", type: "date", optional: true, keep: true },
    ],
    total: { label: "in all", field: "amount" },
  }),
  list("guests", "Who is invited, with how many, and how many are coming.", {
    heading: "Guest list",
    empty: "Nobody invited yet. Write the first name above.",
    fields: [
      { name: "name", label: "Name", type: "text" },
      { name: "people", label: "People", type: "number", initial: "1" },
    ],
    tick: "Coming",
    total: { label: "coming", field: "people", ticked: true },
  }),
  starter(
    "document",
    "Document",
    "A page to write on, with headings, lists, tables and pictures.",
    FORMAT_APPS.document!.files,
    keptKind("document"),
  ),
  starter(
    "spreadsheet",
    "Spreadsheet",
    "Tables that calculate, with formulas, number formats and several sheets.",
    FORMAT_APPS.spreadsheet!.files,
    keptKind("spreadsheet"),
  ),
  starter(
    "presentation",
    "Presentation",
    "Slides with titles, lists, tables, cards and pictures.",
    FORMAT_APPS.presentation!.files,
    keptKind("presentation"),
  ),
];

/** The ids of the starters by the digests of their server code. They accept calls from pages of older versions, with the same meaning. */
export const OWN_PROGRAMS = new Map(
  STARTERS.map(({ blueprint, files }) => [serverSide(new Map(Object.entries(files))).digest, blueprint.id]),
);
/** Digests of the last version whose pages sent the digest instead of the starter's id. */
export const LAST_PROGRAMS = new Map([
  ["29sqcpT5MEMHDWhMekd-kpIiF9nbgCYZjhhDARj8Rkg", "checklist"],
  ["axMAUV6zafSl0x9AuLMvjuXjOVhfUbYhrSC5iCqVrNo", "expenses"],
  ["B8IgfeSA6zd-r32BJZb8TjQBQ_GHvzlqSyFtGcngi1A", "guests"],
  ["1CAhC9MyUhE1PSiIZYJ3QamkpSdvV1JtbN2Q3et3OB8", "document"],
  ["3E0W8bm__NAuhyCuBo6PY6bW5VMg26M4nmrrK_SvVuQ", "spreadsheet"],
  ["f89KXCKa6VGBiySF5wB7XSI-Rl5-BetqMUF9elhrX9w", "presentation"],
]);
