/*
 * Tests the attachment tray together with its two real destinations, the cloud and a task on this
 * computer. Most tests use a harness whose uploads stay pending until the test ends them by name,
 * which makes it possible to act in the middle of an upload. Discards and notices are recorded in
 * arrays and compared as a whole, so an unexpected extra one fails the test too. The last test
 * uses uploads that finish at once, and checks sizes and contents instead of timing.
 */
import { expect, test } from "vitest";
import { createAttachmentTray, summarizeAttachments } from "./attachment-tray.ts";
import { cloudDestination } from "./cloud-attachments.ts";
import { partsOf, taskDestination } from "./task-attachments.ts";

/** A tray whose uploads finish when the test calls `finish`. */
function trayWith({ max = 10 } = {}) {
  const log: string[] = [];
  const toasts: string[] = [];
  // Uploads that have begun and not ended, in the order they began. Files that still queue for a
  // worker are not in it.
  const waiting: { name: string; finish: (error?: Error) => void }[] = [];
  const destination = cloudDestination({
    maxAttachments: max,
    notify: ({ title }) => toasts.push(title),
    prepare: async (file) => ({ blob: file, mimeType: "text/plain" }),
    upload: ({ name }) =>
      new Promise((resolve, reject) => {
        // The file name doubles as the reference id, so that assertions can tell uploads apart.
        const uploaded = { reference: { id: name }, discard: () => log.push(`discard ${name}`) };
        waiting.push({ name, finish: (error) => (error ? reject(error) : resolve(uploaded)) });
      }),
  });
  const tray = createAttachmentTray(destination);
  // A timer fires after the pending promise callbacks have run, so the tray has caught up before
  // the next assertion.
  const settle = () => new Promise((resolve) => setTimeout(resolve, 5));
  return {
    tray,
    destination,
    log,
    toasts,
    waiting: () => waiting.map(({ name }) => name),
    add: (...names: string[]) => tray.addFiles(names.map((name) => new File([name], name))).then(settle),
    // Ends one upload, with a failure if an error is given. When no upload is waiting, the name
    // doesn't matter and the call only settles; the tests write finish("nothing") for that.
    async finish(name: string, error?: Error) {
      waiting
        .splice(
          waiting.findIndex((upload) => upload.name === name),
          1,
        )[0]
        ?.finish(error);
      await settle();
    },
    idOf: (name: string) => tray.get().find((item) => item.name === name)?.id as string,
  };
}

test("sending takes the uploaded files, and discards none of them", async () => {
  const { tray, log, add, finish } = trayWith();
  await add("a", "b");
  await finish("a");
  await finish("b", new Error("Too large"));
  const going = tray.beginSending();
  expect(going).toMatchObject({ carried: [{ reference: { id: "a" } }], failed: [{ name: "b", reason: "Too large" }] });
  going.sent();
  // Sending empties the tray, including the failed "b". The log stays empty because beginSending
  // gave up the tray's right to discard these uploads.
  expect([tray.get(), log]).toEqual([[], []]);
});

test("a file removed during its upload is discarded when the upload ends, and later files stay", async () => {
  const { tray, log, add, finish, idOf } = trayWith();
  await add("a", "b");
  // The upload of "a" is still pending, so there is nothing to discard yet. The tray does it when
  // the upload ends and finds its file gone.
  tray.remove([idOf("a")]);
  await finish("a");
  await finish("b");
  expect(log).toEqual(["discard a"]);
  const going = tray.beginSending();
  // Added between beginSending and sent, so it is not part of the message and must survive.
  await add("late");
  going.sent();
  expect(tray.get().map(({ name }) => name)).toEqual(["late"]);
});

test("a folder's files upload four at a time, and only failed ones are retried", async () => {
  const { tray, toasts, waiting, finish, idOf } = trayWith({ max: 6 });
  // The File constructor can't set webkitRelativePath, so an own property stands in for the
  // browser's value.
  const file = (name: string) => Object.defineProperty(new File(["a"], name), "webkitRelativePath", { value: `f/${name}` });
  const names = ["1.md", "2.md", "3.md", "4.md", "5.md", "6.md"];
  // A folder that exceeds the limit is rejected as a whole.
  tray.addFolder([...names, "7.md"].map(file));
  expect([tray.get(), toasts]).toEqual([[], ['"f" is too much for a message']]);
  await tray.addFiles(names.map(file));
  await finish("nothing");
  // Four of the six files hold the workers and two are queued. The toast count is still 1, since
  // six files just fit the limit.
  expect([waiting().length, toasts.length]).toEqual([4, 1]);
  await finish("f/1.md", new Error("Lost"));
  await finish("f/2.md");
  // A failed upload frees its worker just as a finished one does, so files 5 and 6 have taken the
  // places of 1 and 2.
  expect(waiting()).toEqual(["f/3.md", "f/4.md", "f/5.md", "f/6.md"]);
  // The loop runs over a copy of the names, so removing entries in finish doesn't disturb it.
  for (const name of waiting()) await finish(name);
  expect(summarizeAttachments(tray.get())).toEqual({ preparing: false, ready: 5, failed: [{ name: "f/1.md", reason: "Lost" }] });
  // Both ids are passed, but "f/2.md" is ready and is therefore left alone.
  tray.retry([idOf("f/1.md"), idOf("f/2.md")]);
  await finish("nothing");
  expect(waiting()).toEqual(["f/1.md"]);
  // The tray is full, and the folder's files are recognized as duplicates.
  await tray.addFiles([file("1.md")]);
  expect(toasts.at(-1)).toBe('Nothing to attach from "f"');
});

