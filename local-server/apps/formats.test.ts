import type { RpcStub } from "capnweb";
import { expect, test } from "vitest";
import type { Workspace } from "../../server-api/index.ts";
import { serve } from "../testing.ts";
import { FORMAT_APPS } from "./formats.ts";

const merging = FORMAT_APPS.document!.files["merge.js"]!;
const { merge, unmake } = await import(/* @vite-ignore */ `data:text/javascript,${encodeURIComponent(merging)}`);

const paragraphs = (text: string) => (text ? text.split("|").map((line) => `<p>${line}</p>`) : []);

// "|" separates paragraphs.
test.each([
  [
    "different paragraphs",
    "Offer|Rolls|Regards",
    "Offer for Sunday|Rolls|Regards",
    "Offer|Rolls|Regards, Ben",
    "Offer for Sunday|Rolls|Regards, Ben",
  ],
  [
    "around the other's",
    "Offer|Rolls|Regards",
    "Offer!|Rolls|Regards, Ben",
    "Offer|Rolls 0.60|Regards",
    "Offer!|Rolls 0.60|Regards, Ben",
  ],
  ["next to each other", "Offer|Rolls", "Offer!|Rolls", "Offer|Rolls 0.60", "Offer!|Rolls 0.60"],
  [
    "one paragraph",
    "We bake bread and rolls.",
    "Today we bake bread and rolls.",
    "We bake bread and rolls. Call us!",
    "Today we bake bread and rolls. Call us!",
  ],
  ["one word", "harbour", "harbours", "Harbour", "Harbours"],
  ["words that both begin before one", "Two rolls", "Two frerolls", "Two warolls", "Two wa frerolls"],
  ["a number that both corrected", "Bring 12 rolls", "Bring 15 rolls", "Bring 20 rolls", "Bring 20 15 rolls"],
  ["a price that both corrected", "Rolls 3.50", "Rolls 3.75", "Rolls 3.60", "Rolls 3.60 3.75"],
  ["a word that both replaced", "On Monday", "On Friday", "On Sunday", "On Sunday Friday"],
  ["a number each, in the same place", "Rolls: ", "Rolls: 15", "Rolls: 20", "Rolls: 20 15"],
  ["the same place", "Dear", "Dear Ada", "Dear Ben", "Dear Ben Ada"],
  ["the same change", "Teh end", "The end", "The end", "The end"],
  ["a new paragraph each, in the same place", "Offer", "Offer|Mine", "Offer|Theirs", "Offer|Theirs|Mine"],
  [
    "a new paragraph between two that the other went on with",
    "Bread|Rolls",
    "Bread|Cakes|Rolls",
    "Bread 2.10|Rolls 0.60|Call us",
    "Bread 2.10|Cakes|Rolls 0.60|Call us",
  ],
  [
    "a paragraph whose neighbours the other parted",
    "Do|Bread |Rol",
    "Do|Bread |Fresh Rol",
    "Do it|Now|Bread and |Rolls for all",
    "Do it|Now|Bread and |Fresh Rolls for all",
  ],
  ["an empty document", "", "Mine", "Theirs", "Theirs|Mine"],
  ["a paragraph taken out and written in", "Offer|Rolls", "Offer", "Offer|Rolls 0.60", "Offer|Rolls 0.60"],
  ["a paragraph parted and written in", "Bread and rolls", "Bread| and rolls", "Bread and rolls!", "Bread| and rolls!"],
  ["paragraphs joined and written in", "Bread|Rolls", "BreadRolls", "Bread|Rolls!", "BreadRolls!"],
  ["all written anew, and a paragraph added within", "One|Two", "A|B|C", "One|Ben’s|Two", "A|B|C|Ben’s"],
  ["moved, and written in elsewhere", "A1|B2|C3|D4", "D4|A1|B2|C3", "A1|B2!|C3|D4", "D4|A1|B2!|C3"],
])("merges the texts of two people: %s", (_what, base, mine, theirs, both) => {
  expect(merge(paragraphs(base), paragraphs(mine), paragraphs(theirs))).toEqual(paragraphs(both));
});

test.each([
  ["<p>A</p>", '<p style="text-align: center">A</p>', "<h2>A</h2>", '<p style="text-align: center">A</p>'],
  [
    "<ul><li>A</li><li>B</li></ul>",
    "<ul><li>A1</li><li>B</li></ul>",
    "<ul><li>A</li><li>B</li><li>C</li></ul>",
    "<ul><li>A1</li><li>B</li><li>C</li></ul>",
  ],
  ["<p>A &amp; B</p>", "<p>A &lt; B</p>", "<p>A &amp; <b>B</b></p>", "<p>A &lt; <b>B</b></p>"],
  ['<p><img alt="a > b"></p>', '<p>x<img alt="a > b"></p>', '<p><img alt="a > b">y</p>', '<p>x<img alt="a > b">y</p>'],
])("keeps the markup of %s", (base, mine, theirs, both) => {
  expect(merge([base], [mine], [theirs])).toEqual([both]);
});

