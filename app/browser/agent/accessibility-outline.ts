/** Formats a page's accessibility tree as an indented list for the agent, and searches the tree. */

import { clean, quote } from "./page-content.ts";
import type { PageFrame } from "./page-frames.ts";

type AxValue = { value?: unknown };
export type AxNode = {
  nodeId: string;
  parentId?: string;
  childIds?: string[];
  role?: AxValue;
  name?: AxValue;
  /** The original name, if a secret was masked in `name`. */
  said?: string;
  value?: AxValue;
  properties?: { name: string; value: AxValue }[];
  ignored?: boolean;
  backendDOMNodeId?: number;
  /** The frame of the node; missing for the main frame. */
  frame?: PageFrame;
  /** A note from Velmo, which pages can't fake. */
  note?: string;
};
/** An element as the agent has read it. For a text node, actions apply to its parent element. */
export type SeenElement = { node: number; role: string; name: string; said?: string; frame?: PageFrame };
export type Refs = Map<string, SeenElement>;

/** Roles of elements that a person can use. */
export const INTERACTIVE_ROLES = new Set(
  `button link textbox searchbox combobox listbox option checkbox radio switch slider spinbutton tab menuitem menuitemcheckbox
   menuitemradio treeitem textfield TextField PopUpButton ComboBoxGrouping ComboBoxMenuButton`.split(/\s+/),
);
/** Containers that are listed only if they have a name. */
const PASS_THROUGH = new Set(
  "generic none presentation GenericContainer Section group LayoutTable LayoutTableRow LayoutTableCell LabelText".split(" "),
);
const HIDDEN = new Set(["InlineTextBox", "LineBreak"]);
const ROOTS = new Set(["RootWebArea", "WebArea"]);
const SHOWN_PROPERTIES = "level checked pressed selected expanded disabled required invalid focused".split(" ");

const valueText = (value: AxValue | undefined) => String(value?.value ?? "");
/** Editable elements without a role count as text boxes. */
const isEditor = ({ properties = [] }: AxNode) =>
  properties.some(({ name }) => name === "editable") && properties.some(({ name }) => name === "focusable");
function roleOf(node: AxNode): string {
  const role = valueText(node.role) || "none";
  return !INTERACTIVE_ROLES.has(role) && !ROOTS.has(role) && isEditor(node) ? "textbox" : role;
}

export const toSeenElement = (node: AxNode): SeenElement => ({
  node: node.backendDOMNodeId!,
  role: roleOf(node),
  name: clean(valueText(node.name)),
  ...(node.said !== undefined && { said: clean(node.said) }),
  ...(node.frame && { frame: node.frame }),
});

function propertiesOf(node: AxNode): string[] {
  if (!node.properties?.length) return [];
  return SHOWN_PROPERTIES.flatMap((name) => {
    const value = node.properties!.find((property) => property.name === name)?.value.value;
    if (value === undefined || value === false || value === "false") return [];
    return value === true || value === "true" ? `[${name}]` : `[${name}=${value}]`;
  });
}

function lineFor(node: AxNode, ref: string | null): string {
  const [name, value] = [valueText(node.name), valueText(node.value)];
  const role = roleOf(node);
  return [
    role === "StaticText" ? "text" : role,
    name && quote(name),
    value.trim() && value !== name && `value=${quote(value)}`,
    ...propertiesOf(node),
    node.note && `(${node.note})`,
    ref && `[${ref}]`,
  ]
    .filter(Boolean)
    .join(" ");
}

/** Assigns a unique ref (`ref_1`, …) to each element that is listed for the agent. */
function createRefNumbers(next: number) {
  const refs: Refs = new Map();
  return {
    refs,
    next: () => next,
    refFor(node: AxNode): string | null {
      if (node.backendDOMNodeId === undefined) return null;
      const ref = `ref_${next++}`;
      refs.set(ref, toSeenElement(node));
      return ref;
    },
  };
}

type OutlineOptions = { interactiveOnly?: boolean; maxChars?: number; refStart?: number };

