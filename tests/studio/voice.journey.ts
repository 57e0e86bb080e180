/** Dictation and live conversation. The microphone is an audio file, and a scripted model transcribes it. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { RpcStub } from "capnweb";
import { chromium } from "playwright-core";
import { beforeAll, beforeEach, expect, onTestFinished, test } from "vitest";
import type { Workspace } from "../../server-api/index.ts";
import { connectAs, newPerson, signIn } from "../accounts.ts";
import { killServer, launch, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";

/** A recording of "Please add a dark mode to the settings page." */
const SAID = join(import.meta.dirname, "../said.wav");
/**
 * The trailing slash matters further down: the permission test cuts it off with slice(0, -1) to
 * get the bare origin.
 */
const HOME = "http://velmo-app.localhost/";

/**
 * One model, one app and one page serve the tests below, except the live conversation, which opens
 * a browser of its own. What a test changes in them therefore has to be undone by itself or by
 * beforeEach.
 */
let model: ModelServer;
let app: Running;
let page: Running["page"];
/** Ada's session token. */
let token: string;
beforeAll(async () => {
  model = await startModelServer();
  // The browser plays the file as the microphone's sound. With %noloop it plays once and silence
  // follows, which the tests of long dictation need in order to come to an end.
  const speaks = ["--use-fake-device-for-media-stream", `--use-file-for-fake-audio-capture=${SAID}%noloop`];
  app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url }, args: speaks });
  page = app.page;
  ({ token } = await newPerson(app, "ada"));
  await signIn(app, token);
});
// Tests read recordings() from the start of the list and script their own answers, so nothing may
// be left over from the test before. Loading the page again also discards replaced functions such
// as window.setTimeout and getUserMedia.
beforeEach(async () => {
  model.reset();
  await page.goto(HOME);
  await box().fill("");
});

const box = () => page.getByRole("combobox", { name: "Message" });
/**
 * Names match exactly, because "Voice input" would otherwise also find "Stop voice input".
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
const text = () => box().inputValue();
const holds = (words: string) => until(async () => expect(await text()).toBe(words));
/**
 * The same words can be on the page more than once, and waiting on several matches would fail,
 * hence first().
 */
const toast = (words: string) => page.getByLabel("Notifications").getByText(words).first().waitFor();
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * Returns only when the stop button is there, so that a pause after it counts from a dictation
 * that has begun.
 */
async function speak() {
  await button("Voice input").click();
  await button("Stop voice input").waitFor();
}
/** Shortens the maximum length of a recording, which is 65 seconds. */
const oneRecordingTakes = (ms: number) =>
  page.evaluate((ms) => {
    // The original function is taken out first. If the replacement looked up window.setTimeout
    // instead, it would call itself forever.
    const { setTimeout } = window;
    // Only a timer of exactly 65,534 ms is changed. With ms = 1,500 that one fires after 1.5
    // seconds, while a timer of 300 ms still takes 300. If the app's limit changes, this number
    // must follow, or recordings keep their full length.
    Object.assign(window, { setTimeout: (work: () => void, after: number) => setTimeout(work, after === 65_534 ? ms : after) });
  }, ms);
/** The recordings that the model received, oldest first. */
const recordings = () =>
  model.requests.flatMap(({ body }) =>
    body.messages.flatMap(({ content }) =>
      Array.isArray(content)
        ? content
            .filter(({ type }) => type === "input_audio")
            .map((part) => Buffer.from((part.input_audio as { data: string }).data, "base64"))
        : [],
    ),
  );

