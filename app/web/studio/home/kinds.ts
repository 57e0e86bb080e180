/*
 * Builds the catalogue of outputs as a static array when the module loads. Group-specific builders
 * share a factory that joins the texts written here with an instruction and examples looked up by
 * id in two imported tables. The id is thus a join key as well as a route segment: an id missing
 * from those tables still gives a valid kind, but without an instruction and with no examples. Two
 * helpers search the array by id or output format, and the pickers refer to kinds only through
 * their group names. `withKindInstruction` later puts the instruction before the person's text.
 */
import { KIND_INSTRUCTIONS } from "../../../common/kind-instructions.ts";
import { KIND_EXAMPLES, type KindExample } from "./kind-examples.ts";

/**
 * A new group must also be added to `KIND_PICKERS`. The `satisfies` check there rejects unknown
 * groups but doesn't notice a group that no picker lists.
 */
type KindGroup = "build" | "document" | "media";

/** Kind of output that the studio offers, such as "website": its tile, its page, and the instruction for the agent. */
export type StudioKind = {
  /** Also the last part of its route, `/studio/$kind`. */
  id: string;
  /**
   * Display text that can differ from the id, as with "game" and "Game development". Lookups must
   * use the id.
   */
  label: string;
  /**
   * Filled in by the builder that creates the kind, so an entry in the list can't set it
   * separately.
   */
  group: KindGroup;
  headline: string;
  subline: string;
  placeholder: string;
  /** Output format of its cloud tasks. */
  formatId?: string;
  /** Inserted before the person's text. */
  instruction?: string;
  /** Appends a checklist of the requested features to the person's text. */
  checklist?: true;
  /**
   * Empty for "automations", which opens another route instead of its own studio page.
   */
  examplesLabel: string;
  /**
   * An empty array if the examples table has no entry for the id, so readers don't have to handle
   * undefined.
   */
  examples: readonly KindExample[];
  /** Route to open instead of `/studio/$kind`. */
  route?: "/automations";
};

/**
 * These four texts are required, so an entry that lacks one doesn't compile. An empty string is
 * accepted.
 */
type Texts = Pick<StudioKind, "headline" | "subline" | "placeholder" | "examplesLabel">;
/**
 * Takes the group first and returns a builder for that group. For example, `document("slides",
 * "Slides", texts, { formatId: "format.slides" })` gives a kind with group "document" and that
 * format. The type of `more` leaves out `instruction`, so that instructions come from the shared
 * table and aren't written into single entries.
 */
const of =
  (group: KindGroup) =>
  (id: string, label: string, texts: Texts, more: Pick<StudioKind, "formatId" | "checklist" | "route"> = {}): StudioKind => {
    // The cast allows a lookup with any string, but its type then claims that every id has an
    // entry. The explicit `undefined` brings the possible miss back, so that the next line has to
    // handle it.
    const instruction: string | undefined = (KIND_INSTRUCTIONS as Record<string, string>)[id];
    // Without an instruction, the property is left out instead of being set to undefined.
    // `withKindInstruction` then returns the person's text unchanged, which also means that
    // `checklist` has no effect on a kind without an instruction.
    return { id, label, group, ...texts, ...more, ...(instruction && { instruction }), examples: KIND_EXAMPLES[id] ?? [] };
  };
/**
 * The builders must be defined above `STUDIO_KINDS`, because the array calls them while the module
 * loads.
 */
const build = of("build");
/**
 * Hides the browser's global `document` throughout this module. Code added here that needs the DOM
 * must use `globalThis.document`.
 */
const document = of("document");
const media = of("media");

