/*
 * Operates the presentation app inside its frame with mouse and keyboard, and compares the result
 * with the deck that the server has stored. Setup creates a workspace from a blueprint and keeps
 * one RPC connection to its app, which serves both to read the deck and to write to it as an agent
 * would. Both tests use this one deck, so the second adds a slide at the end and works there.
 * Edits arrive on the server with a delay, so checks on them are repeated until they hold.
 */
import type { RpcStub } from "capnweb";
import type { FrameLocator, Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { BrimloConnection, Workspace } from "../../server-api/index.ts";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, launch, until } from "../launch.ts";
import { slowConnection } from "../slow-connection.ts";

let page: Page;
let deck: FrameLocator;
let kept: BrimloConnection;
beforeAll(async () => {
  const app = await launch();
  const ada = await newPerson(app, "ada");
  const workspace = (await ada.account.newBrimloFromBlueprint("presentation")) as unknown as RpcStub<Workspace>;
  const { id, defaultBrimloId } = await workspace.getMetadata();
  kept = (await (await workspace.getBrimlo(defaultBrimloId!)).connectToBrimlo()) as unknown as BrimloConnection;
  page = app.page;
  await signIn(app, ada.token);
  await goTo(page, `/workspace/${id}`);
  deck = page.frameLocator('iframe[title="App UI"]');
});

type Deck = { revision: number; slides: { id: string; blocks: { type: string; x: number; y: number; props: object }[] }[] };
const read = async () => (await kept.getDeck!()) as Deck;
/**
 * Takes one array of blocks per slide. The numbers of slides and blocks and their order must match
 * exactly, but a block may have more fields than the expected one: have([title], [title]) asks for
 * two slides with one block each and ignores further block fields.
 */
const have = (...slides: object[][]) =>
  until(async () =>
    expect((await read()).slides.map(({ blocks }) => blocks)).toEqual(
      slides.map((blocks) => blocks.map((block) => expect.objectContaining(block))),
    ),
  );

test("slides are written, rearranged and undone while an agent edits, too", async () => {
  await deck.getByLabel("Add to the slide").click();
  await deck.getByRole("button", { name: "Title", exact: true }).click();
  await page.keyboard.type("Our offer");
  // Escape ends the typing but keeps the element selected, which is why Enter can open it again.
  await page.keyboard.press("Escape");
  // Enter continues in the text.
  await page.keyboard.press("Enter");
  await page.keyboard.type(" now");
  await page.keyboard.press("Escape");
  const title = { type: "title", x: 80, y: 80, props: { text: "Our offer now" } };
  await have([title]);

  // An empty element is removed.
  await deck.getByLabel("Add to the slide").click();
  await deck.getByRole("button", { name: "List" }).click();
  // Leaving the list without any text must drop the new block, so the deck is back to the title
  // alone.
  await deck.getByPlaceholder("A line for each point").press("Escape");
  await have([title]);

  const scan = { name: "scan.tiff", mimeType: "image/tiff", buffer: Buffer.from("II*") };
  await deck.locator("input[type=file]").setInputFiles(scan);
  await deck.getByText("This picture can't be read. Save it as JPEG or PNG.").waitFor();

  const onSlide = deck.getByRole("button", { name: "title: Our offer now" });
  const place = (await onSlide.boundingBox())!;
  await page.mouse.move(place.x + 20, place.y + 8);
  await page.mouse.down();
  // The intermediate steps make this a drag and not a jump. The pointer travels 40 screen pixels,
  // but the slide may be drawn at another scale, so the check below asks only for more than 100,
  // starting from 80.
  await page.mouse.move(place.x + 60, place.y + 48, { steps: 4 });
  await page.mouse.up();
  await until(async () => expect((await read()).slides[0]!.blocks[0]!.x).toBeGreaterThan(100));
  // A single undo must take back the whole drag, both x and y.
  await page.keyboard.press("Control+z");
  await have([title]);

  // Keeps the revision from before the duplication, to serve as an outdated one further down.
  const before = await read();
  await deck.getByLabel("This slide").click();
  await deck.getByRole("button", { name: "Duplicate" }).click();
  await have([title], [title]);
  await onSlide.click();
  // The copy is the slide on display after duplicating, so the key moves the copy's title from y
  // 80 to 84 and leaves the first slide alone.
  await page.keyboard.press("ArrowDown");
  await have([title], [{ ...title, y: 84 }]);

  // An agent changes only the slide that it has read.
  const [first, second] = (await read()).slides;
  const list = { type: "bulletList", x: 80, y: 200, props: { text: "Rolls\nBread" } };
  // Spreading first keeps the slide's id, so this replaces that slide. The revision is current,
  // and the other slide stays as it was.
  await kept.writeSlides!({ revision: (await read()).revision, slides: [{ ...first!, blocks: [title, list] }] });
  await have([title, list], [{ ...title, y: 84 }]);
  // The second slide was created and moved after this older revision, so the write must be refused
  // and not overwrite the move.
  await expect(kept.writeSlides!({ revision: before.revision, slides: [second!] })).rejects.toThrow("Others changed that slide");

  await deck.getByRole("button", { name: "Slide 1" }).click();
  // The line break of the text reads as a space in the button's name.
  await deck.getByRole("button", { name: "bulletList: Rolls Bread" }).click();
  await page.keyboard.press("Delete");
  await have([title], [{ ...title, y: 84 }]);

  // In presentation mode only the slide is shown, and a clicker's keys change slides.
  await deck.getByRole("button", { name: "Present" }).click();
  await deck.getByRole("toolbar").waitFor({ state: "hidden" });
  // From slide 1 of 2 the keys lead to 2, stay at 2, go back to 1 and forward to 2. Wrapping
  // around at the end would finish on slide 1 instead.
  for (const key of ["PageDown", "PageDown", "PageUp", "PageDown"]) await page.keyboard.press(key);
  // Waits for attached and not for visible, since the navigation is hidden while presenting.
  await deck.locator('nav [aria-current="true"][aria-label="Slide 2"]').waitFor({ state: "attached" });
  await page.keyboard.press("Escape");
  await deck.getByRole("button", { name: "Slide 2" }).waitFor();
});