test.each([
  ["what somebody went on with", "We bake", "We bake bread", "Today we bake bread!", "Today we bake!"],
  ["a line that others wrote around", "Offer|Bread|Rolls", "Offer|Rolls", "Offer!|Rolls|Cakes", "Offer!|Bread|Rolls|Cakes"],
  [
    "the last line, where a colleague wrote another",
    "Offer|Bread and rolls",
    "Offer",
    "Offer|Cakes",
    "Offer|Cakes|Bread and rolls",
  ],
  ["a line that came back", "Offer|Bread|Rolls", "Offer|Rolls", "Offer|Bread comes warm|Rolls", "Offer|Bread comes warm|Rolls"],
  ["a line that came back, deleted within a word", "Offer|Bread co", "Offer", "Offer|Bread comes warm", "Offer|Bread comes warm"],
  ["all lines, which came back", "Offer|Bread|Rolls", "", "Offer|Bread comes warm|Rolls", "Offer|Bread comes warm|Rolls"],
  [
    "words of a line that was rewritten",
    "We sell bread",
    "We sell bread from seven",
    "Fresh loaves each day",
    "Fresh loaves each day",
  ],
  ["a sentence that was corrected", "We sell nice bread", "You buy warm rolls", "You buy hot rolls", "You buy hot rolls"],
  ["two lines, one of them rewritten", "Offer|Regards", "Offer now|Regards, Ada", "A letter|Regards, Ada", "A letter|Regards"],
])("undoes %s, without creating text that nobody wrote", (_what, before, after, now, then) => {
  expect(unmake(paragraphs(before), paragraphs(after), paragraphs(now))).toEqual(paragraphs(then));
});

/** Pseudo-random numbers with a fixed seed. */
function chance(seed: number) {
  return (below: number) => {
    seed = (seed * 1_103_515_245 + 12_345) % 2 ** 31;
    return Math.floor((seed / 2 ** 31) * below);
  };
}
test("never loses a written word, whatever else was changed", () => {
  const pick = chance(7);
  for (let round = 0; round < 2_000; round++) {
    const base = Array.from({ length: pick(5) }, (_, at) => `<p>${"the old text of it ".repeat(pick(3))}${at}</p>`);
    const written: string[] = [];
    const work = (name: string) => {
      const blocks = [...base];
      for (let step = 0; step <= pick(3); step++) {
        const at = pick(blocks.length + 1);
        const word = ` ${name}${round}x${step} `;
        if (pick(4) === 0) blocks.splice(pick(blocks.length + 1), 1);
        else if (pick(2) || !blocks[at]) blocks.splice(at, 0, `<p>${word}</p>`);
        else {
          const place = 3 + pick(blocks[at].length - 6);
          blocks[at] = blocks[at].slice(0, place) + word + blocks[at].slice(place);
        }
      }
      written.push(...(blocks.join("").match(new RegExp(`${name}\\d+x\\d+`, "g")) ?? []));
      return blocks;
    };
    const [mine, theirs] = [work("mine"), work("theirs")];
    const both = merge(base, mine, theirs).join("");
    for (const word of written) expect(both, JSON.stringify({ base, mine, theirs, both })).toContain(word);
    expect(merge(base, mine, base)).toEqual(mine);
    expect(merge(base, base, theirs)).toEqual(theirs);
  }
});

test("splits paragraphs that others edit, and never duplicates a word", () => {
  const pick = chance(3);
  const html = (lines: string[][]) => lines.map((words) => `<p>${words.length ? `${words.join(" ")}&nbsp;` : "<br>"}</p>`);
  for (let round = 0; round < 2_000; round++) {
    let count = 0;
    const words = (most: number) => Array.from({ length: pick(most) }, () => `word${count++}`);
    const base = Array.from({ length: 1 + pick(5) }, () => words(4));
    const work = () => {
      const lines = [...base];
      for (let step = pick(4); step >= 0; step--) {
        const [line, at] = [pick(lines.length), pick(4)];
        const [before, after] = [lines[line]!.slice(0, at), lines[line]!.slice(at)];
        lines.splice(line, 1, ...(pick(2) ? [before, after] : [[...before, `word${count++}`, ...after]]));
      }
      return lines;
    };
    const [mine, theirs] = [work(), work()];
    const both = merge(html(base), html(mine), html(theirs));
    const found = both.join().match(/word\d+/g) ?? [];
    expect([...found].sort(), JSON.stringify({ base, mine, theirs, both })).toEqual(
      Array.from({ length: count }, (_, at) => `word${at}`).sort(),
    );
  }
});

