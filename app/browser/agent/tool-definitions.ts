/** Definitions of the agent's browser tools. */
import { GITHUB_PAGE_NAMES } from "../../github/links.ts";
import type { ToolDescriptor } from "../../tools/tool-server.ts";

/**
 * Builds the JSON Schema for one string argument. Without a description, the `&&` yields
 * undefined, and spreading that adds nothing: `text()` is just `{ type: "string" }`, with no empty
 * `description` key.
 */
const text = (description?: string) => ({ type: "string", ...(description && { description }) });
/**
 * The schema sets no minimum, maximum or default. Limits such as "default 50" or "at most 10"
 * stand only in the description, so a negative or fractional number still matches the schema.
 */
const number = (description?: string) => ({ type: "number", ...(description && { description }) });
/**
 * The argument may be left out. For `clear` and `submit`, `type` compares with `true`, so a
 * missing value counts as no.
 */
const yesOrNo = (description?: string) => ({ type: "boolean", ...(description && { description }) });

/**
 * Names in `required` are plain strings that the compiler doesn't compare with `properties`. A
 * misspelled one would compile, but no arguments could then match the schema: the name would be
 * both demanded and, as an additional property, forbidden.
 */
function tool(
  name: string,
  description: string,
  properties: Record<string, object> = {},
  required: string[] = [],
): ToolDescriptor {
  // With no required arguments, `required.length` is 0 and spreading 0 adds nothing, so the key is
  // absent instead of an empty list. `tabs_list` thus gets an object schema with empty
  // `properties`. Because additional properties are forbidden, a new argument has to be listed
  // here before a call that uses it matches the schema.
  return {
    name,
    description,
    inputSchema: { type: "object", properties, ...(required.length && { required }), additionalProperties: false },
  };
}

/**
 * Used as a shorthand property, so this constant's name is also the argument's name: renaming it
 * would change the tools' interface. It has to be initialized before the lists below, which read
 * it while the module loads.
 */
const tab_id = text(
  "The tab to use (from tabs_list or tabs_create). Leave it out for the tab you used last, else the one on screen.",
);
/**
 * Ends the descriptions of the two tools that open a web address. `describeBlocked` points to the
 * same preview tool after a refusal, so the two texts should keep agreeing.
 */
const OWN_SERVERS =
  "This is for other websites: a website on one of the user's connected SSH servers (such as a blog of theirs) is shown with velmo_remote_preview in the Preview panel, not here.";

/**
 * The list a tool stands in decides whether `ACTING_TOOLS` contains it. Tools here stay out of
 * that set, even those that open or navigate tabs.
 */
const READING_TOOLS: readonly ToolDescriptor[] = [
  tool(
    "tabs_list",
    "List the tabs open in the side panel browser: id, title, URL, and which one is on screen. The user can see these tabs and use them too.",
  ),
  tool(
    "tabs_create",
    `Open a new tab in the side panel browser, in the background so that the user keeps their own tab, optionally at a URL. Returns its tab id. ${OWN_SERVERS}`,
    { url: text("A web address or search words. Leave it out for an empty tab.") },
  ),
  tool(
    "navigate",
    `Go to a web address in a tab (search words become a Google search), or "back" or "forward" in its history. Waits for the page to load. The user is asked the first time a site is opened. ${OWN_SERVERS}`,
    { tab_id, url: text('A web address, search words, "back" or "forward".') },
    ["url"],
  ),
  tool(
    "github_page",
    "Show a GitHub page of the project's repository in the side panel, in front of the user: the repository, the commit just made, its branch, branches, commits, pull requests, or the page to open a pull request. Use it after a push succeeds, or when the user asks to see the repository. It works out the address from the folder's git remote, so do not guess one.",
    {
      page: {
        type: "string",
        enum: GITHUB_PAGE_NAMES,
        description: 'Which page; "commit" is the latest commit on the current branch.',
      },
      directory: text("The project folder. Leave it out for the folder of the current task."),
    },
    ["page"],
  ),
  tool(
    "read_page",
    'Read a tab\'s page as an outline of what is on it (headings, links, buttons, fields, text), each element with a ref id like ref_12. The filter "interactive" lists only what can be clicked or typed into.',
    {
      tab_id,
      filter: { type: "string", enum: ["all", "interactive"], description: 'What to list (default "all").' },
      max_chars: number("Cut the outline at this length (default 30000)."),
    },
  ),
  tool(
    "find",
    "Find elements on a tab's page whose role, name or value contains some text (any case). Returns up to 20 matches with ref ids.",
    { tab_id, query: text('Text to look for, such as "Sign in" or "search".') },
    ["query"],
  ),
  tool(
    "get_page_text",
    "The readable text of a tab's page (its main content when it has one), for reading an article or a result page.",
    { tab_id, max_chars: number("Cut the text at this length (default 20000).") },
  ),
  tool("screenshot", "A picture of what a tab shows right now, to see the layout or anything the text misses.", { tab_id }),
  tool("console_messages", "What a tab's page wrote to its console (logs, warnings, errors), newest last.", {
    tab_id,
    only_errors: yesOrNo(),
    pattern: text("Only messages containing this text."),
    limit: number("At most this many (default 50)."),
  }),
  tool(
    "network_requests",
    "The requests a tab's page made (method, status, type, URL), newest last. Secret-looking query values are hidden.",
    { tab_id, url_pattern: text("Only URLs containing this text."), limit: number("At most this many (default 50).") },
  ),
];

