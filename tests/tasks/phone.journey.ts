/*
 * Drives the phone's approval guard end to end: Python runtimes run as child processes, ask a
 * guard server about their steps and act on a phone that consists of two files. A typical test
 * writes the screen with show, sends a step as a JSON line, answers the Electron window with
 * press, and reads from done what reached the phone. The runtime folder, the server, the mode and
 * the on/off switch are shared, so the tests depend on their order, and a changed mode or runtime
 * file has to be put back before the next test. The last two tests go through setUpPhone instead,
 * first with a stub engine and then with a supervised one.
 */
import { execFileSync, spawn } from "node:child_process";
import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { createInterface } from "node:readline";
import { app, BrowserWindow, dialog, type WebContents } from "electron";
import { beforeAll, expect, test, vi } from "vitest";
import type { ToolSet } from "../../app/engine/engine.ts";
import { createEnginePortFile } from "../../app/engine/stale-engines.ts";
import { createSupervisedEngine } from "../../app/engine/supervised-engine.ts";
import { askInWindow } from "../../app/phone/approval-window.ts";
import { agentSdk } from "../../app/phone/device/sdk.ts";
import { type PhoneServer, startPhoneServer } from "../../app/phone/phone-server.ts";
import { type ApprovalMode, judgeAction } from "../../app/phone/policy.ts";
import { openProgressWindow } from "../../app/phone/progress/progress-window.ts";
import { mobileMcpEntry } from "../../app/phone/runtime/runtime-entry.ts";
import { setUpPhone } from "../../app/phone/set-up.ts";
import { currentSignal } from "../../app/tools/call-context.ts";
import { closeBrowsers } from "../../host/browsers.ts";
import { newHome, until } from "../launch.ts";
import { startModelServer } from "../model-server.ts";
import { openTask, processesOf } from "../running-engine.ts";
import { afterFile } from "../test-cleanup.ts";

const root = join(import.meta.dirname, "../..");
/**
 * The virtual environment is created without pip and gets no installed packages, so an import of
 * mcp.types finds these two classes. isError has to stay the last field: Python rejects a
 * dataclass in which a field without a default follows one with a default.
 */
const MCP_TYPES = `
from dataclasses import dataclass
@dataclass
class TextContent:
    type: str
    text: str
@dataclass
class CallToolResult:
    content: list
    structuredContent: dict
    isError: bool = False
`;

const home = newHome();
/**
 * The server reads mode and isOn through functions, so an assignment in a test also takes effect
 * on runtimes that are already running.
 */
let mode: ApprovalMode = "ask";
let isOn = true;
let server: PhoneServer;
/** The number of questions that have reached the server, whether shown or queued. */
let waiting = 0;

beforeAll(async () => {
  // Without a listener for this event, Electron quits when its last window is closed, which would
  // end the run after the first answered question. An empty listener is enough to prevent that.
  app.on("window-all-closed", () => {});
  app.setPath("userData", newHome());
  cpSync(join(root, "tests/mobile-runtime"), home, { recursive: true });
  mkdirSync(join(home, "phone"));
  execFileSync("python3", ["-m", "venv", "--without-pip", join(home, ".venv")]);
  // The new interpreter is asked for its own package folder, because that path contains the Python
  // version. The output ends with a newline, which has to be trimmed before the path is used.
  const packages = execFileSync(join(home, ".venv/bin/python"), ["-c", "import site; print(site.getsitepackages()[0])"]);
  mkdirSync(join(String(packages).trim(), "mcp"));
  writeFileSync(join(String(packages).trim(), "mcp/types.py"), MCP_TYPES);
  server = await startPhoneServer({
    getMode: () => mode,
    isOn: () => isOn,
    decide: askInWindow,
    // Counts a check before it is judged and leaves the verdict to judgeAction. Tests wait for
    // this number to learn that a check has arrived behind an open window, which the windows
    // themselves don't show.
    judge(facts) {
      if (facts.screenshot) waiting++;
      return judgeAction(facts);
    },
    sendFile: async () => "Sent.",
  });
  afterFile(async () => {
    await server.close();
    await closeBrowsers();
  });
});