/** The volume of a 16-bit mono WAV file, 20 times per second. */
function loudness(wav: Buffer): number[] {
  // Offset 24 holds the sample rate. At 16,000 samples per second a step is 800 samples, or 50 ms.
  const step = Math.round(wav.readUInt32LE(24) / 20);
  // The samples start after a 44-byte header and take 2 bytes each. One second at 16,000 Hz is
  // 32,000 bytes, which gives 20 values; an incomplete step at the end is dropped.
  return Array.from({ length: Math.floor((wav.length - 44) / 2 / step) }, (_, at) => {
    let sum = 0;
    for (let i = at * step; i < (at + 1) * step; i++) sum += wav.readInt16LE(44 + 2 * i) ** 2;
    // This is the logarithm of the root mean square. Adding 50 keeps silence finite, at about 3.9
    // instead of minus infinity, and flattens differences between very quiet steps.
    return Math.log(Math.sqrt(sum / step) + 50);
  });
}
/** The highest correlation of two recordings, for offsets up to one second: 1 if they are the same. */
function likeness(said: number[], heard: number[]): number {
  // Pearson correlation over the length of the shorter list. The means cover only that common
  // part, because values beyond it take no part in the products either.
  const correlation = (a: number[], b: number[]) => {
    const length = Math.min(a.length, b.length);
    const mean = (list: number[]) => list.slice(0, length).reduce((sum, value) => sum + value, 0) / length;
    const [middleA, middleB] = [mean(a), mean(b)];
    const product = (x: number[], mx: number, y: number[], my: number) =>
      Array.from({ length }, (_, i) => (x[i]! - mx) * (y[i]! - my)).reduce((sum, value) => sum + value, 0);
    // If one list is constant, as in complete silence, the product under the root is 0. Dividing
    // by 1 then gives 0, where 0 / 0 would give NaN and make the maximum below NaN too.
    return product(a, middleA, b, middleB) / Math.sqrt(product(a, middleA, a, middleA) * product(b, middleB, b, middleB) || 1);
  };
  // Only the start of `said` is moved, by 0 to 19 steps of 50 ms, so up to 0.95 seconds. This
  // covers a recording that began after the file had started to play.
  return Math.max(...Array.from({ length: 20 }, (_, start) => correlation(said.slice(start), heard)));
}

test("speech is sent to the model as audio, and its text is inserted into the current draft", async () => {
  await box().fill("Hello.");
  await speak();
  await pause(3_500);
  // The click on the voice button took the focus. This brings it back to the box, with the caret
  // at the end, while the recording goes on.
  await box().press("End");
  await page.keyboard.type(" Typed.");
  // The model's answer is held back until answer() is called, which leaves time to edit the draft
  // while the transcription is pending.
  let answer = () => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  model.say(async () => {
    await answered;
    return { text: "Please add a dark mode." };
  });
  await button("Stop voice input").click();
  await button("Transcribing voice input").waitFor();
  // "Ada: " moves the rest of the draft by five characters. The transcription must still land
  // behind "Typed.", not at the caret or at the old offset.
  await page.keyboard.press("Control+Home");
  await page.keyboard.type("Ada: ");
  answer();
  await holds("Ada: Hello. Typed. Please add a dark mode.");
  // If the person types further up, the caret stays there.
  await page.keyboard.type("1 ");
  await holds("Ada: 1 Hello. Typed. Please add a dark mode.");
  // The first undo takes back "1 ", the second the whole transcription in one step. "Ada: ", typed
  // before the transcription arrived, remains.
  await page.keyboard.press("Control+z");
  await holds("Ada: Hello. Typed. Please add a dark mode.");
  await page.keyboard.press("Control+z");
  await holds("Ada: Hello. Typed.");

  const [wav] = recordings();
  // These header fields are the number of channels, the sample rate and the bits per sample, so
  // mono, 16,000 Hz and 16 bits.
  expect([wav!.readUInt16LE(22), wav!.readUInt32LE(24), wav!.readUInt16LE(34)]).toEqual([1, 16_000, 16]);
  // The volume over time is compared and not the samples, since the recording can start later than
  // the file and needn't have its sample rate.
  expect(likeness(loudness(readFileSync(SAID)), loudness(wav!))).toBeGreaterThan(0.85);
});