/** All kinds of output, in the order of the pickers. */
export const STUDIO_KINDS: readonly StudioKind[] = [
  build(
    "website",
    "Website",
    {
      headline: "A site for anything, live in minutes.",
      subline: "Velmo designs it, writes it and publishes it on its own address.",
      placeholder: "Describe the website you want to build",
      examplesLabel: "Explore websites",
    },
    { formatId: "format.site" },
  ),
  build("chatbot", "Chatbot", {
    headline: "Give your knowledge a voice.",
    subline: "A chat assistant that answers from what you teach it.",
    placeholder: "Describe the chatbot you want to build",
    examplesLabel: "Explore chatbots",
  }),
  build("desktop-app", "Desktop app", {
    headline: "Tools that feel at home on your desktop.",
    subline: "Windows, panels and shortcuts, built from a sentence.",
    placeholder: "Describe the desktop app you want to build",
    examplesLabel: "Explore desktop apps",
  }),
  build("desktop-widget", "Desktop widget", {
    headline: "Small things, always in view.",
    subline: "Glanceable widgets for the numbers you check every day.",
    placeholder: "Describe the widget you want to build",
    examplesLabel: "Explore widgets",
  }),
  build("mobile-app", "Mobile app", {
    headline: "Apps that fit in your pocket.",
    subline: "Touch-first apps for your phone. Ask for an installable Android APK when you want one.",
    placeholder: "Describe the mobile app you want to build",
    examplesLabel: "Explore mobile apps",
  }),
  build("chrome-extension", "Chrome extension", {
    headline: "Bend the browser to your work.",
    subline: "Extensions that read, tidy and act on the pages you visit.",
    placeholder: "Describe the Chrome extension you want to build",
    examplesLabel: "Explore extensions",
  }),
  build("safari-extension", "Safari extension", {
    headline: "Safari, made to measure.",
    subline: "Web extensions for Safari on the Mac.",
    placeholder: "Describe the Safari extension you want to build",
    examplesLabel: "Explore extensions",
  }),
  build(
    "game",
    "Game development",
    {
      headline: "Press start on any idea.",
      subline: "Velmo builds it — worlds, rules, art and sound.",
      placeholder: "Describe the game you want to build",
      examplesLabel: "Explore games",
    },
    { checklist: true },
  ),
  build(
    "building",
    "3D building",
    {
      headline: "From a brief to a building.",
      subline: "Plans, sections and a walkable 3D model from a description.",
      placeholder: "Describe the building you want to design",
      examplesLabel: "Explore buildings",
    },
    { formatId: "format.building" },
  ),
  build(
    "automations",
    "Automations",
    {
      headline: "Work that runs itself.",
      subline: "Schedules and triggers that hand the work to Velmo.",
      placeholder: "Describe when Velmo should act and what it should do",
      examplesLabel: "",
    },
    { route: "/automations" },
  ),
  build("notebook", "Jupyter notebook", {
    headline: "Ask your data anything.",
    subline: "Notebook-style analysis with code, charts and notes.",
    placeholder: "Describe the analysis you want to run",
    examplesLabel: "Explore notebooks",
  }),
  document(
    "slides",
    "Slides",
    {
      headline: "Decks that make the point.",
      subline: "Structured, designed and ready to present or export.",
      placeholder: "Describe the presentation you want",
      examplesLabel: "Explore decks",
    },
    { formatId: "format.slides" },
  ),
  document(
    "document",
    "Document",
    {
      headline: "Writing, done properly.",
      subline: "Reports, proposals and letters you can edit and export.",
      placeholder: "Describe the document you want",
      examplesLabel: "Explore documents",
    },
    { formatId: "format.document" },
  ),
  document(
    "spreadsheet",
    "Spreadsheet",
    {
      headline: "Numbers, sorted.",
      subline: "Sheets with formulas, charts and clean tables.",
      placeholder: "Describe the spreadsheet you want",
      examplesLabel: "Explore sheets",
    },
    { formatId: "format.spreadsheet" },
  ),
  document("visualization", "Visualization", {
    headline: "See what the numbers say.",
    subline: "Charts and dashboards from your data or a description.",
    placeholder: "Describe the chart or dashboard you want",
    examplesLabel: "Explore visualizations",
  }),
  document(
    "diagram",
    "Diagram",
    {
      headline: "Draw the system.",
      subline: "Flowcharts, architectures and maps, laid out for you.",
      placeholder: "Describe the diagram you want",
      examplesLabel: "Explore diagrams",
    },
    { formatId: "format.diagram" },
  ),
  media(
    "image",
    "Image",
    {
      headline: "Pictures with a purpose.",
      subline: "Posters, social posts and graphics, designed to your brief.",
      placeholder: "Describe the image you want",
      examplesLabel: "Explore images",
    },
    { formatId: "format.design" },
  ),
  media("video", "Video", {
    headline: "Stories that move.",
    subline: "Short animated videos and motion graphics.",
    placeholder: "Describe the video you want",
    examplesLabel: "Explore videos",
  }),
  media("audio", "Audio", {
    headline: "Listen to your ideas.",
    subline: "Narration, podcasts and soundscapes with a player.",
    placeholder: "Describe the audio you want",
    examplesLabel: "Explore audio",
  }),
];

/**
 * Undefined for an unknown id. The comparison is exact, so "Website" doesn't find "website".
 */
export const findStudioKind = (id: string) => STUDIO_KINDS.find((kind) => kind.id === id);
/**
 * Returns the first match, which is unambiguous only as long as no two kinds share a format:
 * "format.design" gives the image kind. Formats that no kind names give undefined. The argument
 * must be a real string, since undefined would match the first kind without a format, the chatbot.
 */
export const kindOfFormat = (formatId: string) => STUDIO_KINDS.find((kind) => kind.formatId === formatId);

/** The two categories on the home page and their groups. */
export const KIND_PICKERS = {
  build: { title: "Build", groups: [{ group: "build", label: "" }] },
  create: {
    title: "Create",
    groups: [
      { group: "document", label: "Document" },
      { group: "media", label: "Media" },
    ],
  },
} as const satisfies Record<string, { title: string; groups: readonly { group: KindGroup; label: string }[] }>;
/**
 * Resolves to "build" | "create". This works because `satisfies` checks the object without
 * widening it; a `Record<string, …>` annotation would turn the type into plain `string`.
 */
export type KindPicker = keyof typeof KIND_PICKERS;