test("two people edit one text of a slide at the same time without losing text", async () => {
  const other = await page.context().newPage();
  const line = await slowConnection(other);
  await other.goto(page.url());
  // Without an id and a revision the slide is added as a new last one. Its number is therefore
  // read from the deck's length, for example Slide 3 if two are left from the first test.
  await kept.writeSlides!({ slides: [{ blocks: [{ type: "bulletList", x: 80, y: 80, props: { text: "Rolls\nBread" } }] }] });
  const textOf = (one: Page) => one.frameLocator('iframe[title="App UI"]').getByPlaceholder("A line for each point");
  for (const one of [page, other]) {
    const slides = one.frameLocator('iframe[title="App UI"]');
    await slides.getByRole("button", { name: `Slide ${(await read()).slides.length}` }).click();
    await slides.getByRole("button", { name: "bulletList" }).click();
    await one.keyboard.press("Enter");
    await textOf(one).waitFor();
  }
  // Checks the stored text first and then both open text fields, so it holds only when the server
  // and both people agree.
  const haveText = async (text: string) => {
    await until(async () => expect((await read()).slides.at(-1)!.blocks[0]!.props).toEqual({ text }));
    for (const one of [page, other]) await until(async () => expect(await textOf(one).inputValue()).toBe(text));
  };
  // Puts the first person's cursor at the end of "Rolls". The other one's stays at the end of
  // "Bread", so the two insert at different places, and each position shifts as the other types.
  await page.keyboard.press("Control+Home");
  await page.keyboard.press("End");
  await Promise.all([
    page.keyboard.type(" of rye\nCakes & pies", { delay: 60 }),
    other.keyboard.type(" from <our> oven\nCoffee", { delay: 90 }),
  ]);
  await haveText("Rolls of rye\nCakes & pies\nBread from <our> oven\nCoffee");
  // Ada's undo affects only her own text.
  while ((await textOf(page).inputValue()).includes("pies")) await page.keyboard.press("Control+z");
  await until(async () => expect(JSON.stringify(await read())).not.toContain("pies"));
  expect(await textOf(page).inputValue()).toContain("Bread from <our> oven\nCoffee");
  // How many letters one step covers isn't fixed, so undo and redo are repeated until the word is
  // gone or back.
  while (!(await textOf(page).inputValue()).includes("pies")) await page.keyboard.press("Control+Shift+z");
  await haveText("Rolls of rye\nCakes & pies\nBread from <our> oven\nCoffee");

  // The server has the text, but its response never arrives.
  const answer = line.hold("save");
  await other.keyboard.type(" and t");
  await until(async () => expect(JSON.stringify(await read())).toContain("Coffee and t"));
  // Turns " and t" into " and milk" while the save containing the "t" is still unanswered. If that
  // save were applied again after the connection drops, a stray letter would remain.
  await other.keyboard.press("Backspace");
  await other.keyboard.type("milk");
  line.drop();
  answer();
  await haveText("Rolls of rye\nCakes & pies\nBread from <our> oven\nCoffee and milk");

  // If the person clicks elsewhere in the meantime, the rest is sent immediately, and only once.
  const late = line.hold("save");
  await other.keyboard.type(", t");
  await until(async () => expect(JSON.stringify(await read())).toContain("milk, t"));
  await other.keyboard.type("ea");
  // Moves the focus out of the frame, which ends the editing while "ea" is still waiting behind
  // the held save.
  await other.getByRole("button", { name: "Share workspace" }).focus();
  await until(async () => expect(await textOf(page).inputValue()).toContain("milk, tea"));
  await page.keyboard.press("Control+End");
  // The other person's "s" comes after "tea", so sending "ea" a second time would show as a wrong
  // ending when the held answer is released.
  await page.keyboard.type("s");
  await until(async () => expect(JSON.stringify(await read())).toContain("milk, teas"));
  late();
  const slides = other.frameLocator('iframe[title="App UI"]');
  // The element is a button again because its editing has ended, and its name shows the merged
  // text on the slow page.
  await slides.getByRole("button", { name: /^bulletList: .*Coffee and milk, teas$/ }).waitFor();
  await slides.getByText("Saved").waitFor();
  await other.close();
});
