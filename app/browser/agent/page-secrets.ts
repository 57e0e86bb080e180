/** Finds the values of secret fields in a tab, including frames and closed shadow roots, and every text that repeats them. */

import type { PageConnection } from "../page-connection.ts";
import { typedSecrets } from "../typed-secrets.ts";
import { handleOf, onElement } from "./on-element.ts";
import type { PageFrame } from "./page-frames.ts";
import { createSecretMask, type FieldInfo, isSecretAnywhere, protectedFieldReason } from "./protected-fields.ts";

/** Fields that were of type password at any time, by document and node id. */
const passwords = new WeakMap<PageConnection, Set<string>>();
/** Returns a field's type. A password field stays one, even if a "Show password" button has changed its type. */
export function lastingType(page: PageConnection, { document }: PageFrame, backendNodeId: number, type: string): string {
  const known = passwords.get(page) ?? new Set();
  passwords.set(page, known);
  const field = `${document} ${backendNodeId}`;
  if (type.toLowerCase() === "password") known.add(field);
  return known.has(field) ? "password" : type;
}

const take = (page: PageConnection, session: string) =>
  page.send("DOMSnapshot.captureSnapshot", { computedStyles: ["-webkit-text-security"] }, session);
type Snapshot = Awaited<ReturnType<typeof take>>;

/** Running snapshots by DevTools session. A snapshot covers all frames of a process, so parallel calls share it. */
const running = new WeakMap<PageConnection, Map<string, Promise<Snapshot>>>();
function snapshotOf(page: PageConnection, session: string): Promise<Snapshot> {
  const known = running.get(page) ?? new Map<string, Promise<Snapshot>>();
  running.set(page, known);
  const snapshot = known.get(session) ?? take(page, session).finally(() => known.delete(session));
  known.set(session, snapshot);
  return snapshot;
}

type Field = { node: number; value: string; isOneSign: boolean; info: FieldInfo };

/** Returns the fields of a frame, and its texts in document order. */
function readSnapshot({ documents, strings }: Snapshot, frameId: string) {
  const document = documents.find((one) => strings[one.frameId] === frameId);
  if (!document) return { fields: [], texts: [] };
  const { nodes, layout } = document;
  const { parentIndex = [], nodeType = [], nodeName = [], nodeValue = [], backendNodeId = [], attributes = [] } = nodes;
  const textAt = (index: number | undefined) => strings[index ?? -1] ?? "";
  const values = new Map(
    [nodes.textValue, nodes.inputValue].flatMap((kind) => kind?.index.map((at, item) => [at, textAt(kind.value[item])]) ?? []),
  ) as Map<number, string>;
  const selected = new Set(nodes.optionSelected?.index);
  // Fields masked by CSS (`-webkit-text-security`) count as password fields.
  const dotted = new Set(layout.nodeIndex.filter((_at, item) => !/^(?:none)?$/.test(textAt(layout.styles[item]?.[0]))));

  const nameOf = (at: number) => textAt(nodeName[at]).toLowerCase();
  const attributesOf = (at: number) => {
    const given = attributes[at] ?? [];
    return (name: string) => {
      const found = given.findIndex((item, place) => place % 2 === 0 && textAt(item).toLowerCase() === name);
      return found < 0 ? null : textAt(given[found + 1]);
    };
  };
  /** Text of all descendants, which follow their node in the snapshot. */
  const wordsIn = (from: number, isWanted = (_at: number) => true) => {
    let words = "";
    for (let at = from + 1; parentIndex[at]! >= from && words.length < 1_000; at++) {
      if (nodeType[at] === 3 && isWanted(parentIndex[at]!)) words += `${textAt(nodeValue[at])} `;
    }
    return words.trim();
  };

  const texts = layout.nodeIndex.flatMap((at, item) => {
    if (nodeType[at] === 3) return { node: backendNodeId[at]!, text: textAt(nodeValue[at]) };
    // Generated content (`::before`, `::after`) belongs to its parent element.
    const text = textAt(layout.text[item]);
    return text ? { node: backendNodeId[parentIndex[at]!]!, text } : [];
  });
  const places: number[] = [];
  const labels = new Map<string, number[]>();
  const byId = new Map<string, number>();
  for (const [at, type] of nodeType.entries()) {
    if (type !== 1) continue;
    const name = nameOf(at);
    if (!attributes[at]?.length && !/^(?:input|textarea|select)$/.test(name)) continue;
    const attribute = attributesOf(at);
    const [id, of, editable] = [attribute("id"), name === "label" && attribute("for"), attribute("contenteditable")];
    if (id) byId.set(id, at);
    if (of) labels.set(of, [...(labels.get(of) ?? []), at]);
    if (/^(?:input|textarea|select)$/.test(name) || (editable !== null && editable !== "false")) places.push(at);
  }

  const fields = places.map((at): Field => {
    const attribute = attributesOf(at);
    const name = nameOf(at);
    const around: number[] = [];
    for (let above = parentIndex[at]!; above > 0 && !around.length; above = parentIndex[above]!) {
      if (nameOf(above) === "label") around.push(above);
    }
    const called = (attribute("aria-labelledby") ?? "").split(/\s+/).flatMap((id) => byId.get(id) ?? []);
    const named = [...around, ...(labels.get(attribute("id") ?? "") ?? []), ...called].map((label) => wordsIn(label));
    return {
      node: backendNodeId[at]!,
      value: values.get(at) ?? wordsIn(at, (parent) => name !== "select" || selected.has(parent)),
      isOneSign: attribute("maxlength") === "1",
      info: {
        type: dotted.has(at) ? "password" : name === "select" ? "select-one" : (attribute("type") ?? ""),
        inCodeRow: false,
        autocomplete: attribute("autocomplete") ?? "",
        name: attribute("name") ?? "",
        id: attribute("id") ?? "",
        inputmode: attribute("inputmode") ?? "",
        maxlength: attribute("maxlength") ?? "",
        label: [...named, ...["aria-label", "placeholder", "title"].map((name) => attribute(name) ?? "")].join(" "),
      },
    };
  });
  return { fields, texts };
}