/** The header of a PNG file, which contains its size. */
const picture = Buffer.from("89504e470d0a1a0a0000000d4948445200000438000009600806000000", "hex").toString("base64");
type Shown = [text: string, bounds: string, more?: object];
/**
 * Replaces the whole screen: a full-size element without text comes first, then “Chats” at the top
 * left, then the given elements. The third item of an element is spread last, so it can override a
 * default such as clickable. Inside this function, app is the package name and hides Electron's
 * app.
 */
function show(app: string, ...elements: Shown[]) {
  const all: Shown[] = [["", "[0,0][1080,2400]"], ["Chats", "[0,0][300,100]"], ...elements];
  const screen = all.map(([text, bounds, more]) => ({ text, bounds, package: app, clickable: true, ...more }));
  writeFileSync(join(home, "phone/screen.json"), JSON.stringify({ elements: screen, picture }));
}
const SEND: Shown = ["Send", "[864,2160][1026,2280]"];
/**
 * Targets are in thousandths of the screen, not in pixels: 875 / 1000 × 1080 = 945 and 925 / 1000
 * × 2400 = 2220, which is the centre of SEND. In the same way, the target [100, 20] used below
 * means (108, 48), a point within “Chats”.
 */
const onSend = { action: "click", target: [875, 925] };

/** The actions that reached the phone since the last call. */
function done(): string[] {
  const file = join(home, "phone/done.txt");
  // Splitting an empty text gives one empty string, which the filter removes, so no action gives
  // an empty list. The file is emptied afterwards; a test that doesn't call done leaves its
  // actions to the next one that does.
  const lines = existsSync(file) ? readFileSync(file, "utf8").trim().split("\n").filter(Boolean) : [];
  writeFileSync(file, "");
  return lines;
}

/** Starts a task of the phone runtime, like the engine. */
function start({ guardUrl, guardToken }: Pick<PhoneServer, "guardUrl" | "guardToken"> = server, args: string[] = []) {
  const entry = mobileMcpEntry({ home, guardFolder: join(root, "app/phone/guard"), server: { guardUrl, guardToken } });
  const [python, ...rest] = entry.command as [string, ...string[]];
  // Keeps Python from writing bytecode folders into the repository's guard folder and into the
  // shared runtime, whose source one of the tests edits.
  const env = { ...entry.environment, PYTHONDONTWRITEBYTECODE: "1" };
  const child = spawn(python, [...rest, ...args], { cwd: entry.cwd, env, stdio: "pipe" });
  let errors = "";
  child.stderr.on("data", (chunk) => (errors += chunk));
  // One iterator serves the whole life of the process: the first line means that the runtime has
  // started, and each later line answers one step. The first line is requested here and its
  // promise is kept, so begun and step can both await it without taking a line that belongs to an
  // answer.
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  const ready = lines.next();
  afterFile(() => child.kill());
  return {
    /** Resolves when the runtime has started, or with its error. */
    begun: async () => ((await ready).done ? errors : "ready"),
    end: () => child.kill("SIGKILL"),
    async step(given: object): Promise<string> {
      await ready;
      child.stdin.write(`${JSON.stringify(given)}\n`);
      // Answers are matched to steps by order alone, since calls of next are served in the order
      // in which they were made. If the process has ended, done is true and the step rejects with
      // the text from stderr, so whoever kills a task during a step has to handle the rejection.
      const { value, done } = await lines.next();
      if (done) throw new Error(errors);
      return JSON.parse(value);
    },
  };
}

type Task = ReturnType<typeof start>;