test("a message sent during dictation contains all that was said", async () => {
  // The answer belongs to the joined text, so it appears only if the typed and the spoken part
  // went out as one message.
  model.sayAbout("Hello. Please add a dark mode.", { text: "Hello, Ada." });
  await box().fill("Hello.");
  model.say({ text: "Please add a dark mode." });
  await speak();
  await pause(500);
  // Enter is pressed while the recording still runs; nobody has clicked the stop button.
  await box().press("Enter");
  await page.getByText("Hello, Ada.").waitFor();
});

test("a message waits for its transcription, also after the person has opened another page", async () => {
  const said = new Promise<string>((resolve) => {
    model.sayAbout("Delete the old drafts,", (request) => {
      resolve(request.said);
      return { text: "Done." };
    });
  });
  // The page is changed inside the transcription's answer. The message box is therefore gone for
  // certain before the missing words arrive.
  model.say(async () => {
    await page.getByRole("navigation", { name: "Primary" }).getByRole("link", { name: "Library" }).click();
    await box().waitFor({ state: "detached" });
    return { text: "but not those from May." };
  });
  await box().fill("Delete the old drafts,");
  await speak();
  await pause(500);
  await box().press("Enter");
  expect(await said).toContain("Delete the old drafts, but not those from May.");
});

test("a recording that couldn't be transcribed is kept, and its text is inserted at the right place", async () => {
  await oneRecordingTakes(1_500);
  const body = JSON.stringify({ error: { message: "No endpoints found that support input audio" } });
  // Each recording gets one answer, in order, and the second one fails. Its neighbours are joined
  // without it: "Please a dark mode."
  model.say({ text: "Please" }, { fails: { status: 400, body } }, { text: "a dark mode." });
  // These empty answers are for the silence after the file has ended. They let dictation stop by
  // itself, as no test step clicks the stop button.
  model.say({ text: "" }, { text: "" }, { text: "" });
  await speak();
  await holds("Please a dark mode.");
  await toast("This model can’t listen to recordings.");
  await button("Voice input").waitFor();
  // Some of the empty answers may be unused, and one of them could otherwise answer the retry
  // instead of "add".
  model.reset();
  model.say({ text: "add" });
  await button("Try again").click();
  await holds("Please add a dark mode.");
});

test("long dictation continues in further recordings until nobody speaks", async () => {
  await oneRecordingTakes(1_500);
  // The first transcription takes longer than the second recording.
  model.say(async () => {
    await pause(2_000);
    return { text: "Please add" };
  });
  // The second recording is over after 1.5 seconds, but the first text takes at least 2. The texts
  // must therefore be joined in the order of speaking, not of arrival.
  model.say({ text: "a dark mode." }, { text: "" }, { text: "" }, { text: "" });
  await speak();
  await holds("Please add a dark mode.");
  await button("Voice input").waitFor();
});

test("a minute of speech survives a lost connection, and a change of pages", async () => {
  let asked = () => {};
  const first = new Promise<void>((resolve) => {
    asked = resolve;
  });
  // This answer never completes. Its `text` is a getter, so reading it tells the test that the
  // first request has reached the model, and only then is the connection cut.
  model.say({
    until: new Promise(() => {}),
    get text() {
      asked();
      return "Pl";
    },
  });
  model.say({ text: "Please add a dark mode." });
  await speak();
  await pause(500);
  await button("Stop voice input").click();
  await first;
  const menu = page.getByRole("navigation", { name: "Primary" });
  await menu.getByRole("link", { name: "Library" }).click();
  killServer(app);
  // The second request must come without any action by the person, who is on another page at this
  // time.
  await until(() => expect(recordings()).toHaveLength(2));
  await menu.getByRole("link", { name: "New task" }).click();
  await holds("Please add a dark mode.");
  const [before, after] = recordings();
  // Equal bytes show that the same recording was sent again, rather than a new one made.
  expect(after!.equals(before!)).toBe(true);
});