/** Secrets in one frame. */
type Found = {
  /** Nodes of filled fields that the agent may not read. */
  fields: Set<number>;
  /** Nodes of texts and other fields that repeat a secret value. */
  repeated: number[];
};
export type Secrets = ReturnType<typeof createSecretMask> & {
  /** Null if the frame couldn't be read. Nothing of that frame may be shown to the agent. */
  of: (frame: PageFrame) => Found | null;
};
/** Values of fields at an earlier read, by frame and node. */
export type Before = ReadonlyMap<PageFrame, ReadonlyMap<number, string>>;

/** Returns the filled fields of a frame that the agent may not read. */
async function secretFieldsIn(
  page: PageConnection,
  frame: PageFrame,
  fields: readonly Field[],
  before?: ReadonlyMap<number, string>,
) {
  const isInCodeRow = async (node: number) =>
    onElement<boolean>(page, { frame, objectId: await handleOf(page, frame, node), name: "" }, "isInCodeRow");
  const found = await Promise.all(
    fields.map(async ({ node, value: now, isOneSign, info: seen }) => {
      // Check empty fields too: a password field must be recorded before the page changes its type.
      const type = lastingType(page, frame, node, seen.type);
      const value = now || before?.get(node);
      if (!value) return [];
      // If the check fails, treat the field as part of a code.
      const info = { ...seen, type, inCodeRow: isOneSign && (await isInCodeRow(node).catch(() => true)) };
      return protectedFieldReason(info) ? [{ node, value, info }] : [];
    }),
  );
  return found.flat();
}

/**
 * Returns functions that mask secrets. A secret in one frame is masked in all frames: shops have the card number in a frame and repeat it
 * outside. `before`: field values at the time the text was read, since the person may be typing.
 */
export async function secretsOf(
  page: PageConnection,
  frames: readonly PageFrame[],
  before: Before = new Map(),
): Promise<Secrets> {
  const looked = await Promise.all(
    frames.map(async (frame) => {
      const taken = snapshotOf(page, frame.session);
      const snapshot = frame.parent ? await taken.catch(() => null) : await taken;
      if (!snapshot) return null;
      const { fields, texts } = readSnapshot(snapshot, frame.id);
      const secret = await secretFieldsIn(page, frame, fields, before.get(frame));
      return { frame, fields, texts, secret };
    }),
  );
  const known = looked.filter((one) => one !== null);
  const held = known.flatMap(({ frame, secret }) =>
    secret.flatMap(({ node, value, info }) => (isSecretAnywhere(info, value) ? [value, before.get(frame)?.get(node) ?? ""] : [])),
  );
  const { hide, hideInRow, isNone } = createSecretMask([...held, ...typedSecrets()]);
  const found = new Map(
    known.map(({ frame, fields, texts, secret }): [PageFrame, Found] => {
      const own = new Set(secret.map(({ node }) => node));
      // Another field may contain the same value.
      const words = [...texts, ...fields.flatMap(({ node, value }) => (own.has(node) ? [] : [{ node, text: value }]))];
      const told = isNone ? [] : hideInRow(words.map(({ text }) => text));
      return [frame, { fields: own, repeated: told.flatMap((text, at) => (text === words[at]!.text ? [] : [words[at]!.node])) }];
    }),
  );
  return { hide, hideInRow, isNone, of: (frame) => found.get(frame) ?? null };
}
