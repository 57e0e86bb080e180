import type { OutputFormat } from "../../server-api/index.ts";

/** The kinds of output a message can ask for, in the order they are offered. */
export const OUTPUT_FORMATS: OutputFormat[] = [
  { blueprintId: "format.document", output: { id: "document", noun: "Doc", plural: "Docs", icon: "fileText" } },
  { blueprintId: "format.spreadsheet", output: { id: "spreadsheet", noun: "Sheet", plural: "Sheets", icon: "gridNine" } },
  { blueprintId: "format.slides", output: { id: "presentation", noun: "Slide", plural: "Slides", icon: "presentation" } },
  { blueprintId: "format.design", output: { id: "design", noun: "Design", plural: "Designs", icon: "image" } },
  { blueprintId: "format.site", output: { id: "site", noun: "Site", plural: "Sites", icon: "appWindow" } },
  { blueprintId: "format.diagram", output: { id: "diagram", noun: "Diagram", plural: "Diagrams", icon: "flowArrow" } },
  { blueprintId: "format.building", output: { id: "building", noun: "Building", plural: "Buildings", icon: "buildings" } },
].map((format) => ({ ...format, requiresSetup: false }));