test("silence, blocked access and a missing microphone have their own messages, and the draft stays", async () => {
  await box().fill("Hello.");
  model.say({ text: "" });
  await speak();
  await button("Stop voice input").click();
  await toast("No speech was heard.");

  const devtools = await app.browser.newBrowserCDPSession();
  const access = (setting: "denied" | "granted") =>
    devtools.send("Browser.setPermission", { origin: HOME.slice(0, -1), permission: { name: "microphone" }, setting });
  await access("denied");
  await button("Voice input").click();
  await toast("Microphone access was blocked.");
  // Access is granted again because the next step must get past the permission, and because the
  // browser is shared with the test below.
  await access("granted");

  await page.evaluate(() => {
    // NotFoundError is the name browsers use when there is no matching device.
    navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException("none", "NotFoundError"));
  });
  await button("Voice input").click();
  await toast("No microphone was found.");
  expect(await text()).toBe("Hello.");
});

test("nothing is recorded if the person has left before access was granted", async () => {
  await page.evaluate(() => {
    // getUserMedia needs its own object as `this`; called without bind it would throw.
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    const late = new Promise<void>((resolve) => Object.assign(window, { giveAccess: resolve }));
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      await late;
      const stream = await ask(wanted);
      // The track is kept on the window so that the test can see whether the app stops it. The
      // link below must change the page without a reload, or this and giveAccess would be lost.
      Object.assign(window, { track: stream.getTracks()[0] });
      return stream;
    };
  });
  await button("Voice input").click();
  await page.getByRole("navigation", { name: "Primary" }).getByRole("link", { name: "Library" }).click();
  await box().waitFor({ state: "detached" });
  await page.evaluate(() => (window as unknown as { giveAccess: () => void }).giveAccess());
  // Until the stream exists the state is undefined, and while it records it is "live", so the
  // check repeats until the track has been stopped.
  await until(async () =>
    expect(await page.evaluate(() => (window as unknown as { track?: MediaStreamTrack }).track?.readyState)).toBe("ended"),
  );
  expect(recordings()).toEqual([]);
});

/** Simulates speech recognition and synthesis: `hear` is the person's speech, `spoken` is Velmo's. */
function playSpeech() {
  // The browser receives this function as source text through addInitScript, so it can't use
  // anything from the module around it.
  type Heard = { results: { transcript: string }[][] };
  let listening: Ears | null = null;
  class Ears {
    onresult = (_event: Heard) => {};
    onend = () => {};
    results: { transcript: string }[][] = [];
    start() {
      listening = this;
    }
    abort() {
      listening = null;
      // The event comes after abort() has returned, as it does in a browser.
      setTimeout(() => this.onend());
    }
  }
  // The first utterance in this list is the one being spoken; the others wait for next().
  let waiting: SpeechSynthesisUtterance[] = [];
  const spoken: string[] = [];
  // The default is read at each call, so begin() starts whatever is first by then, and does
  // nothing if the list is empty.
  const begin = (utterance = waiting[0]) => utterance?.dispatchEvent(new SpeechSynthesisEvent("start", { utterance }));
  const ended = (utterance: SpeechSynthesisUtterance) => utterance.dispatchEvent(new SpeechSynthesisEvent("end", { utterance }));
  SpeechSynthesis.prototype.speak = (utterance) => {
    spoken.push(utterance.text);
    // Only an utterance that finds the list empty starts by itself. The others are started by
    // next().
    if (waiting.push(utterance) === 1) setTimeout(begin);
  };
  SpeechSynthesis.prototype.cancel = () => {
    // The list is replaced before the end events go out, so whatever is spoken in the meantime
    // isn't cut as well.
    const cut = waiting;
    waiting = [];
    setTimeout(() => cut.forEach(ended));
  };
  const speech = {
    spoken,
    hear(transcript: string) {
      if (!listening) throw new Error("Nobody listens.");
      // Each event carries all results so far. After "What do" and " classes cost?" the second
      // event has both.
      listening.results.push([{ transcript }]);
      listening.onresult({ results: listening.results });
    },
    /** Ends the current utterance. */
    next() {
      const done = waiting.shift();
      if (done) ended(done);
      begin();
    },
  };
  Object.assign(window, { SpeechRecognition: Ears, speech });
  // addInitScript ignores this value; it only supplies the type for the declaration below.
  return speech;
}
declare const speech: ReturnType<typeof playSpeech>;