/**
 * Whether a ref is needed is set per tool: `click`, `hover` and `select_option` require it, while
 * `type` and `key` fall back to the element with focus.
 */
const ref = text("An element's ref id from the last read_page or find of this tab, such as ref_12.");

/**
 * Adding a tool here also puts its name into `ACTING_TOOLS`. The descriptions promise behavior
 * that the handlers carry out: `type` refuses protected fields itself, and with `submit` it checks
 * the risk of Enter after the text is in. A change there may need new wording here.
 */
const ACT_TOOLS: readonly ToolDescriptor[] = [
  tool(
    "click",
    "Click an element on a page (a link, button, checkbox, tab...) by its ref from read_page or find. Scrolls it into view first. Buttons that delete, pay, publish, send or merge ask the user first. Returns where the page is afterwards.",
    { tab_id, ref, double: yesOrNo("Double-click.") },
    ["ref"],
  ),
  tool(
    "type",
    "Type text into a field by its ref (or into the field that has focus, when no ref is given). Never into password, one-time-code or card fields: the user fills those in. `submit: true` presses Enter afterwards. Outside of forms and search fields, the user has to allow that: click the button there instead.",
    {
      tab_id,
      ref,
      text: text("What to type."),
      clear: yesOrNo("Replace what the field holds instead of adding to it."),
      submit: yesOrNo("Press Enter afterwards."),
    },
    ["text"],
  ),
  tool(
    "key",
    "Press a key on the page: Enter, Tab, Escape, Backspace, Delete, Space, ArrowUp/Down/Left/Right, Home, End, PageUp, PageDown, or a letter with Control/Shift/Alt such as Control+a. It goes to the element with focus, or to `ref` if given.",
    { tab_id, ref, key: text() },
    ["key"],
  ),
  tool(
    "scroll",
    "Scroll the page (or the element `ref`) up, down, left or right.",
    { tab_id, ref, direction: text('"up", "down", "left" or "right".'), amount: number("Pixels (default 600).") },
    ["direction"],
  ),
  tool("hover", "Move the pointer over an element by its ref, to open a menu or tooltip.", { tab_id, ref }, ["ref"]),
  tool(
    "select_option",
    "Choose an option of a drop-down list (a select element) by its ref, by the option's text or value.",
    { tab_id, ref, option: text("The option's text or value.") },
    ["ref", "option"],
  ),
  tool(
    "wait_for",
    "Wait for something on the page, at most 20 seconds: until `text` appears, until `gone` disappears, or just `seconds` (at most 10).",
    { tab_id, text: text(), gone: text(), seconds: number() },
  ),
  tool("reload", "Load the tab's current page again.", { tab_id }),
];
/** Tools that act on a page. */
export const ACTING_TOOLS: ReadonlySet<string> = new Set(ACT_TOOLS.map(({ name }) => name));

/**
 * These tools require the tab's id, so they use a plain `text()`: the shared `tab_id` tells the
 * agent that it may leave the id out.
 */
const TAB_TOOLS: readonly ToolDescriptor[] = [
  tool("tabs_select", "Bring a tab to the front of the side panel.", { tab_id: text() }, ["tab_id"]),
  tool("tabs_close", "Close a tab you opened. The user's own tabs are not yours to close.", { tab_id: text() }, ["tab_id"]),
];

/**
 * A new group of tools has to be spread in here too, or it is missing from the exported list.
 * Names are not checked for duplicates across the groups.
 */
export const BROWSER_TOOLS: readonly ToolDescriptor[] = [...READING_TOOLS, ...ACT_TOOLS, ...TAB_TOOLS];
