/*
 * Checks that progress reported after a failed upload doesn't keep the folder marked as being
 * published.
 */
import { expect, test, vi } from "vitest";
import { publish } from "./progress.ts";
import { publishFolderAsSite } from "./publish-folder.ts";

vi.mock("./publish-folder.ts", () => ({ publishFolderAsSite: vi.fn() }));

test("a folder can be published again after a failed upload whose other files still report progress", async () => {
  vi.stubGlobal("requestAnimationFrame", () => 0);
  vi.spyOn(console, "error").mockReturnValue();
  let report = () => {};
  vi.mocked(publishFolderAsSite).mockImplementation(async (_api, _folder, { onProgress }) => {
    report = () => onProgress({ stage: "uploading", done: 2, total: 3 });
    report();
    throw new Error("The connection was lost.");
  });
  for (const attempt of [1, 2]) {
    await publish(null as never, "/work/shop");
    // Plays a file that finishes late. If it registered the folder again, the second `publish`
    // would return early and the call count would stay at 1.
    report();
    expect(publishFolderAsSite).toHaveBeenCalledTimes(attempt);
  }
});
