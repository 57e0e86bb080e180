/** The build cards of a transcript. The test simulates the shell. */
import { createRoot } from "react-dom/client";
import type { BuildSnapshot } from "../../app/bridge/records.ts";
import { BuildActions } from "../../app/web/task/builds/build-actions.tsx";
import { BuildRunCard } from "../../app/web/task/builds/build-card.tsx";
import { type BuildBridge, BuildContext, createFolderBuild, useBuildView } from "../../app/web/task/builds/folder-build.ts";
import { UiProvider } from "../../app/web/ui/index.ts";

/** The functions for the test, as the global `part`. */
export type Part = {
  state: (snapshot: Partial<BuildSnapshot>) => void;
  log: (lines: string[]) => void;
  toolchains: (fraction: number) => void;
  qrClosed: (closed: { file: string; completed: boolean }) => void;
  /** The page's calls to the shell, oldest first. */
  asked: string[];
};

const DIR = "/work/tides";
const asked: string[] = [];
/**
 * Holds one listener for each event name. A second subscription to a name replaces the first, and
 * unsubscribing deletes whichever listener is registered then.
 */
const listeners: Record<string, (payload: never) => void> = {};
const on = (name: string) => (listener: (payload: never) => void) => {
  listeners[name] = listener;
  return () => delete listeners[name];
};
/**
 * Makes a bridge function that notes its call in `asked` and resolves with `ok` and the given
 * fields. The folder isn't noted, but a file is: saveArtifact(DIR, "a.apk") adds "save a.apk", and
 * stop(DIR) adds "stop".
 */
const answer =
  (name: string, fields: object = {}) =>
  async (_folder?: string, file?: string) => {
    asked.push(file ? `${name} ${file}` : name);
    return { ok: true, ...fields };
  };
const capabilities = { exportKey: true };
/**
 * The replies are built once, when the module loads. So `expiresAt` lies 581 seconds (9 min 41 s)
 * after loading, however late the install is requested.
 */
const bridge = {
  status: answer("status", { snapshot: { dir: DIR, status: "idle", logs: [] }, capabilities }),
  targets: answer("targets", {
    targets: [{ id: "android", via: "expo", label: "Expo app for Android", toolchains: [] }],
    capabilities,
  }),
  start: answer("start", { snapshot: { dir: DIR, status: "building", startedAt: 9 } }),
  stop: answer("stop"),
  saveArtifact: answer("save", { path: "/home/ada/tides.apk" }),
  openFolder: answer("open"),
  startQrInstall: answer("install", {
    url: "http://192.168.1.24:48213/q7Vd2mK9xTn4q7Vd2mK9xTn4q7Vd2mK9/tide-clock-1.2.0.apk",
    expiresAt: Date.now() + 581_000,
  }),
  stopQrInstall: answer("end install"),
  onState: on("state"),
  onLog: on("log"),
  onToolchains: on("toolchains"),
  onQrClosed: on("qrClosed"),
} as unknown as BuildBridge;

const build = createFolderBuild(DIR, bridge);
build.follow();
/**
 * Plays an event of the shell. If nothing is subscribed to the name, the payload is dropped.
 */
const tell = (name: string, payload: unknown) => listeners[name]?.(payload as never);
const part: Part = {
  asked,
  // The snapshot is spread last, so a test can pass only the fields that matter to it, or override
  // `dir` and `kind`.
  state: (snapshot) => tell("state", { dir: DIR, kind: "android", ...snapshot }),
  // Carries the same DIR that the build was created with, so the lines belong to the followed
  // folder.
  log: (lines) => tell("log", { dir: DIR, lines }),
  toolchains: (fraction) => tell("toolchains", { active: true, fraction, toolchain: "android-sdk", labels: ["Android SDK"] }),
  qrClosed: (closed) => tell("qrClosed", closed),
};
Object.assign(globalThis, { part });

function Cards() {
  // Falls back to an empty list while the view gives no starts. Then no card is shown, and
  // `lastShown` below is undefined.
  const starts = useBuildView(build, (view) => view.starts) ?? [];
  return (
    <main className="ui-scroll h-full p-8">
      <div className="mx-auto grid max-w-[772px] grid-cols-[minmax(0,1fr)] gap-6">
        {starts.map((startedAt) => (
          <BuildRunCard key={startedAt} startedAt={startedAt} showPhoneSize={() => void asked.push("phone size")} />
        ))}
        <BuildActions busy={false} lastShown={starts.at(-1)} />
      </div>
    </main>
  );
}

const place = document.createElement("div");
place.style.cssText = "position: fixed; inset: 0; z-index: 500; background: var(--ground)";
document.body.append(place);
createRoot(place).render(
  <UiProvider>
    <BuildContext value={build}>
      <Cards />
    </BuildContext>
  </UiProvider>,
);
