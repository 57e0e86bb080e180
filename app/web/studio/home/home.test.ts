/*
 * Tests the logic behind the home page without rendering it: reading a checklist from a request,
 * adding a kind's instruction to a text, and the small runner game. The instruction tests check
 * that the person's own words and the positions that point into them survive the added text. The
 * game is played frame by frame with fixed time steps and a fixed random value, so each run gives
 * the same result.
 */
import { expect, test } from "vitest";
import { personTextRange } from "../../../common/kind-instructions.ts";
import { applyKindInstruction, withInstructionHere } from "./kind-request.ts";
import { findStudioKind, STUDIO_KINDS } from "./kinds.ts";
import { extractRequestChecklist } from "./request-checklist.ts";
import { GROUND, jump, newWorld, PLAYER, step } from "./runner-world.ts";

// Each row is a request, the expected subject and then the expected features. A null subject can
// still come with features, as in the platformer row. "Bots, bots; clocks, etc." shows that
// repeats that differ only in case and a closing "etc." are dropped.
test.each<[request: string, subject: string | null, ...features: string[]]>([
  ["Make a racing game with 3 tracks, a garage and nitro boosts.", "racing game", "3 tracks", "a garage", "nitro boosts"],
  ["Hi there! Can you make me a snake game with power-ups and a leaderboard?", "snake game", "power-ups and a leaderboard"],
  ["I'd like to create a chess game featuring: Bots, bots; clocks, etc.", "chess game", "Bots", "clocks"],
  ["A platformer:\n- double jump\n2) 3 worlds\n• Also boss fights!", null, "double jump", "3 worlds", "boss fights"],
  ["St. Patrick's Day puzzle game with 2 modes", "St. Patrick's Day puzzle game", "2 modes"],
  ["A game with enemies that shoot when you jump", "game", "enemies that shoot when you jump"],
  // Texts that aren't a plain list return no features: a wrong checklist would be worse than none.
  ["Dr. Who themed puzzle game with 2 modes", null],
  ["Build a game where the player has a sword and a shield.", null],
  ["- double jump\nIf it rains, show a game with umbrellas", null],
  ["A game with 3 levels, when you win, fireworks", null],
  ["A game with lives, (boss fight, and coins", null],
  ["Thanks for the help", null],
])("%s", (request, subject, ...features) => expect(extractRequestChecklist(request)).toEqual({ subject, features }));

// Guards against patterns whose time grows much faster than the text. Each run is repeated 20,000
// times, so "i would " alone makes 160,000 characters, and all seven texts share one budget of a
// second.
test("parses long texts without spaces or sentence ends quickly", () => {
  const started = performance.now();
  for (const run of [".", " ", "!a", "and ", "1", "i would ", ","]) extractRequestChecklist(`A game with ${run.repeat(20_000)}x`);
  expect(performance.now() - started).toBeLessThan(1_000);
});

test("mentions keep their position in the text after the instruction is added", () => {
  const text = "Use [0] for a Site";
  // Position 4 with length 3 covers "[0]", and 14 with length 4 covers "Site". Both count from the
  // start of the person's text, so they must be shifted by whatever is put in front of it.
  const mention = { position: 4, length: 3, gatekeeperId: "g", description: { title: "T", url: "https://a.example" } };
  const sent = applyKindInstruction(
    findStudioKind("game"),
    text,
    [mention],
    [{ position: 14, length: 4, noun: "Site", icon: "appWindow" }],
  );
  const wordsAt = ({ position, length }: { position: number; length: number }) => sent.text.slice(position, position + length);
  expect([...(sent.capsules ?? []), ...(sent.formats ?? [])].map(wordsAt)).toEqual(["[0]", "Site"]);
  // Blank text without mentions comes back unchanged, with no instruction added.
  expect(applyKindInstruction(findStudioKind("game"), " ", null, null)).toEqual({ text: " ", capsules: null, formats: null });
});

test.each(STUDIO_KINDS)(
  "a request for $id contains the person's text and mentions only features that exist where the task runs",
  (kind) => {
    // The blank line and the list item check that the range finds the whole text, not just its
    // first paragraph.
    const text = "A game with bees,\n\n- honey";
    const here = withInstructionHere(kind, text);
    for (const sent of [applyKindInstruction(kind, text, null, null).text, here])
      expect(sent.slice(...personTextRange(sent))).toBe(text);
    expect(here).not.toMatch(/Binding|Add resource|Export menu/);
  },
);

test("the runner game is lost by standing still, and can be won by jumping in time", () => {
  const run = (play: (world: ReturnType<typeof newWorld>) => void) => {
    const world = newWorld();
    let frames = 0;
    // `step` returns a falsy value once the game is lost. Reaching 5,000 frames therefore means
    // surviving 80 seconds of game time at 16 ms a frame.
    while (frames < 5_000 && step(world, 16, 600, () => 0.5)) {
      frames++;
      play(world);
    }
    return { world, frames };
  };
  const still = run(() => {});
  // At the starting speed of 0.28, all 5,000 frames would cover 22,400, so a distance below 1,000
  // shows that the run ended early.
  expect(still.world.distance).toBeGreaterThan(900);
  expect(still.world.distance).toBeLessThan(1_000);
  let top = GROUND;
  const jumping = run((world) => {
    top = Math.min(top, GROUND - PLAYER + world.y);
    // Jumps when a block is at most 110 ms of travel beyond x = 74. The window grows with the
    // speed: about 31 wide at 0.28 and 68 at 0.62.
    if (world.blocks.some(({ x }) => x > 74 && x < 74 + world.speed * 110)) jump(world);
  });
  expect([jumping.frames, jumping.world.speed]).toEqual([5_000, 0.62]);
  // The player never leaves the canvas.
  expect(top).toBeGreaterThan(0);

  // One step of a minute, as after a pause, counts as 32 ms only: the distance is 0.28 × 32 = 8.96
  // and not 16,800.
  const paused = newWorld();
  step(paused, 60_000, 600);
  expect(paused.distance).toBeCloseTo(0.28 * 32);
});
