import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createAppData } from "./app-data.ts";

test("moves that a crash left half told are finished again without taking away what came", () => {
  const folder = mkdtempSync(join(tmpdir(), "app-data-"));
  const data = createAppData(folder);
  const app = { workspaceId: "shop", brimloId: 1 };
  const root = join(folder, "shop/1");
  const own = data.nameOf({ chatId: 7 });
  mkdirSync(join(root, own), { recursive: true });
  writeFileSync(join(root, own, "entries"), "Ann");

  // The app is accepted for the first time: nothing stands where its accepted data will.
  const accepted = data.nameOf({ chatId: null });
  data.move(app, 2, "ada", [
    [accepted, data.keptAs(2)],
    [own, accepted],
  ]);
  cpSync(join(root, "moves.json"), join(folder, "noted"));
  data.finishMoves(app);
  cpSync(join(folder, "noted"), join(root, "moves.json"));
  data.finishMoves(app);
  expect(readFileSync(join(root, accepted, "entries"), "utf8")).toBe("Ann");
  expect(existsSync(join(root, data.keptAs(2)))).toBe(false);
});
