/**
 * The typed table of all messages between the studio page and the main process. The preload script builds `window.velmoDesktop` from it,
 * the page gets its type from it, and the main process registers its handlers for it.
 */
import type * as R from "./records.ts";

type Shape<Args extends unknown[], Payload> = (...args: Args) => Payload;
export type RequestMember<Channel extends string, Args extends unknown[], Payload, Answer> = {
  kind: "request";
  channel: Channel;
  shape: Shape<Args, Payload>;
  answer: Answer;
};
export type SendMember<Channel extends string, Args extends unknown[], Payload> = {
  kind: "send";
  channel: Channel;
  shape: Shape<Args, Payload>;
};
export type EventMember<Channel extends string, Payload> = { kind: "event"; channel: Channel; payload: Payload };

/** Carries a type. The value is undefined. */
const of = <T>() => undefined as unknown as T;

const request = <Channel extends string, Args extends unknown[], Payload, Answer>(
  channel: Channel,
  shape: Shape<Args, Payload>,
  answer: Answer,
): RequestMember<Channel, Args, Payload, Answer> => ({ kind: "request", channel, shape, answer });
const send = <Channel extends string, Args extends unknown[], Payload>(
  channel: Channel,
  shape: Shape<Args, Payload>,
): SendMember<Channel, Args, Payload> => ({ kind: "send", channel, shape });
const event = <Channel extends string, Payload>(channel: Channel, payload: Payload): EventMember<Channel, Payload> => ({
  kind: "event",
  channel,
  payload,
});

const nothing = () => undefined;
const text = (value: unknown) => (typeof value === "string" ? value : "");

