import type { RpcStub } from "capnweb";
import type { FrameLocator, Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { BrimloConnection, Workspace } from "../../server-api/index.ts";
import { newPerson, signIn } from "../accounts.ts";
import { launch, until } from "../launch.ts";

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
  await page.goto(`http://velmo-app.localhost/workspace/${id}`);
  deck = page.frameLocator('iframe[title="App UI"]');
});

type Deck = { revision: number; slides: { id: string; blocks: { type: string; x: number; y: number; props: object }[] }[] };
const read = async () => (await kept.getDeck!()) as Deck;
const have = (...slides: object[][]) =>
  until(async () =>
    expect((await read()).slides.map(({ blocks }) => blocks)).toEqual(
      slides.map((blocks) => blocks.map((block) => expect.objectContaining(block))),
    ),
  );

test("people write slides, move what is on them, and take it back, beside an agent", async () => {
  await deck.getByLabel("Add to the slide").click();
  await deck.getByRole("button", { name: "Title", exact: true }).click();
  await page.keyboard.type("Our offer");
  await page.keyboard.press("Escape");
  // Enter goes on writing.
  await page.keyboard.press("Enter");
  await page.keyboard.type(" now");
  await page.keyboard.press("Escape");
  const title = { type: "title", x: 80, y: 80, props: { text: "Our offer now" } };
  await have([title]);

  // What nobody wrote in is gone again.
  await deck.getByLabel("Add to the slide").click();
  await deck.getByRole("button", { name: "List" }).click();
  await deck.getByPlaceholder("A line for each point").press("Escape");
  await have([title]);

  const onSlide = deck.getByRole("button", { name: "title: Our offer now" });
  const place = (await onSlide.boundingBox())!;
  await page.mouse.move(place.x + 20, place.y + 8);
  await page.mouse.down();
  await page.mouse.move(place.x + 60, place.y + 48, { steps: 4 });
  await page.mouse.up();
  await until(async () => expect((await read()).slides[0]!.blocks[0]!.x).toBeGreaterThan(100));
  await page.keyboard.press("Control+z");
  await have([title]);

  const before = await read();
  await deck.getByLabel("This slide").click();
  await deck.getByRole("button", { name: "Duplicate" }).click();
  await have([title], [title]);
  await onSlide.click();
  await page.keyboard.press("ArrowDown");
  await have([title], [{ ...title, y: 84 }]);

  // An agent changes the slide that it read, and no other.
  const [first, second] = (await read()).slides;
  const list = { type: "bulletList", x: 80, y: 200, props: { text: "Rolls\nBread" } };
  await kept.writeSlides!({ revision: (await read()).revision, slides: [{ ...first!, blocks: [title, list] }] });
  await have([title, list], [{ ...title, y: 84 }]);
  await expect(kept.writeSlides!({ revision: before.revision, slides: [second!] })).rejects.toThrow("Others changed that slide");

  await deck.getByRole("button", { name: "Slide 1" }).click();
  await deck.getByRole("button", { name: "bulletList: Rolls Bread" }).click();
  await page.keyboard.press("Delete");
  await have([title], [{ ...title, y: 84 }]);
});
