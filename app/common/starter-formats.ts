import type { OutputKind } from "../../server-api/index.ts";

const kinds: [id: string, kind: OutputKind][] = [
  ["format.document", { id: "document", noun: "Doc", plural: "Docs", icon: "fileText" }],
  ["format.spreadsheet", { id: "spreadsheet", noun: "Sheet", plural: "Sheets", icon: "gridNine" }],
  ["format.slides", { id: "presentation", noun: "Slide", plural: "Slides", icon: "presentation" }],
  ["format.design", { id: "design", noun: "Design", plural: "Designs", icon: "image" }],
  ["format.site", { id: "site", noun: "Site", plural: "Sites", icon: "appWindow" }],
  ["format.diagram", { id: "diagram", noun: "Diagram", plural: "Diagrams", icon: "flowArrow" }],
  ["format.building", { id: "building", noun: "Building", plural: "Buildings", icon: "buildings" }],
];
/** Built-in output formats by their blueprint ids. */
export const STARTER_OUTPUT_FORMATS: ReadonlyMap<string, OutputKind> = new Map(kinds);