export const velmoDesktop = {
  bringForward: send("window:bring-forward", nothing),
  openCoworkers: send("shell:open-coworkers", (agentId?: string | null) => agentId ?? null),
  /** Opens a page of the studio in a new window. */
  openWindow: send("shell:open-window", (path: string) => path),
  /** Menu of the test flavour, where the person enters an API key for its AI. */
  openTestMenu: send("shell:open-test-menu", nothing),
  saveFile: request("shell:save-file", (file: R.SaveFileRequest) => file, of<R.SavedFile>()),
  showSavedFile: send("shell:show-saved-file", (file: string) => file),
  /** A page has saved a download. `path` is null if that failed. */
  onDownloaded: event("shell:downloaded", of<{ name: string; path: string | null }>()),
  onFullscreenChange: event("shell:fullscreen", of<boolean>()),
  auth: {
    get: request("auth:get", nothing, of<string | null>()),
    set: send("auth:set", (token: string) => text(token)),
    clear: send("auth:clear", nothing),
    /** Whether the signed-in person has allowed analytics. */
    allowAnalytics: send("auth:allow-analytics", (allowed: boolean) => allowed === true),
  },
  local: {
    start: request("local:start", nothing, of<R.LocalStart>()),
    call: request(
      "local:call",
      (method: string, path: string, query?: Record<string, unknown> | null, body?: unknown) => ({ method, path, query, body }),
      of<R.LocalAnswer>(),
    ),
    pickFolder: request("local:pick-folder", nothing, of<string | null>()),
    newTaskFolder: request("local:new-task-folder", (text: string) => ({ text }), of<string | null>()),
    folders: request("local:folders", nothing, of<R.FolderList>()),
    confirmFolder: request("local:confirm-folder", (dir: string) => ({ dir: text(dir) }), of<R.ConfirmedFolder>()),
    onEvent: event("local:event", of<R.StudioEvent>()),
    showPreview: send("local:preview", (rect: R.Rectangle, url: string, run?: unknown, layout?: unknown) => ({
      rect,
      url,
      run,
      layout,
    })),
    hidePreview: send("local:preview", () => null),
    /** Screenshot of the page in the Preview, as a data URL. Null if no page is shown or the capture fails. A busy page delays the result. */
    picturePreview: request("local:preview-picture", nothing, of<string | null>()),
    /** `asked`: the person clicked Reload. Otherwise, the app has changed. */
    reloadPreview: send("local:preview-reload", (asked?: boolean) => asked === true),
    terminal: {
      open: request(
        "local:term-open",
        (dir: string, cols: number, rows: number) => ({ dir, cols, rows }),
        of<R.Result<{ id: string; title: string }>>(),
      ),
      list: request("local:term-list", (dir: string) => ({ dir }), of<R.LocalTerminal[]>()),
      write: send("local:term-input", (id: string, data: string) => ({ id, data })),
      resize: send("local:term-resize", (id: string, cols: number, rows: number) => ({ id, cols, rows })),
      close: send("local:term-close", (id: string) => ({ id })),
      onData: event("local:term-data", of<{ id: string; data: string; end: number }>()),
      onExit: event("local:term-exit", of<{ id: string; exit: R.TerminalExit }>()),
    },
    files: {
      read: request(
        "local:file-read",
        (dir: string, path: string) => ({ dir, path }),
        of<
          R.Result<
            { content: string; version: string; bom: boolean },
            { binary: boolean; tooLarge: boolean; folder: boolean; missing: boolean }
          >
        >(),
      ),
      write: request(
        "local:file-write",
        (dir: string, path: string, content: string, baseVersion: string | null, bom: boolean) => ({
          dir,
          path,
          content,
          baseVersion,
          bom,
        }),
        of<R.Result<{ version: string }, { conflict: boolean }>>(),
      ),
      /** Returns the unsaved edits of a folder's files. */
      drafts: request("local:drafts-read", (dir: string) => ({ dir }), of<R.Result<{ drafts: R.Draft[] }>>()),
      /** Stores an unsaved edit. With `kept: false`, call it again with `saved`, the text before the edit. */
      keepDraft: request(
        "local:draft-keep",
        (dir: string, path: string, edit: R.DraftEdit | null) => ({ dir, path, edit }),
        of<R.Result<{ kept: boolean }>>(),
      ),
      search: request(
        "local:file-search",
        (dir: string, query: string, from?: number) => ({ dir, query, from }),
        of<R.Result<R.FileSearch>>(),
      ),
      rename: request(
        "local:file-rename",
        (dir: string, path: string, name: string) => ({ dir, path, name }),
        of<R.Result<{ path: string }>>(),
      ),
      /**
       * Copies a file into the folder. `name` may contain folders. `isAttached`: the file belongs to a message to a running task. `batch`:
       * id of the files that are copied together, for `endAdding`. With `hasPath: false`, the file isn't on disk, such as a pasted image:
       * call it again with the content.
       */
      add: {
        ...request(
          "local:file-add",
          (dir: string, name: string, file: File, isAttached: boolean, batch: string, base64?: string) => {
            return { dir, name, file, isAttached, batch, base64 };
          },
          of<R.Result<{ path: string }, { hasPath: false }>>(),
        ),
        // The preload script replaces `file` with the file's path, so that the page can't name a path itself.
        hasFile: true as const,
      },
      /** Ends a batch of `add`. `isCancelled`: stops the running copy and deletes the copied files. */
      endAdding: request(
        "local:file-add-end",
        (dir: string, batch: string, isCancelled: boolean) => ({ dir, batch, isCancelled }),
        of<R.Result>(),
      ),
      remove: request("local:file-delete", (dir: string, path: string) => ({ dir, path }), of<R.Result>()),
      open: request("local:file-open", (dir: string, path: string) => ({ dir, path }), of<R.Result>()),
      reveal: request("local:file-reveal", (dir: string, path: string) => ({ dir, path }), of<R.Result>()),
      preview: request(
        "local:file-preview",
        (dir: string, path: string) => ({ dir, path }),
        of<R.Result<{ base64: string; mime: string; bytes: number }, { tooLarge: boolean }>>(),
      ),
    },
    changes: {
      list: request(
        "local:changes-list",
        (dir: string, sessionId: string) => ({ dir, sessionId }),
        of<R.Result<R.TaskChangesList>>(),
      ),
      accept: request(
        "local:changes-accept",
        (dir: string, sessionId: string, paths: string[] | null) => ({ dir, sessionId, paths }),
        of<R.Result>(),
      ),
      reject: request(
        "local:changes-reject",
        /** `evenSaved`: also undo changes that somebody saved in these files after the task. */
        (dir: string, sessionId: string, paths: string[] | null, evenSaved = false) => ({ dir, sessionId, paths, evenSaved }),
        of<R.Result<{ results: R.RejectedChange[] }>>(),
      ),
      /** Redoes undone changes in these files, or in all files of the last undo. */
      restore: request(
        "local:changes-restore",
        (dir: string, sessionId: string, paths: string[] | null = null) => ({ dir, sessionId, paths }),
        of<R.Result<{ results: R.RejectedChange[] }>>(),
      ),
      /** Reverts the last acceptance: these changes need a decision again. */
      takeBack: request("local:changes-take-back", (dir: string, sessionId: string) => ({ dir, sessionId }), of<R.Result>()),
      /** Commands of the task with processes that are still running. */
      running: request("local:changes-running", (sessionId: string) => ({ sessionId }), of<R.Result<{ commands: string[] }>>()),
      endRunning: request("local:changes-end-running", (sessionId: string) => ({ sessionId }), of<R.Result>()),
    },
    workspace: {
      get: request("ws:get", nothing, of<R.WorkspaceSnapshot>()),
      action: request("ws:action", (action: R.WorkspaceAction) => action, of<unknown>()),
      onState: event("ws:state", of<R.WorkspaceSnapshot>()),
      onLog: event("ws:log", of<{ dir: string; lines: { stream: string; line: string }[] }>()),
      onReload: event("ws:reload", of<{ dir: string }>()),
    },
  },
  activity: {
    snapshot: request("activity:snapshot", (sessionId: string) => ({ sessionId }), of<R.ActivitySnapshot>()),
    onEvent: event("activity:event", of<R.ActivityMessage>()),
  },
  picker: {
    start: request("preview:pick-start", nothing, of<R.Result>()),
    cancel: request("preview:pick-cancel", nothing, of<{ ok: boolean }>()),
    onPicked: event("preview:picked", of<R.Picked>()),
  },
  github: {
    status: request("github:status", (force = false) => ({ force }), of<R.GithubStatus | null>()),
    signIn: request("github:signin", nothing, of<{ ok: boolean; [field: string]: unknown }>()),
    ensure: request("github:ensure", nothing, of<{ ready: boolean; status?: R.GithubStatus; state?: R.GitHubSignInState }>()),
    cancel: request("github:cancel", nothing, of<{ ok: boolean }>()),
    signOut: request("github:signout", nothing, of<R.GithubStatus | null>()),
    onStatus: event("github:status", of<R.GithubStatus>()),
    onSignIn: event("github:signin", of<R.GitHubSignInState>()),
  },
  browsing: {
    clear: request("browsing:clear", nothing, of<{ ok: boolean; cleared: string[]; error?: string }>()),
  },
  browser: {
    show: send("browser:show", (id: string, rect: R.Rectangle) => ({ id, rect })),
    hide: send("browser:show", () => null),
    navigate: request("browser:navigate", (id: string, input: string) => ({ id, input }), of<string | null>()),
    openVelmoPage: request("browser:open-velmo-page", (input: string) => ({ input }), of<boolean>()),
    command: send("browser:command", (id: string, command: R.BrowserCommand) => ({ id, command })),
    state: request("browser:state", (id: string) => ({ id }), of<R.BrowserTabState | null>()),
    onState: event("browser:state", of<R.BrowserTabState>()),
    onOpened: event("browser:opened", of<{ id: string; url: string; background?: boolean; person?: boolean }>()),
    onSelect: event("browser:select", of<{ id: string }>()),
    onClosed: event("browser:closed", of<{ id: string }>()),
  },
  remote: {
    list: request("remote:list", nothing, of<R.ServerView[]>()),
    siteOffers: request("remote:site-offers", nothing, of<{ hostId: string; hostName: string; url: string }[]>()),
    showSite: request("remote:show-site", (hostId: string, url: string) => ({ hostId, url }), of<R.Result>()),
    save: request(
      "remote:save",
      (id: string | null, profile: Record<string, unknown>) => ({ id, profile }),
      of<R.Result<{ host: R.ServerView }>>(),
    ),
    remove: request("remote:remove", (id: string) => ({ id }), of<{ ok: boolean }>()),
    previewState: request("remote:preview-state", nothing, of<R.RemotePreviewState | null>()),
    onPreview: event("remote:preview", of<R.RemotePreviewState | null>()),
    placePreview: send("remote:preview-bounds", (rect: R.Rectangle | null) => ({ rect })),
    previewAction: send("remote:preview-action", (action: R.LiveSiteAction) => ({ action })),
    /** Like `previewAction`, but for servers whose page isn't shown. Resolves when the action is finished. */
    deployAction: request("remote:deploy-action", (id: string, action: R.DeployAction) => ({ id, action }), of<void>()),
    attachQuestions: request("remote:questions-attach", nothing, of<R.QuestionCard[]>()),
    detachQuestions: request("remote:questions-detach", nothing, of<boolean>()),
    onQuestion: event("remote:question", of<R.QuestionEvent>()),
    answerQuestion: request(
      "remote:question-answer",
      (id: string, response: number, checkboxChecked?: boolean) => ({ id, response, checkboxChecked }),
      of<boolean>(),
    ),
    saveKey: request("remote:save-key", (key: string, message: string) => ({ key, message }), of<R.Result<{ alias: string }>>()),
    forgetPassword: request("remote:forget-password", (id: string) => ({ id }), of<{ ok: boolean }>()),
    settings: request("remote:settings", nothing, of<{ connectWithoutAsking: boolean }>()),
    setSettings: request(
      "remote:set-settings",
      (settings: { connectWithoutAsking?: boolean }) => settings,
      of<{ connectWithoutAsking: boolean }>(),
    ),
    pickKey: request("remote:pick-key", nothing, of<string | null>()),
    test: request(
      "remote:test",
      (id: string) => ({ id }),
      of<R.Result<{ user: string; system: string; fingerprint: string }, { keyRefused: boolean }>>(),
    ),
    tunnels: request("remote:tunnels", nothing, of<R.Tunnel[]>()),
    closeTunnel: request(
      "remote:tunnel-close",
      (hostId: string, remotePort: number) => ({ hostId, remotePort }),
      of<{ ok: boolean }>(),
    ),
    activity: request("remote:activity", nothing, of<Record<string, unknown>[]>()),
    /** `note` tells the person what they may still have to do. */
    undo: request("remote:undo", (backupId: string) => ({ backupId }), of<R.Result<{ note?: string }>>()),
    openTerminal: request(
      "remote:term-open",
      (id: string, cols: number, rows: number) => ({ id, cols, rows }),
      of<R.Result<{ id: string }>>(),
    ),
    write: send("remote:term-input", (id: string, data: string) => ({ id, data })),
    resize: send("remote:term-resize", (id: string, cols: number, rows: number) => ({ id, cols, rows })),
    closeTerminal: send("remote:term-close", (id: string) => ({ id })),
    isTerminalBusy: request("remote:term-busy", (id: string) => ({ id }), of<boolean>()),
    onTerminalData: event("remote:term-data", of<{ id: string; data: string }>()),
    onTerminalExit: event("remote:term-exit", of<{ id: string; reason: string | null }>()),
  },
  build: {
    targets: request(
      "build:targets",
      (folder: string) => ({ folder }),
      of<R.Result<{ targets: R.BuildTarget[]; capabilities: R.BuildCapabilities }>>(),
    ),
    start: request(
      "build:start",
      (folder: string, kind = "android", options?: { clean?: boolean }) => ({ folder, kind, clean: options?.clean === true }),
      of<R.Result<{ already: boolean; snapshot: R.BuildSnapshot }>>(),
    ),
    stop: request("build:stop", (folder: string) => ({ folder }), of<R.Result>()),
    status: request(
      "build:status",
      (folder: string) => ({ folder }),
      of<R.Result<{ snapshot: R.BuildSnapshot & { logs: string[] }; capabilities: R.BuildCapabilities }>>(),
    ),
    saveArtifact: request("build:save-artifact", (folder: string, file: string) => ({ folder, file }), of<R.SavedBackup>()),
    openFolder: request(
      "build:open-folder",
      (folder: string, file?: string | null) => ({ folder, file: file ?? null }),
      of<R.Result>(),
    ),
    startQrInstall: request(
      "build:qr-start",
      (folder: string, file: string) => ({ folder, file }),
      of<R.Result<{ url: string; expiresAt: number }>>(),
    ),
    stopQrInstall: request("build:qr-stop", nothing, of<R.Result>()),
    settings: request(
      "build:settings",
      (patch?: { autoBuildApk?: boolean }) => patch ?? {},
      of<R.Result<{ settings: { autoBuildApk: boolean } }>>(),
    ),
    exportKey: request("build:export-key", (folder: string) => ({ folder }), of<R.SavedBackup>()),
    onState: event("build:state", of<R.BuildSnapshot>()),
    onLog: event("build:log", of<{ dir: string; lines: string[] }>()),
    onToolchains: event("build:toolchains", of<R.ToolchainProgress>()),
    onQrClosed: event("build:qr-closed", of<{ file: string; completed: boolean }>()),
  },
};