test("in a browser, live conversation speaks the answer while it is written, and can be interrupted", async () => {
  const browser = await chromium.launch({
    executablePath: "/usr/bin/chromium",
    args: ["--no-sandbox", "--use-fake-device-for-media-stream"],
  });
  onTestFinished(() => browser.close());
  const context = await browser.newContext({ permissions: ["microphone"] });
  await context.addInitScript((token) => localStorage.setItem("authToken", token), token);
  await context.addInitScript(playSpeech);
  const page = await context.newPage();
  const { account } = await connectAs(app, token);
  const workspace = (await account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await page.goto(`${app.server}/workspace/${(await workspace.getMetadata()).id}`);
  const live = page.getByRole("dialog", { name: "Live voice conversation" });
  // hear() throws while nobody listens, so this repeats until the page has started recognition.
  const hear = (words: string) => until(() => page.evaluate((words) => speech.hear(words), words));
  const next = () => page.evaluate(() => speech.next());
  const said = (...sentences: string[]) =>
    until(async () => expect(await page.evaluate(() => speech.spoken.splice(0))).toEqual(sentences));

  // The browser transcribes itself, and text that was sent doesn't reappear.
  const box = page.getByRole("combobox", { name: "Message" });
  await box.fill("Hello.");
  await page.getByRole("button", { name: "Voice input" }).click();
  await hear("What do");
  await hear(" classes cost?");
  await until(async () => expect(await box.inputValue()).toBe("Hello. What do classes cost?"));
  model.say({ text: "They are free." });
  await box.press("Enter");
  await page.getByText("They are free.").waitFor();
  await page.getByRole("button", { name: "Voice input", exact: true }).waitFor();
  expect(await box.inputValue()).toBe("");

  await page.getByRole("button", { name: "Start live voice conversation" }).click();
  await live.getByText("Go ahead, I’m listening.").waitFor();
  let stopped: Promise<boolean> | undefined;
  // The answer stays unfinished, so its first sentence must be spoken while the rest is being
  // written. The code block that follows isn't read aloud.
  model.say((request) => {
    stopped = request.finished;
    return { text: ["Saturday is full. ", "```\nlet code"], until: new Promise(() => {}) };
  });
  await hear("Is there a place ");
  await hear("on Saturday?");
  await live.getByText("Saturday is full.", { exact: true }).waitFor();
  await said("Saturday is full.");
  expect(model.work().at(-1)!.said).toContain("Is there a place on Saturday?");

  // An echo of Velmo's speech or a single word is no interruption.
  await hear("Saturday is full");
  await hear("Hm");
  await live.getByText("Speaking", { exact: true }).waitFor();
  model.say({ text: "Sunday has [five places](https://example.com). See you" });
  await hear("And what about Sunday?");
  // `finished` gives false because the interruption broke off the request before its answer was
  // complete.
  expect(await stopped).toBe(false);
  await live.getByText("Sunday has five places.").waitFor();
  expect(model.work().at(-1)!.said).toContain("And what about Sunday?");
  // Each call ends one utterance. When none is left, the conversation listens again.
  await next();
  await next();
  await live.getByText("Listening", { exact: true }).waitFor();
  await page.keyboard.press("Escape");
  await live.waitFor({ state: "detached" });
});