test("files move to another destination and back, and their uploads are discarded", async () => {
  const { tray, destination, log, add, finish, waiting } = trayWith();
  await add("notes.txt");
  await finish("notes.txt");
  tray.sendTo(taskDestination({ say: () => {} }));
  await finish("nothing");
  // The cloud upload is discarded once, and the file is prepared anew as a text part.
  expect([log, partsOf(tray.beginSending().carried)]).toEqual([["discard notes.txt"], [{ ...part("notes.txt") }]]);
  tray.sendTo(destination);
  await finish("nothing");
  // Going back reuses nothing: the file uploads again, and the tray is working until that ends.
  expect([waiting(), tray.isWorking()]).toEqual([["notes.txt"], true]);
});

/**
 * Each test file contains its own name, so the name has to appear as a line of the text. Test
 * bodies run after the module is evaluated, so they may use this constant from above.
 */
const part = (text: string) => ({ type: "text", synthetic: true, text: expect.stringContaining(`\n${text}\n`) });

test("of too many files for the cloud, the first are uploaded and the others show an error", async () => {
  const { destination, waiting } = trayWith({ max: 2 });
  // Starts with a task, where all three files are accepted; the limit of 2 applies only after the
  // move.
  const tray = createAttachmentTray(taskDestination({ say: () => {} }));
  await tray.addFiles(["a.txt", "b.txt", "c.txt"].map((name) => new File([name], name)));
  tray.sendTo(destination);
  await expect.poll(waiting).toEqual(["a.txt", "b.txt"]);
  expect(tray.get().map(({ error }) => error)).toEqual([undefined, undefined, "A message for the cloud takes up to 2 files."]);
});

test("whichever place files were attached for, the cloud gets prepared photos, and a task on this computer the originals", async () => {
  const uploads: string[] = [];
  // Typed files shrink to the 5 bytes of "small", while untyped ones keep their content and size.
  const prepare = async (file: File) => ({ blob: file.type ? new Blob(["small"]) : file, mimeType: file.type || "text/plain" });
  const toCloud = cloudDestination({
    notify: () => {},
    prepare,
    async upload({ name, content }) {
      uploads.push(`${name} ${content.length}`);
      return { reference: { id: name }, discard: () => {} };
    },
  });
  const toTask = taskDestination({ say: () => {}, prepare });
  // Overrides the size, so that large files can be tested without allocating their bytes.
  const fileOf = (size: number, name: string, type = "") =>
    Object.defineProperty(new File([name], name, { type }), "size", { value: size });
  // Ten photos of 6,000,000 bytes make 60,000,000, which exceeds the 50 MB total unless the
  // prepared copies are counted.
  const photos = Array.from({ length: 10 }, (_, at) => fileOf(6_000_000, `${at}.jpg`, "image/jpeg"));
  const errors = (tray: typeof here) => tray.get().flatMap(({ error }) => error ?? []);

  const away = createAttachmentTray(toCloud);
  await away.addFiles(photos);
  await expect.poll(() => [uploads.length, away.isWorking()]).toEqual([10, false]);
  away.sendTo(toTask);
  await expect.poll(away.isWorking).toBe(false);
  expect(away.beginSending().carried).toMatchObject(photos.map((source) => ({ source })));

  const here = createAttachmentTray(toTask);
  await here.addFiles(photos);
  here.sendTo(toCloud);
  await expect.poll(() => [uploads.length, here.isWorking()]).toEqual([20, false]);
  // Both rounds upload the same ten names with 5 bytes each, so 20 entries collapse to 10 in the
  // set.
  expect([new Set(uploads), errors(here)]).toEqual([new Set(photos.map(({ name }) => `${name} 5`)), []]);

  const large = createAttachmentTray(toTask);
  await large.addFiles([fileOf(30_000_000, "a"), fileOf(30_000_000, "b"), fileOf(9, "c")]);
  large.sendTo(toCloud);
  await expect.poll(large.isWorking).toBe(false);
  const tooMuch = "Attached files must total 50.0 MB or less";
  // "a" and "b" together exceed the total, so "b" is refused. A refused file doesn't count, so "c"
  // still fits beside "a".
  expect(large.get().map(({ error }) => error)).toEqual([undefined, tooMuch, undefined]);
  // A retried file is checked together with the files after it, too.
  const [first, failed] = large.get().map(({ id }) => id) as [string, string];
  large.remove([first]);
  await large.addFiles([fileOf(30_000_000, "d")]);
  await expect.poll(large.isWorking).toBe(false);
  large.retry([failed]);
  await expect.poll(large.isWorking).toBe(false);
  // The retried "b" comes before "d" in the tray, but "d" already takes 30,000,000 bytes. Together
  // they are too much, so "b" fails again and "d" stays accepted.
  expect(errors(large)).toEqual([tooMuch]);
});