/** API of the offline page, which can only retry. */
export const velmoOffline = { retry: send("shell:retry-home", nothing) };

type Table = typeof velmoDesktop;
type Leaves<T> = T extends { kind: string } ? T : { [Key in keyof T]: Leaves<T[Key]> }[keyof T];
type Member = Leaves<Table> | Leaves<typeof velmoOffline>;
type Find<Kind extends string, Channel> = Extract<Member, { kind: Kind; channel: Channel }>;

export type RequestChannel = Extract<Member, { kind: "request" }>["channel"];
export type SendChannel = Extract<Member, { kind: "send" }>["channel"];
export type EventChannel = Extract<Member, { kind: "event" }>["channel"];
export type AnswerOf<Channel extends RequestChannel> =
  Find<"request", Channel> extends RequestMember<string, never, unknown, infer Answer> ? Answer : never;

type FieldsOf<Payload> = Payload extends object ? keyof Payload : never;
/** Payload of a page's message for the handler. The values are `unknown` and must be validated; only the field names are typed. */
export type PayloadOf<Channel extends RequestChannel | SendChannel> =
  Find<"request" | "send", Channel> extends { shape: (...args: never) => infer Payload }
    ? [FieldsOf<Payload>] extends [never]
      ? unknown
      : { [Field in FieldsOf<Payload>]?: unknown }
    : never;
export type EventOf<Channel extends EventChannel> = Find<"event", Channel> extends { payload: infer Payload } ? Payload : never;

/** `ws:action` is one channel for many actions, each with its own result type. */
type Act = <Name extends R.ActionName>(action: R.WorkspaceAction<Name>) => Promise<R.ActionAnswer<Name>>;

type Callable<T> = T extends { channel: "ws:action" }
  ? Act
  : T extends RequestMember<string, infer Args, unknown, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : T extends SendMember<string, infer Args, unknown>
      ? (...args: Args) => void
      : T extends EventMember<string, infer Payload>
        ? (callback: (payload: Payload) => void) => () => void
        : { [Key in keyof T]: Callable<T[Key]> };

/** Type of `window.velmoDesktop`. Undefined in a browser. */
export type VelmoDesktop = Callable<Table> & {
  version: string;
  surface: string;
  /** Whether another window of the studio was open when this one was created. */
  isAdditionalWindow: boolean;
  chrome: "inset";
  platform: string;
};