const questions = () => BrowserWindow.getAllWindows().filter((window) => window.isVisible());
async function question(title: string): Promise<WebContents> {
  return until(async () => {
    // While no window is open, page is undefined, the comparison with the title fails, and until
    // tries again. Looking at the first window is enough because questions are shown one at a
    // time.
    const page = questions()[0]?.webContents;
    expect(await page?.executeJavaScript("document.querySelector('h1').textContent")).toBe(title);
    return page!;
  });
}
/** Clicks a button after the time that a person needs to read, and again if the misclick guard ignored the click. */
async function press(page: WebContents, words: string) {
  // This is source text that runs in the question window. It compares the complete text of a
  // button or label, JSON.stringify turns the words into a quoted literal, and toJSON gives a
  // plain object that can be returned from the page.
  const place = `[...document.querySelectorAll("button, label")].find(({ textContent }) => textContent === ${JSON.stringify(words)}).getBoundingClientRect().toJSON()`;
  // A button has worked when its window is no longer visible. Ticking the checkbox leaves the
  // window open, so for the label that starts with “Don’t”, spelled with a typographic apostrophe,
  // the state of the input decides. The windows are compared first, so no script is sent to a page
  // that is gone.
  const isOver = async () =>
    questions().every(({ webContents }) => webContents !== page) ||
    (words.startsWith("Don’t") && (await page.executeJavaScript("document.querySelector('input').checked")));
  await until(async () => {
    await new Promise((resolve) => setTimeout(resolve, 350));
    // A click can take effect after the two seconds below have passed. Without this check the next
    // round would click again, and a second click on the checkbox would remove the tick.
    if (await isOver()) return;
    const { x, y, width, height } = await page.executeJavaScript(place);
    const at = { x: Math.round(x + width / 2), y: Math.round(y + height / 2), button: "left", clickCount: 1 } as const;
    page.sendInputEvent({ type: "mouseDown", ...at });
    page.sendInputEvent({ type: "mouseUp", ...at });
    await until(async () => expect(await isOver()).toBe(true), 2_000);
  });
}

test("a tap on Send needs approval, with the button highlighted; a refusal ends the task", async () => {
  show("com.whatsapp", SEND);
  const task = start(server, ["--task-desc", "Tell <b>Leah</b>"]);
  // The step is not awaited yet, as it resolves after the person's answer. Awaiting it before
  // press would block the test.
  const allowed = task.step(onSend);
  const page = await question("Let the agent tap “Send”?");
  const marked = await page.executeJavaScript(`(() => {
    const [picture, mark] = ["img", "#mark"].map((name) => document.querySelector(name));
    return [mark.style.left, mark.style.top, mark.style.width, document.activeElement.tagName, document.querySelector("#task").textContent];
  })()`);
  // The mark is placed in percent of the screen: 864 / 1080 = 80%, 2160 / 2400 = 90%, and (1026 −
  // 864) / 1080 = 15%. BODY as the active element means that no button has the focus, so Enter or
  // Space can't press one. The tags in the task's description appear as text.
  expect(marked).toEqual(["80%", "90%", "15%", "BODY", "Task: Tell <b>Leah</b>"]);
  expect(done()).toEqual([]);
  await press(page, "Allow");
  expect(await allowed).toBe("done");
  expect(done()).toEqual(["click [875, 925]"]);

  // A refusal applies to all open questions of the task.
  const before = waiting;
  const together = task.step({ together: [onSend, onSend] });
  // Both checks have to be waiting before the refusal; otherwise the second would be refused as a
  // later step, and nothing would be shown about open questions. The counter grows through the
  // whole file, so it is compared with its earlier value.
  await until(() => expect(waiting).toBe(before + 2));
  await press(await question("Let the agent tap “Send”?"), "Stop the task");
  const [refused, other] = await together;
  expect(refused).toMatch(/^The user was asked about this step and said no/);
  expect(other).toBe(refused);
  expect(questions()).toEqual([]);
  for (const step of [
    { action: "click", target: [100, 20] },
    { action: "press_key", key: "call" },
    { action: "input_text", text: "a" },
  ])
    expect(await task.step(step)).toBe(refused);
  // One cancellation reached the phone, with the refusal as its reason, although two checks were
  // refused. The three steps after it left no trace.
  expect(done()).toEqual([`cancelled ${refused}`]);
});