test("a document merges changes by pages and agents that are based on an older version", { timeout: 60_000 }, async () => {
  const { api } = await (await serve()).signUp();
  const workspace = api.newBrimloFromBlueprint("document") as unknown as RpcStub<Workspace>;
  const { defaultBrimloId } = await workspace.getMetadata();
  const document = await workspace.getBrimlo(defaultBrimloId!).connectToBrimlo();
  type Answer = { isKept: boolean; revision: number; blocks?: string[] };
  const save = (page: string, number: number, revision: number, text: string) =>
    document.save!({ page, number, revision, title: "", blocks: paragraphs(text) }) as Promise<Answer>;
  const kept = async () => {
    const { revision, blocks } = (await document.getDocument!()) as { revision: number; blocks: { html: string }[] };
    return { revision, text: blocks.map(({ html }) => html.slice(3, -4)).join("|") };
  };

  const first = await save("ada", 1, 0, "Offer|Rolls");
  expect(first).toEqual({ isKept: true, revision: expect.any(Number) });
  await save("ben", 1, first.revision, "Offer|Rolls|Ben");
  const both = await save("ada", 2, first.revision, "Offer now|Rolls");
  expect(both).toMatchObject({ isKept: true, blocks: paragraphs("Offer now|Rolls|Ben") });
  // Ada's page didn't get the response, so it sends its whole text again, with additions.
  await save("ada", 4, first.revision, "Offer now or never|Rolls");
  // A delayed call, older than the stored text.
  await save("ada", 3, first.revision, "Offer now or|Rolls");
  const read = await kept();
  expect(read.text).toBe("Offer now or never|Rolls|Ben");
  // The base of this change is unknown to the server, and the page is told so.
  expect(await save("cleo", 1, 1, "Cleo")).toMatchObject({ isKept: false, revision: read.revision });

  // Ben edits the document while the agent is working.
  await save("ben", 2, read.revision, "Offer now or never|Rolls|Ben, too");
  const blocks = paragraphs("Offer|Rolls 0.60|Cakes 3.20|Ben");
  await expect(document.setDocument!({ blocks })).rejects.toThrow("Read it with getDocument");
  expect(await document.setDocument!({ revision: read.revision, blocks })).toContain("what others wrote meanwhile");
  expect((await kept()).text).toBe("Offer|Rolls 0.60|Cakes 3.20|Ben, too");
  // A preview of the agent's text may arrive after the final text, and must not hide Ben's edit.
  await document.previewDraft!({ blocks: [...blocks.slice(0, 3), "<p>Be"] });
  expect(await document.look!(0, 0)).not.toHaveProperty("draft");
  await document.previewDraft!({ blocks: ["<p>Something else"] });
  expect(await document.look!(0, 0)).toHaveProperty("draft");
  await document.previewDraft!({ blocks: [] });
  expect(await document.look!(0, 1)).not.toHaveProperty("draft");

  // Two people edit a table written by an agent. Browsers complete its missing tags.
  const { revision } = await kept();
  await document.setDocument!({ revision, blocks: ["<p>Prices</p>", "<table><tr><td>Rolls</td><td>0.60</td></tr></table>"] });
  const [adas, table] = ["0.60 each", "0.60"].map(
    (price) => `<table><tbody><tr><td>Rolls</td><td>${price}</td></tr></tbody></table>`,
  );
  const shown = { revision: (await kept()).revision, read: [0, table], title: "Prices", number: 9 };
  await document.save!({ ...shown, page: "ada", blocks: ["<p>Prices</p>", adas] });
  await document.save!({ ...shown, page: "ben", blocks: ["<p>Prices now</p>", table] });
  // Dora's page was closed before it had received the document.
  await save("dora", 1, -1, "Dora");
  expect(await document.getDocument!()).toMatchObject({
    title: "Prices",
    blocks: [{ html: "<p>Prices now</p>" }, { html: adas }, { html: "<p>Dora</p>" }],
  });
});

