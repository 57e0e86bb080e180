/*
 * Runs the phone agent's Python runtime as a child process against a phone server and its approval
 * windows, inside Electron. `show` writes the screen that the phone reports, `step` sends the
 * runtime one action as a line of JSON, and `done` tells what reached the phone. `question` and
 * `press` act as the person at the approval window. The helpers share `home` and `server`, so
 * `beforeAll` must have filled both before a task starts.
 */
import { execFileSync, spawn } from "node:child_process";
import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { app, BrowserWindow, type WebContents } from "electron";
import { beforeAll, expect, test } from "vitest";
import { askInWindow } from "../app/phone/approval-window.ts";
import { type PhoneServer, startPhoneServer } from "../app/phone/phone-server.ts";
import type { ApprovalMode } from "../app/phone/policy.ts";
import { runtimeEntry } from "../app/phone/set-up.ts";
import { closeBrowsers } from "../host/browsers.ts";
import { atEnd } from "./at-end.ts";
import { newHome, until } from "./launch.ts";

const root = join(import.meta.dirname, "..");
/**
 * Written as `mcp/types.py` into the virtual environment, which has no pip, so that Python can
 * import `mcp.types` without installing a package.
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
const mode: ApprovalMode = "ask";
let server: PhoneServer;

beforeAll(async () => {
  // Electron quits when the last window closes unless something listens to this event. Without the
  // empty listener, answering a question could end the test process.
  app.on("window-all-closed", () => {});
  app.setPath("userData", newHome());
  cpSync(join(root, "tests/mobile-runtime"), home, { recursive: true });
  // `show` and `done` write into this folder and don't create it.
  mkdirSync(join(home, "phone"));
  execFileSync("python3", ["-m", "venv", "--without-pip", join(home, ".venv")]);
  // The path of the packages contains the Python version, so the interpreter itself is asked. Its
  // output ends with a line break, hence the `trim` below.
  const packages = execFileSync(join(home, ".venv/bin/python"), ["-c", "import site; print(site.getsitepackages()[0])"]);
  mkdirSync(join(String(packages).trim(), "mcp"));
  writeFileSync(join(String(packages).trim(), "mcp/types.py"), MCP_TYPES);
  server = await startPhoneServer({ getMode: () => mode, decide: askInWindow, sendFile: async () => "Sent." });
  atEnd(async () => {
    await server.close();
    await closeBrowsers();
  });
});

/** The first bytes of a picture, which tell its size. */
const picture = Buffer.from("89504e470d0a1a0a0000000d4948445200000438000009600806000000", "hex").toString("base64");
type Shown = [text: string, bounds: string, more?: object];
function show(app: string, ...elements: Shown[]) {
  // The first element spans the whole screen of 1080 × 2400, and the second is an ordinary place
  // to tap. `more` is spread last, so an element can override `package` or `clickable`.
  const all: Shown[] = [["", "[0,0][1080,2400]"], ["Chats", "[0,0][300,100]"], ...elements];
  const screen = all.map(([text, bounds, more]) => ({ text, bounds, package: app, clickable: true, ...more }));
  writeFileSync(join(home, "phone/screen.json"), JSON.stringify({ elements: screen, picture }));
}
const SEND: Shown = ["Send", "[864,2160][1026,2280]"];
/**
 * The target is in thousandths of the screen: 875 of 1080 px is 945 and 925 of 2400 px is 2220,
 * the centre of the Send button.
 */
const onSend = { action: "click", target: [875, 925] };

/** What reached the phone since the last look. */
function done(): string[] {
  // A missing file means that nothing was done yet. Emptying it afterwards makes each call return
  // only the actions since the previous one.
  const file = join(home, "phone/done.txt");
  const lines = existsSync(file) ? readFileSync(file, "utf8").trim().split("\n").filter(Boolean) : [];
  writeFileSync(file, "");
  return lines;
}