test("Don't ask again is valid for one task, until the person reverts it", async () => {
  show("com.whatsapp", SEND);
  const [ticked, other] = [start(), start()];
  const first = ticked.step(onSend);
  const page = await question("Let the agent tap “Send”?");
  await press(page, "Don’t ask again during this task");
  await press(page, "Allow");
  // If the second step asked again, this line would wait for an answer that nobody gives, so its
  // result also proves that no window was needed.
  expect([await first, await ticked.step(onSend)]).toEqual(["done", "done"]);
  const asked = other.step(onSend);
  // Keys that the person is typing while the window opens must not answer the question.
  const next = await question("Let the agent tap “Send”?");
  await next.executeJavaScript(`
    dispatchEvent(new Event("focus"));
    dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
  `);
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect(questions()).toHaveLength(1);
  next.sendInputEvent({ type: "keyDown", keyCode: "Escape" });
  expect(await asked).toMatch(/said no/);

  // Withdraws the ticked choice while the task goes on, so the same step opens a question again.
  // Closing that window without pressing a button counts as a refusal.
  server.askAgain();
  const again = ticked.step(onSend);
  await question("Let the agent tap “Send”?");
  questions()[0]!.close();
  expect(await again).toMatch(/said no/);
  expect(done().filter((line) => line.startsWith("click"))).toHaveLength(2);
});

test("stopping a task stops it on the phone, too, and the next one starts normally", async () => {
  show("com.whatsapp", SEND);
  const look = { action: "click", target: [100, 20] };
  const tasks = [1, 2, 3, 4].map((name) => start(server, ["--task-desc", `Task ${name}`]));
  // The tasks are in different states when the stop comes: one has an open question, one has
  // finished a step, one has started but done nothing, and the last one is to continue.
  const [asking, working, thinking, others] = tasks as [Task, Task, Task, Task];
  expect([await working.step(look), await thinking.begun(), await others.step(look)]).toEqual(["done", "ready", "done"]);
  const asked = asking.step(onSend);
  await question("Let the agent tap “Send”?");
  const beside = others.step(onSend);
  // The function returns true for tasks that keep running, so Task 4 goes on and the other three
  // end. Its question was queued behind that of Task 1 and opens when that window is closed.
  server.stopTasks((task) => task === "Task 4");
  expect(await asked).toMatch(/said no/);
  for (const task of [working, thinking]) expect(await task.step(look)).toMatch(/^The user stopped this task/);
  await press(await question("Let the agent tap “Send”?"), "Allow");
  expect([await beside, await others.step(look), questions()]).toEqual(["done", "done", []]);

  // The runtime's own server keeps running, and a refusal lasts until the person's next message.
  const runtime = start();
  const declined = runtime.step(onSend);
  await press(await question("Let the agent tap “Send”?"), "Stop the task");
  expect([await declined, await runtime.step(look)]).toEqual(Array(2).fill(expect.stringMatching(/said no/)));
  server.personWrote();
  const next = runtime.step(onSend);
  await press(await question("Let the agent tap “Send”?"), "Allow");
  expect(await next).toBe("done");
  // In order, these are the first taps of working and others, the approved Send and the last tap
  // of others, and the approved Send of runtime.
  expect(done().filter((line) => line.startsWith("click"))).toEqual([
    ...Array(2).fill("click [100, 20]"),
    "click [875, 925]",
    "click [100, 20]",
    "click [875, 925]",
  ]);
});

test("tasks ask one after another, and an ended task asks nothing", async () => {
  show("com.whatsapp", SEND);
  const tasks = [start(), start(), start()] as const;
  // Python's start takes a varying time. Waiting for all three first makes the checks arrive in
  // the order in which the steps are given below.
  await Promise.all(tasks.map((task) => task.begun()));
  const first = tasks[0].step(onSend);
  const page = await question("Let the agent tap “Send”?");
  const before = waiting;
  // The task is killed during this step, which then rejects. Without a handler, that would be
  // reported as an unhandled rejection.
  tasks[1].step(onSend).catch(() => {});
  await until(() => expect(waiting).toBe(before + 1));
  // The third check is judged by this screen, so its question later names “Delete” even though the
  // phone shows “Send” again by then.
  show("com.whatsapp", ["Delete", SEND[1]]);
  tasks[2].step(onSend).catch(() => {});
  await until(() => expect(waiting).toBe(before + 2));
  expect(questions()).toHaveLength(1);
  tasks[1].end();
  // An approval is compared with the current screen, so the one that the first question was about
  // has to be back before Allow is pressed.
  show("com.whatsapp", SEND);
  await press(page, "Allow");
  expect(await first).toBe("done");
  // The second task's window was never opened.
  await question("Let the agent tap “Delete”?");
  tasks[2].end();
  await until(() => expect(questions()).toEqual([]));
  expect(done()).toEqual(["click [875, 925]"]);
});

