import { createHash } from "node:crypto";
import { EventEmitter } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { createConnection, createServer, type Server } from "node:net";
import { homedir, tmpdir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";

type PathName = "home" | "appData" | "userData" | "sessionData" | "temp" | "exe" | "downloads" | "documents" | "desktop" | "logs";

/** The event given to listeners that may hold what is about to happen. */
export class Preventable {
  defaultPrevented = false;
  preventDefault = () => {
    this.defaultPrevented = true;
  };
}

const manifest = readManifest();
// Where an installed application lies, as it does on Electron.
if (basename(dirname(manifest.folder)) === "resources") {
  Object.defineProperty(process, "resourcesPath", { value: dirname(manifest.folder) });
}

function readManifest(): { folder: string; name: string; version: string } {
  for (let folder = resolve(dirname(process.argv[1] ?? ".")); ; folder = dirname(folder)) {
    const file = join(folder, "package.json");
    if (existsSync(file)) {
      const { name, productName, version } = JSON.parse(readFileSync(file, "utf8"));
      return { folder, name: productName ?? name, version: version ?? "0.0.0" };
    }
    if (folder === dirname(folder)) return { folder: process.cwd(), name: "Velmo", version: "0.0.0" };
  }
}

/** What windows tell the application and are told by it; `window.ts` fills it in, so that neither file needs the other at load. */
export const windows = {
  closeAll: () => true as boolean,
  refresh: async () => {},
  shutDown: async () => {},
};

class App extends EventEmitter {
  readonly isPackaged = Boolean(process.resourcesPath);
  readonly dock: { setIcon: (icon: unknown) => void; bounce: (kind: "critical") => number } | undefined = undefined;
  /** Whether windows show on a screen; without one everything runs the same way, unseen. */
  readonly hasScreen = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
  #name = manifest.name;
  #paths: Partial<Record<PathName, string>> = {};
  #ready: Promise<void>;
  #isReady = false;
  #lock: Server | null = null;
  #quitting = false;
  #ended = false;
  #hurry: (() => void) | null = null;

  /** What a person still has to read before the application may go. */
  lastWords: () => Promise<unknown> = async () => {};

  readonly commandLine = {
    appendSwitch: (name: string) => void this.#switches.push(`--${name}`),
    hasSwitch: (name: string) => this.#switches.some((item) => item === `--${name}` || item.startsWith(`--${name}=`)),
    getSwitchValue: (name: string) => this.#switches.find((item) => item.startsWith(`--${name}=`))?.slice(name.length + 3) ?? "",
    forChromium: () => this.#switches,
  };
  #switches = process.argv.slice(2).filter((item) => item.startsWith("--"));

  constructor() {
    super();
    // A turn later, so that what must happen before "ready" can be said while the modules load.
    this.#ready = new Promise((done) =>
      setImmediate(() => {
        this.#isReady = true;
        done();
        if (!this.#quitting) this.emit("ready", new Preventable());
      }),
    );
  }

  whenReady = () => this.#ready;
  isReady = () => this.#isReady;
  getName = () => this.#name;
  setName = (name: string) => {
    this.#name = name;
  };
  get name() {
    return this.#name;
  }
  set name(name: string) {
    this.#name = name;
  }
  getVersion = () => manifest.version;
  getAppPath = () => manifest.folder;
  getLocale = () => Intl.DateTimeFormat().resolvedOptions().locale;
  setAsDefaultProtocolClient = (_scheme: string) => false;
  setAppUserModelId = (_id: string) => {};
  focus = (_options?: { steal: boolean }) => {};

  getPath(name: PathName): string {
    const chosen = this.#paths[name];
    if (chosen) return chosen;
    const home = homedir();
    switch (name) {
      case "home":
        return home;
      case "appData":
        return process.env.XDG_CONFIG_HOME || join(home, ".config");
      case "userData":
      case "sessionData":
        return join(this.getPath("appData"), this.#name);
      case "temp":
        return tmpdir();
      case "exe":
        return process.execPath;
      case "logs":
        return join(this.getPath("userData"), "logs");
      default:
        return join(home, name[0]!.toUpperCase() + name.slice(1));
    }
  }

  setPath(name: PathName, path: string) {
    this.#paths[name] = path;
  }

  /** One run for each data folder: a later start hands over its arguments and is told to leave. */
  requestSingleInstanceLock(): boolean {
    if (this.#lock) return true;
    const folder = this.getPath("userData");
    mkdirSync(folder, { recursive: true });
    const name = `velmo-${createHash("sha256").update(folder).digest("hex").slice(0, 24)}`;
    // An abstract name belongs to the living process alone: nothing is left behind by a crash.
    const address = process.platform === "linux" ? `\0${name}` : join(tmpdir(), name);
    if (process.platform !== "linux") rmSync(address, { force: true });
    const server = createServer((socket) => {
      let text = "";
      socket.on("data", (chunk) => {
        text += chunk;
      });
      socket.on("error", () => {});
      socket.on("end", async () => {
        const { argv, cwd } = JSON.parse(text || "{}");
        await windows.refresh();
        this.emit("second-instance", new Preventable(), argv ?? [], cwd ?? "", undefined);
      });
    });
    // Binding a local socket is answered at once, so the outcome is known when `listen` returns.
    let free = true;
    server.on("error", () => {
      free = false;
    });
    server.listen(address);
    if (!server.listening) free = false;
    if (!free) {
      const other = createConnection(address);
      other.on("error", () => {});
      other.end(JSON.stringify({ argv: process.argv, cwd: process.cwd() }));
      return false;
    }
    server.unref();
    this.#lock = server;
    return true;
  }

  releaseSingleInstanceLock() {
    this.#lock?.close();
    this.#lock = null;
  }

  quit = () => {
    // Asked again while an error still stands on screen: nobody is going to answer it.
    if (this.#ended) return this.#hurry?.();
    const event = new Preventable();
    this.emit("before-quit", event);
    if (event.defaultPrevented) return;
    this.#quitting = true;
    if (!windows.closeAll()) {
      this.#quitting = false;
      return;
    }
    this.#leave();
  };

  exit = (code = Number(process.exitCode ?? 0)) => {
    this.#ended = true;
    this.emit("quit", new Preventable(), code);
    const hurried = new Promise<void>((resolve) => {
      this.#hurry = resolve;
    });
    void Promise.race([this.lastWords(), hurried])
      .then(() => windows.shutDown())
      .finally(() => process.exit(code));
  };

  /** The last window closed by itself: without a listener that keeps the application, it ends. */
  lastWindowClosed() {
    if (this.#quitting) return;
    if (!this.emit("window-all-closed")) this.quit();
  }

  #leave() {
    const event = new Preventable();
    this.emit("will-quit", event);
    if (event.defaultPrevented) {
      this.#quitting = false;
      return;
    }
    this.exit();
  }
}

export const app = new App();