test("in a sheet, colours and typed values are merged, and an agent can't overwrite a cell that it hasn't read", {
  timeout: 60_000,
}, async () => {
  const { api } = await (await serve()).signUp();
  const workspace = api.newBrimloFromBlueprint("spreadsheet") as unknown as RpcStub<Workspace>;
  const { defaultBrimloId } = await workspace.getMetadata();
  const sheet = await workspace.getBrimlo(defaultBrimloId!).connectToBrimlo();
  const read = async () => {
    const { revision, cells } = (await sheet.getDocument!()) as { revision: number; cells: Record<string, object> };
    return { revision, cells: cells["1"]! };
  };
  const write = (from: string, text: string, revision?: number) => sheet.writeSheet!({ from, rows: [[text]], revision });
  await sheet.writeSheet!({ rows: [["Berg", "10"], ["Cole"]] });

  // Both edit the same cell. The person who colours it hasn't received the other's value yet.
  const [first, before] = [await read(), { "cell/1/B1": { value: "10" } }];
  await sheet.change!({ "cell/1/B1": { value: "25" } }, first.revision, before);
  await sheet.change!({ "cell/1/B1": { value: "10", fmt: { b: true } } }, first.revision, before);
  const both = { A1: { value: "Berg" }, A2: { value: "Cole" }, B1: { value: "25", fmt: { b: true } } };
  expect((await read()).cells).toEqual(both);

  // An agent may fill empty cells without reading them.
  for (const revision of [undefined, first.revision]) await expect(write("B1", "12", revision)).rejects.toThrow("getDocument");
  await write("B2", "20");
  const { revision } = await read();
  await write("B1", "26", revision);
  // Ada's page deletes the value 25 that it still shows. This must not delete the value that the agent has written in the meantime.
  const shown = { value: "25", fmt: { b: true } };
  await sheet.change!({ "cell/1/B1": { ...shown, value: "" } }, revision, { "cell/1/B1": shown });
  await sheet.change!({ "row/1/2000001": { before: 1, turn: 1 } }, revision, {});
  for (const since of [undefined, revision]) await expect(write("C2", "paid", since)).rejects.toThrow("getDocument");
  await write("C2", "paid", (await read()).revision);
  expect((await read()).cells).toEqual({
    A2: { value: "Berg" },
    A3: { value: "Cole" },
    B2: { value: "26", fmt: { b: true } },
    B3: { value: "20" },
    C2: { value: "paid" },
  });
});

test("a page's repeated call counts once, next to the changes of others", { timeout: 60_000 }, async () => {
  const { api } = await (await serve()).signUp();
  type Records = Record<string, object | null>;
  async function begin(starter: string) {
    const workspace = api.newBrimloFromBlueprint(starter) as unknown as RpcStub<Workspace>;
    const { defaultBrimloId } = await workspace.getMetadata();
    const app = await workspace.getBrimlo(defaultBrimloId!).connectToBrimlo();
    return {
      save: (page: string, ...changes: [number: number, before: Records, records: Records][]) =>
        app.save!({ page, revision: 0, changes: changes.map(([number, before, records]) => ({ number, before, records })) }),
      read: async () => ((await app.look!(0)) as { records: Records }).records,
    };
  }

  const sheet = await begin("spreadsheet");
  const [a1, b1] = ["cell/1/A1", "cell/1/B1"];
  const typed: [number, Records, Records] = [1, { [a1]: null }, { [a1]: { value: "Rye" } }];
  await sheet.save("ada", typed);
  await sheet.save("ben", [1, { [a1]: { value: "Rye" } }, { [a1]: null }]);
  // Ada's page is offline while Ben makes many changes.
  for (let number = 2; number < 1_100; number++) await sheet.save("ben", [number, {}, {}]);
  await sheet.save("ada", typed, [4, { [b1]: null }, { [b1]: { value: "12" } }]);
  // The first call arrives late, a second time.
  await sheet.save("ada", typed);
  expect(await sheet.read()).toEqual({ "sheet/1": expect.anything(), [b1]: { value: "12" } });
  // Both change an amount above 1,000, Ben to a word.
  const amount = { [b1]: { value: "1.250", comma: true } };
  await sheet.save("ben", [1_100, { [b1]: { value: "12" } }, amount], [1_101, amount, { [b1]: { value: "open" } }]);
  await sheet.save("ada", [5, amount, { [b1]: { value: "1.350", comma: true } }]);
  expect(await sheet.read()).toMatchObject({ [b1]: { value: "1.350", comma: true } });

  const deck = await begin("presentation");
  const block = (text: string) => ({ "block/1/a": { type: "text", props: { text }, place: 1 } });
  await deck.save("ben", [1, { "block/1/a": null }, block("Rolls")]);
  const written: [number, Records, Records] = [1, block("Rolls"), block("Rolls and t")];
  await deck.save("ada", written);
  await deck.save("ben", [2, block("Rolls and t"), block("Warm rolls and t")]);
  await deck.save("ada", written, [2, block("Rolls and t"), block("Rolls and tea")]);
  expect(await deck.read()).toMatchObject(block("Warm rolls and tea"));

  const workspace = api.newBrimloFromBlueprint("guests") as unknown as RpcStub<Workspace>;
  const guests = await workspace.getBrimlo((await workspace.getMetadata()).defaultBrimloId!).connectToBrimlo();
  const entry = { name: "Ann", people: "2", key: "0.25" };
  const [ann] = (await guests.add!(entry)) as { id: number }[];
  await guests.remove!(ann!.id);
  expect(await guests.add!(entry)).toEqual([]);
});