test("an approval is valid only for the screen that the person saw", async () => {
  show("com.whatsapp", SEND);
  const task = start();
  const moved = task.step(onSend);
  const page = await question("Let the agent tap “Send”?");
  // Another element now lies at the same place. It needs no approval itself, but the answer was
  // about “Send”, so the step ends without a tap and reports the change.
  show("com.android.chrome", ["News", SEND[1]]);
  await press(page, "Allow");
  expect(await moved).toMatch(/^The phone's screen changed/);

  show("com.whatsapp", SEND);
  const step = task.step(onSend);
  const next = await question("Let the agent tap “Send”?");
  // This time the new element is risky, too. The same step then asks a second question about what
  // the tap would hit now, and the first approval is not carried over.
  show("bank", ["Pay ₹90,000", SEND[1]]);
  await press(next, "Allow");
  await press(await question("Let the agent tap “Pay ₹90,000”?"), "Stop the task");
  expect(await step).toMatch(/said no/);
  expect(done().filter((line) => !line.startsWith("cancelled"))).toEqual([]);
});

test("risky elements are detected on any screen, and each tap is checked against the current one", async () => {
  const rows = Array.from({ length: 1_000 }, (_, index): Shown => [`Row ${index}`, "[0,200][1080,260]"]);
  show("com.whatsapp", ...rows, SEND);
  // The decisive part comes late in these steps: Send follows 1,000 rows, the newline follows 600
  // letters, and rm follows more than 3,000 characters. A check that looked at the beginning alone
  // would miss them.
  const steps = [
    onSend,
    { action: "input_text", text: `${"a".repeat(600)}\n` },
    { action: "press_key", key: "KEYCODE_DPAD_CENTER" },
    { command: `ls ${"a".repeat(3_000)}; rm -r /sdcard` },
  ];
  const asked: string[] = [];
  let moves = false;
  const own = await startPhoneServer({
    getMode: () => "ask",
    async decide({ verdict }) {
      asked.push(verdict.category);
      // Appends the number of questions to the picture's bytes, so the screenshot differs after
      // each approval while the header stays intact. Latin-1 maps one byte to one character, so
      // the conversion to text and back loses nothing.
      const now = Buffer.from(`${Buffer.from(picture, "base64").toString("latin1")}${asked.length}`, "latin1").toString("base64");
      if (moves) writeFileSync(join(home, "phone/screen.json"), JSON.stringify({ elements: [], picture: now }));
      return "allow";
    },
  });
  afterFile(own.close);
  const task = start(own);
  for (const step of steps) await task.step(step);
  expect(asked.splice(0)).toEqual(["send", "send", "send", "delete"]);
  expect(await task.step({ command: "logcat -d" })).toBe("ran");
  // The first tap hits “Chats” and the second hits Send, so the sequence leads to one question,
  // and both taps run after it.
  await task.step({ action: "click_sequence", sequence: [[100, 20], onSend.target] });
  expect(asked.splice(0)).toEqual(["send"]);
  expect(done().slice(-3)).toEqual(["shell logcat -d", "click [100, 20]", "click [875, 925]"]);
  // If the screen's elements can't be read, an approval is valid while the screenshot stays the same.
  writeFileSync(join(home, "phone/screen.json"), JSON.stringify({ elements: [], picture }));
  expect([await task.step(onSend), asked.splice(0), done()]).toEqual(["done", ["unreadable"], ["click [875, 925]"]]);
  // If such a screen is animated, the second approval applies to whatever the screen shows.
  moves = true;
  expect([await task.step(onSend), asked.splice(0), done()]).toEqual([
    "done",
    ["unreadable", "unreadable"],
    ["click [875, 925]"],
  ]);
  // Both messages begin with 429 but get different results, so the text after the number decides.
  expect(await task.step({ error: "429 insufficient_quota" })).toBe("BAD_REQUEST False");
  expect(await task.step({ error: "429 slow down" })).toBe("RATE_LIMIT True");
});

test("without an answer nothing happens, and it isn't reported as a refusal", async () => {
  show("com.whatsapp", SEND);
  const own = await startPhoneServer({ getMode: () => "ask", decide: () => Promise.reject(new Error("No window.")) });
  const [task, later] = [start(own), start(own)];
  expect(await task.step(onSend)).toMatch(/no answer came from them/);
  // This runtime starts while the server is still running, so what fails below is its step and not
  // its start.
  await later.begun();
  await own.close();
  expect(await later.step(onSend)).toMatch(/tell the user to open Velmo and try again\.$/);
  expect(await later.step({ command: "pm uninstall x" })).toMatch(/open Velmo/);
  expect(done().filter((line) => !line.startsWith("cancelled"))).toEqual([]);
});

test("a runtime without the guard gets no phone, unless the person has turned questions off", async () => {
  const file = join(home, "thumb/mcp/action_session.py");
  // The runtime folder is shared, so the original text is kept and written back at the end.
  // Without the word async, call_raw is a plain function, which is enough for the guard to refuse
  // the start.
  const known = readFileSync(file, "utf8");
  expect(await start({ ...server, guardToken: "" }).begun()).toMatch(/could not start, so the phone is off limits/);
  writeFileSync(file, known.replace("async def call_raw", "def call_raw"));
  expect(await start().begun()).toMatch(/does not recognise this version of the mobile runtime \(ActionSession\.call_raw\)/);
  // The file is still the altered one, so the mode alone makes the difference between the refused
  // start and this one.
  mode = "uninterrupted";
  expect(await start().begun()).toBe("ready");
  mode = "ask";
  writeFileSync(file, known);
});

test("with mobile automation disabled, no action runs, whatever was approved before", async () => {
  show("com.whatsapp", SEND);
  const task = start();
  mode = "uninterrupted";
  expect(await task.step(onSend)).toBe("done");
  isOn = false;
  // The mode would let these steps pass without a question, so the switch takes precedence over
  // it. Looking at the screen is refused just like acting on it.
  for (const step of [onSend, { action: "take_screenshot" }, { command: "ls" }]) {
    expect(await task.step(step)).toMatch(/turned mobile automation off/);
  }
  [mode, isOn] = ["ask", true];
  expect(done().filter((line) => !line.startsWith("cancelled"))).toEqual(["click [875, 925]"]);
});

test("each token is valid for its own endpoint only", async () => {
  const call = async (url: string, token: string, body?: object) => {
    const request = body && { method: "POST", body: JSON.stringify(body) };
    const response = await fetch(url, { ...request, headers: { authorization: `Bearer ${token}` } });
    return response.ok ? response.json() : response.status;
  };
  const { guardUrl, guardToken, mcpUrl, mcpToken } = server;
  const copy = { jsonrpc: "2.0", id: 1, method: "tools/call", params: { name: "send_file_to_phone", arguments: { path: "/a" } } };
  expect(await call(`${guardUrl}/guard/mode`, mcpToken)).toBe(401);
  expect(await call(mcpUrl, guardToken, copy)).toBe(401);
  expect(await call(`${guardUrl}/guard/mode`, guardToken)).toMatchObject({ mode: "ask" });
  expect(await call(mcpUrl, mcpToken, copy)).toMatchObject({ id: 1, result: { content: [{ type: "text", text: "Sent." }] } });
  // The text alone is 4 MiB, and {"text":""} adds 11 bytes, so the body has 4,194,315 bytes. The
  // token is valid here, so the 400 is about the request itself.
  expect(await call(`${guardUrl}/guard/check`, guardToken, { text: "a".repeat(4_194_304) })).toBe(400);
});

test("closing the set-up window loses nothing: the next one continues, and can stop the setup", async () => {
  const onStop = vi.fn();
  const progress = openProgressWindow(null, "Setting up", onStop);
  progress.say("<b>1</b>");
  const read = () => {
    const [window] = questions();
    return window?.webContents.executeJavaScript("document.body.innerText.trim().split(/\\s+/).join(' ')");
  };
  await until(async () => expect(await read()).toBe("Starting… <b>1</b> Stop"));
  questions()[0]!.close();
  await until(() => expect(questions()).toEqual([]));
  // The step and the second line arrive while no window exists. The next window shows the current
  // step and all lines so far, and the line that follows show comes after them.
  progress.step("Unpack");
  progress.say("2");
  progress.show();
  progress.say("3");
  await until(async () => expect(await read()).toBe("Unpack <b>1</b> 2 3 Stop"));
  await questions()[0]!.webContents.executeJavaScript("document.querySelector('button').click()");
  await until(() => expect(onStop).toHaveBeenCalledOnce());
  progress.ended();
  await until(async () => expect(await read()).toBe("Unpack <b>1</b> 2 3"));
  progress.close();
});

test("if the runtime starts too late for the engine, the person can restart the engine", async () => {
  const data = newHome();
  app.setPath("userData", data);
  writeFileSync(join(data, "mobile-runtime.json"), JSON.stringify({ home }));
  cpSync(join(root, "app/phone/guard"), join(data, "shipped/mobile-guard"), { recursive: true });
  const said: string[] = [];
  const answer = vi.spyOn(dialog, "showMessageBox").mockImplementation(async (...given) => {
    const { detail = "" } = given.at(-1) as Electron.MessageBoxOptions;
    // push returns the new length, so the first dialog is answered with button 0 and the second
    // with button 1. The options are the last argument whether or not a window is passed before
    // them.
    return { response: said.push(detail) - 1, checkboxChecked: false };
  });
  afterFile(() => answer.mockRestore());
  const lent: ToolSet[] = [];
  const startForStudio = vi.fn();
  setUpPhone({
    engine: {
      codeServerOrigin: () => "http://127.0.0.1",
      lendTools: (tools) => lent.push(tools as ToolSet),
      lentTools: () => [],
      shutdownCodeAgent: async () => {},
      startForStudio,
      feed: { on: vi.fn(), turns: { on: vi.fn(), taskOf: (task) => task, working: () => [] } },
    },
    windows: { primaryWindow: () => null },
    questions: { askOneAtATime: () => Promise.reject(new Error("not asked")) },
    workspace: { resolveToolDir: () => Promise.reject(new Error("not chosen")) },
    appUrl: "",
    folder: join(data, "shipped"),
    rebuildMenu() {},
    platform: "darwin",
    startsWithin: 0,
  });
  // With startsWithin at 0, start gives up instead of waiting for the runtime. The first item of
  // lent exists at this point because setUpPhone lends its tools before it returns.
  await expect(lent[0]!.start({ window: null, proxy: { url: "http://127.0.0.1", key: "none" } })).rejects.toThrow(
    "is still starting",
  );
  await until(() => expect(said).toHaveLength(2));
  expect(said[0]).toMatch(/^The agent can't use the phone yet/);
  expect(startForStudio).toHaveBeenCalledOnce();
});

test("the engine controls the phone through the guard, and waits for the person", async () => {
  const data = newHome();
  app.setPath("userData", data);
  const sdk = agentSdk(data, process.arch);
  // Empty files are enough for the emulator and its device to count as present. The paths are made
  // relative to data because the loop below joins them with it again.
  const files = {
    "mobile-runtime.json": JSON.stringify({ home }),
    [relative(data, sdk.emulator)]: "",
    [relative(data, join(sdk.avds, "Velmo_Agent_Phone.avd/config.ini"))]: "",
    "project/notes.txt": "",
  };
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(data, name)), { recursive: true });
    writeFileSync(join(data, name), text);
  }
  mkdirSync(join(home, "config"), { recursive: true });
  writeFileSync(join(home, "config/models.defaults.jsonc"), "{}");
  const shipped = join(data, "shipped");
  cpSync(join(root, "app/phone/guard"), join(shipped, "mobile-guard"), { recursive: true });
  // Python writes this folder if somebody runs the guard where it is shipped.
  mkdirSync(join(shipped, "mobile-guard/__pycache__"), { recursive: true });

  const model = await startModelServer();
  const folder = join(data, "project");
  const { host, feed } = createSupervisedEngine({
    dataFolder: data,
    routes: { code: model.url, phone: model.url },
    modelOverride: null,
    offline: true,
    readToken: async () => "ada:token",
    findEngine: () => join(root, "bin"),
    productSite: "",
    projectFolder: () => folder,
    instructionsPath: () => join(data, "instructions.md"),
    beforeUse: async () => {},
    portFile: createEnginePortFile(join(data, "code-server.json")),
  });
  const ask = vi.fn(async () => {
    // With this signal, stopping the task closes the question.
    expect(currentSignal()).toBeDefined();
    return { response: 1, checkboxChecked: false };
  });
  const phone = setUpPhone({
    engine: { ...host, feed },
    windows: { primaryWindow: () => null },
    questions: { askOneAtATime: ask },
    workspace: { resolveToolDir: () => Promise.reject(new Error("not chosen")) },
    appUrl: "",
    folder: shipped,
    rebuildMenu() {},
    platform: "darwin",
  });
  afterFile(async () => {
    await host.shutdownCodeAgent();
    await model.close();
  });
  const engine = await host.ensureCodeAgent(null);
  show("com.whatsapp", SEND);
  const copy = { name: "ooahz_gczmf_send_file_to_phone", args: { path: "/etc/passwd" } };
  // Scripts three replies of the model: a tap, a file copy and a closing text. The tap is answered
  // in the question window, the copy by the ask function above, whose response 1 declines it.
  model.say({ calls: [{ name: "velmo_mobile_step", args: onSend }] }, { calls: [copy] }, { text: "Sent." });
  const { say, stop } = await openTask(engine, folder);
  await say("Send it.");
  await press(await question("Let the agent tap “Send”?"), "Allow");
  await until(() => expect(model.work()).toHaveLength(3));
  // Each request contains the result of the call before it, so the first has none, the second has
  // the tap's result, and the third has the refused copy.
  expect(model.work().map(({ results }) => results.at(-1))).toEqual([
    undefined,
    `done on emulator-5584 through ${join(data, "mobile-runtime-config.json")}`,
    expect.stringMatching(/The user does not want to copy \/etc\/passwd to the phone/),
  ]);
  expect(ask).toHaveBeenCalledOnce();
  // The runtime gets no access to the engine or to the agent's other tools.
  const given = readFileSync(`/proc/${processesOf(data, /mcp_server/)[0]}/environ`, "utf8");
  // The header has the form “Basic” plus base64 of user:password, so the part after the colon is
  // the engine's password.
  const [, password] = atob(engine.headers.Authorization.split(" ")[1]!).split(":");
  for (const secret of [password, "Bearer "]) expect(given).not.toContain(secret);

  model.say({ calls: [{ name: "velmo_mobile_step", args: onSend }] });
  await say("Send it again.");
  await question("Let the agent tap “Send”?");
  await stop();
  await until(() => expect(questions()).toEqual([]));

  // A check starts the runtime separately from the engine's, and reports what is missing.
  const said: string[] = [];
  const answer = vi.spyOn(dialog, "showMessageBox").mockImplementation(async (...given) => {
    const { message, detail } = given.at(-1) as Electron.MessageBoxOptions;
    said.push(message, detail ?? "");
    return { response: message === "Mobile automation" ? 0 : 1, checkboxChecked: false };
  });
  afterFile(() => answer.mockRestore());
  const check = async () => {
    // Emptied in place, because the dialog function above holds the same array. A dialog adds two
    // texts, so four texts mean two dialogs, and slice(2) returns the message and detail of the
    // second.
    said.length = 0;
    phone.menuItems()[0]!.click!({} as never, undefined, {} as never);
    await until(() => expect(said).toHaveLength(4));
    return said.slice(2);
  };
  expect(await check()).toEqual(["One thing left", expect.any(String)]);
  // Makes the shared runtime fail at its import. Nothing restores the file, so tests that need the
  // runtime have to come before this line.
  writeFileSync(join(home, "mcp_server.py"), "import nothing_of_this_name");
  const reason = expect.stringMatching(/No module named 'nothing_of_this_name'/);
  expect(await check()).toEqual(["That folder cannot drive a device", reason]);
});