/** A task of the runtime, started as the engine starts it. */
function start({ guardUrl, guardToken }: Pick<PhoneServer, "guardUrl" | "guardToken"> = server, args: string[] = []) {
  const entry = runtimeEntry({ home, guardFolder: join(root, "app/phone/guard"), server: { guardUrl, guardToken } });
  const [python, ...rest] = entry.command as [string, ...string[]];
  const env = { ...entry.environment, PYTHONDONTWRITEBYTECODE: "1" };
  const child = spawn(python, [...rest, ...args], { cwd: entry.cwd, env, stdio: "pipe" });
  let errors = "";
  child.stderr.on("data", (chunk) => (errors += chunk));
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  // The first line of output is requested at once and signals readiness. `step` waits for it, as
  // it would otherwise take that line for the reply to its action.
  const ready = lines.next();
  atEnd(() => child.kill());
  return {
    child,
    /** What Python says when it ends by itself. */
    failure: async () => {
      // Reads the output to its end, which comes when the process closes it, and then returns the
      // collected error output.
      while (!(await lines.next()).done);
      return errors;
    },
    async step(given: object): Promise<string> {
      await ready;
      child.stdin.write(`${JSON.stringify(given)}\n`);
      // Replies are matched to actions by order alone, one line each, so steps shouldn't overlap.
      // If the output has ended instead, the error carries what Python wrote.
      const { value, done } = await lines.next();
      if (done) throw new Error(errors);
      return JSON.parse(value);
    },
  };
}

const questions = () => BrowserWindow.getAllWindows().filter((window) => window.isVisible());
async function question(title: string): Promise<WebContents> {
  return until(async () => {
    const page = questions()[0]?.webContents;
    // Without a visible window, `page` is undefined and the comparison fails, so `until` has to
    // try again until the right title is there.
    expect(await page?.executeJavaScript("document.querySelector('h1').textContent")).toBe(title);
    return page!;
  });
}
/** Presses like a person, who has read first. */
async function press(page: WebContents, words: string) {
  await new Promise((resolve) => setTimeout(resolve, 350));
  // Finds the button or label by its exact text. JSON.stringify turns the words into a string
  // literal, so quotes in them can't break the script.
  const place = `[...document.querySelectorAll("button, label")].find(({ textContent }) => textContent === ${JSON.stringify(words)}).getBoundingClientRect().toJSON()`;
  const { x, y, width, height } = await page.executeJavaScript(place);
  const at = { x: Math.round(x + width / 2), y: Math.round(y + height / 2), button: "left", clickCount: 1 } as const;
  page.sendInputEvent({ type: "mouseDown", ...at });
  page.sendInputEvent({ type: "mouseUp", ...at });
}

test("a tap on Send waits for the person, who sees the button marked; a no ends the task", async () => {
  show("com.whatsapp", SEND);
  const task = start(server, ["--task-desc", "Tell <b>Leah</b>"]);
  // Not awaited here, because the step stays open until the person has answered.
  const allowed = task.step(onSend);
  const page = await question("Let the agent tap “Send”?");
  const marked = await page.executeJavaScript(`(() => {
    const [picture, mark] = ["img", "#mark"].map((name) => document.querySelector(name));
    return [mark.style.left, mark.style.top, mark.style.width, document.activeElement.tagName, document.querySelector("#task").textContent];
  })()`);
  // The mark follows from the button's bounds: 864/1080 is 80%, 2160/2400 is 90%, and the width
  // 162/1080 is 15%. BODY means that no button has the focus, and the visible `<b>` shows that the
  // task is displayed as text, not markup.
  expect(marked).toEqual(["80%", "90%", "15%", "BODY", "Task: Tell <b>Leah</b>"]);
  expect(done()).toEqual([]);
  await press(page, "Allow");
  expect(await allowed).toBe("done");
  expect(done()).toEqual(["click [875, 925]"]);

  const refused = task.step(onSend);
  await press(await question("Let the agent tap “Send”?"), "Stop the task");
  expect(await refused).toMatch(/^The user was asked about this step and said no/);
  // After the no, even a tap on “Chats” gets the same refusal, and nobody is asked again. The
  // phone records one cancellation and no click.
  expect(await task.step({ action: "click", target: [100, 20] })).toBe(await refused);
  expect(done()).toEqual([`cancelled ${await refused}`]);
});
