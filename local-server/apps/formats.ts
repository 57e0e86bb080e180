/*
 * Collects the source code of the apps for documents, spreadsheets and presentations as plain
 * strings, which the `?raw` imports give instead of running the modules. FORMAT_APPS files these
 * strings by output format and file name, after `app` has rewritten their relative imports to one
 * flat folder. A file therefore has to be imported here and also listed under its app, or the
 * app's own import of it finds nothing. The list of reading methods is kept beside the apps and
 * has to be changed along with the methods that their servers offer.
 */
import CALCULATE from "../../app/common/cells/calculate.ts?raw";
import FORMULA from "../../app/common/cells/formula.ts?raw";
import FUNCTIONS from "../../app/common/cells/functions.ts?raw";
import LINES_IN from "../../app/common/cells/lines-in.ts?raw";
import SHOW_NUMBER from "../../app/common/cells/show-number.ts?raw";
import SHOWN_FORMAT from "../../app/common/cells/shown-format.ts?raw";
import TYPED_FORMULA from "../../app/common/cells/typed-formula.ts?raw";
import TYPED_VALUE from "../../app/common/cells/typed-value.ts?raw";
import VALUES from "../../app/common/cells/values.ts?raw";
import DIRECTION from "../../app/common/direction.ts?raw";
import IS_RECORD from "../../app/common/is-record.ts?raw";
import BLOCKS from "../../app/common/slides/blocks.ts?raw";
import SLIDE from "../../app/common/slides/slide.ts?raw";
import SLIDE_TEXT from "../../app/common/slides/text.ts?raw";
import type { Workpiece } from "../../server-api/index.ts";
import DECK_BRUSH from "./formats/deck/brush.jsx?raw";
import DECK_PAGE from "./formats/deck/client.jsx?raw";
import DECK_DRAWING from "./formats/deck/drawing.jsx?raw";
import DECK_SERVER from "./formats/deck/server.js?raw";
import DECK_STYLE from "./formats/deck/style.css?raw";
import DOCUMENT_PAGE from "./formats/document/client.js?raw";
import DOCUMENT_SERVER from "./formats/document/server.js?raw";
import DOCUMENT_STYLE from "./formats/document/style.css?raw";
import CALLS from "./formats/shared/calls.js?raw";
import FOLLOW from "./formats/shared/follow.jsx?raw";
import JOIN from "./formats/shared/join.js?raw";
import LOOK from "./formats/shared/look.css?raw";
import MENU_LOOK from "./formats/shared/menu.css?raw";
import MERGE from "./formats/shared/merge.js?raw";
import PICTURES from "./formats/shared/pictures.js?raw";
import PRINTING from "./formats/shared/printing.js?raw";
import RECORDS from "./formats/shared/records.js?raw";
import TOOLS from "./formats/shared/tools.jsx?raw";
import BOOK from "./formats/sheet/book.js?raw";
import SHEET_PAGE from "./formats/sheet/client.jsx?raw";
import GRID from "./formats/sheet/grid.jsx?raw";
import MARKS from "./formats/sheet/marks.js?raw";
import MEASURE from "./formats/sheet/measure.js?raw";
import PAPER from "./formats/sheet/paper.jsx?raw";
import PASTED from "./formats/sheet/pasted.js?raw";
import READINGS from "./formats/sheet/readings.jsx?raw";
import REFERENCES from "./formats/sheet/references.js?raw";
import SHEET_SERVER from "./formats/sheet/server.js?raw";
import SHEET_STYLE from "./formats/sheet/style.css?raw";
import WORKBOOK from "./formats/sheet/workbook.js?raw";

/**
 * Maps a file's name in the app's single folder to its source text. Names have no folders, so two
 * files with the same base name can't both be in one app: the later key would replace the earlier.
 */
type Files = Record<string, string>;

/**
 * The spreadsheet and the presentation spread these files in last, so a shared file would win over
 * an own file of the same name. The document lists the few that it needs by itself. Each key has
 * to equal the last part of the path in the import statements, because `app` cuts the folders off:
 * `from "../shared/join.js"` becomes `from "./join.js"`. The pattern matches double quotes and
 * lines that begin with `import` or `} from`, so an import in another style would keep its old
 * path.
 */
const SHARED: Files = {
  "calls.js": CALLS,
  "records.js": RECORDS,
  "join.js": JOIN,
  "merge.js": MERGE,
  "follow.jsx": FOLLOW,
  "tools.jsx": TOOLS,
  "look.css": LOOK,
  "menu.css": MENU_LOOK,
  "printing.js": PRINTING,
};
/** Rewrites relative imports, because an app's files are all in one folder. */
const app = (files: Files): { files: Files } => ({
  files: Object.fromEntries(
    Object.entries(files).map(([name, text]) => [
      name,
      text.replace(/^((?:import|\} from|import .* from) ")\.\.?\/(?:.*\/)?/gm, "$1./"),
    ]),
  ),
});

/** The read-only methods of each standard format. */
const READING: Partial<Record<string, string[]>> = {
  document: ["look", "getDocument"],
  spreadsheet: ["look", "getDocument"],
  presentation: ["look", "getDeck"],
};

/**
 * The read-only methods of an app in a standard format. Visitors of its website can't call any others, whatever its code would allow.
 * Undefined for other apps.
 */
export const readingMethods = ({ output }: Pick<Workpiece, "output">): string[] | undefined => READING[output?.id ?? ""];

/** The apps for each kind of content, by the id of the output format. */
export const FORMAT_APPS: Partial<Record<string, { files: Files }>> = {
  document: app({
    "server.js": DOCUMENT_SERVER,
    "client.js": DOCUMENT_PAGE,
    "calls.js": CALLS,
    "merge.js": MERGE,
    "pictures.js": PICTURES,
    "look.css": LOOK,
    "style.css": DOCUMENT_STYLE,
  }),
  spreadsheet: app({
    "server.js": SHEET_SERVER,
    "client.jsx": SHEET_PAGE,
    "grid.jsx": GRID,
    "paper.jsx": PAPER,
    "book.js": BOOK,
    "measure.js": MEASURE,
    "lines-in.ts": LINES_IN,
    "marks.js": MARKS,
    "references.js": REFERENCES,
    "pasted.js": PASTED,
    "readings.jsx": READINGS,
    "workbook.js": WORKBOOK,
    "calculate.ts": CALCULATE,
    "functions.ts": FUNCTIONS,
    "values.ts": VALUES,
    "show-number.ts": SHOW_NUMBER,
    "formula.ts": FORMULA,
    "typed-formula.ts": TYPED_FORMULA,
    "typed-value.ts": TYPED_VALUE,
    "shown-format.ts": SHOWN_FORMAT,
    "style.css": SHEET_STYLE,
    ...SHARED,
  }),
  /** Websites start without code: the agent writes each one. */
  website: app({}),
  presentation: app({
    "server.js": DECK_SERVER,
    "client.jsx": DECK_PAGE,
    "drawing.jsx": DECK_DRAWING,
    "brush.jsx": DECK_BRUSH,
    "pictures.js": PICTURES,
    "slide.ts": SLIDE,
    "blocks.ts": BLOCKS,
    "text.ts": SLIDE_TEXT,
    "direction.ts": DIRECTION,
    "is-record.ts": IS_RECORD,
    "style.css": DECK_STYLE,
    ...SHARED,
  }),
};