/** Formats the page as an indented outline of at most `maxChars` characters. */
export function formatAxTree(
  nodes: readonly AxNode[],
  { interactiveOnly = false, maxChars = 30_000, refStart = 1 }: OutlineOptions = {},
) {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const root = nodes.find(({ parentId }) => parentId === undefined) ?? nodes[0];
  const numbers = createRefNumbers(refStart);
  const lines: string[] = [];
  let length = 0;
  let truncated = false;

  /** Adds a line. Returns false if `maxChars` would be exceeded. */
  function write(node: AxNode, depth: number, ref: () => string | null): boolean {
    const before = numbers.next();
    const line = `${"  ".repeat(depth)}- ${lineFor(node, ref())}`;
    if (length + line.length + 1 > maxChars) {
      truncated = true;
      if (numbers.next() > before) numbers.refs.delete(`ref_${before}`);
      return false;
    }
    length += line.length + 1;
    lines.push(line);
    return true;
  }

  // An explicit stack instead of recursion: deeply nested pages would overflow the call stack.
  type Visit = { node: AxNode; depth: number; around: readonly string[]; within: string | null };
  const open: Visit[] = root ? [{ node: root, depth: 0, around: [], within: null }] : [];
  while (open.length && !truncated) {
    const { node, depth, around, within } = open.pop()!;
    const role = roleOf(node);
    if (HIDDEN.has(role)) continue;
    const visit = (next: Omit<Visit, "node">) => {
      for (const id of (node.childIds ?? []).toReversed()) {
        const child = byId.get(id);
        if (child) open.push({ node: child, ...next });
      }
    };
    const name = clean(valueText(node.name));
    if (node.ignored || ROOTS.has(role) || (PASS_THROUGH.has(role) && !name)) visit({ depth, around, within });
    else if (role === "StaticText") {
      // Text inside a button or link gets the ref of that button or link.
      if (!interactiveOnly && name && !around.includes(name)) write(node, depth, () => within ?? numbers.refFor(node));
    } else if (!interactiveOnly) {
      let ref: string | null = null;
      const fits = write(node, depth, () => {
        ref = numbers.refFor(node);
        return ref;
      });
      const words = [name, clean(valueText(node.value))].filter(Boolean);
      if (fits) visit({ depth: depth + 1, around: words, within: INTERACTIVE_ROLES.has(role) ? ref : null });
    } else {
      if (INTERACTIVE_ROLES.has(role) || node.note) write(node, 0, () => numbers.refFor(node));
      visit({ depth: 0, around, within: null });
    }
  }

  const title = root ? clean(valueText(root.name)) : "";
  const text = [
    title && `Page: ${quote(title)}`,
    lines.join("\n") || "(nothing readable on this page)",
    truncated && '… (cut short: use find, or filter "interactive", to see the rest)',
  ]
    .filter(Boolean)
    .join("\n");
  return { text, refs: numbers.refs, next: numbers.next(), truncated };
}

/** Finds elements whose role, name or value contains the query, and texts that aren't part of a listed element. */
export function findInAxTree(nodes: readonly AxNode[], query: string, { limit = 20, refStart = 1 } = {}) {
  const wanted = query.trim().toLowerCase();
  const numbers = createRefNumbers(refStart);
  const lines: string[] = [];
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const listed = new Set<AxNode>();
  const isSaid = (text: AxNode) => {
    const words = valueText(text.name).trim();
    for (let node = byId.get(text.parentId ?? ""); node; node = byId.get(node.parentId ?? "")) {
      if (listed.has(node) && valueText(node.name).includes(words)) return true;
    }
    return false;
  };
  for (const node of wanted ? nodes : []) {
    if (lines.length >= limit) break;
    const role = roleOf(node);
    if (node.ignored || HIDDEN.has(role) || ROOTS.has(role)) continue;
    const isText = role === "StaticText";
    const words = isText ? valueText(node.name) : `${role} ${valueText(node.name)} ${valueText(node.value)}`;
    if (!words.toLowerCase().includes(wanted) || (isText && isSaid(node))) continue;
    listed.add(node);
    lines.push(`- ${lineFor(node, numbers.refFor(node))}`);
  }
  const text = lines.join("\n") || `Nothing on the page matches ${quote(query)}.`;
  return { text, refs: numbers.refs, next: numbers.next(), count: lines.length };
}
