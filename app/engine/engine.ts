/** The interface of the coding engine for the rest of the application, and the types of the tools that it gets. */
import type { EventEmitter } from "node:events";
import type { BaseWindow } from "electron";
import type { LocalStart } from "../bridge/records.ts";
import type { ToolSpec } from "../tools/tool-server.ts";

export type EngineHeaders = { Authorization: string };

/** One run of the engine. Each run has a new port and a new password. */
export type RunningEngine = {
  /** Scheme, host and port of the engine's HTTP API. */
  origin: string;
  /** Headers that every request to the engine needs. */
  headers: EngineHeaders;
  /** Session token of the account that the engine works for. Send it only to the product server. */
  token: string;
};

export type EngineEvents = {
  /** The engine accepts requests. Subscribe to its events from here on. */
  started: [engine: RunningEngine];
  /** The engine is about to stop, or its start was cancelled. Send it no more requests. */
  stopped: [];
};

/** The engine's timeout in ms for a tool call. Long, because a call may wait for the person, who can stop it at any time. */
export const TOOL_CALL_TIMEOUT = 24 * 3_600_000;

/** How the engine reaches a tool server: one entry of its `mcp` configuration. */
export type McpEntry = { enabled: true; timeout: number } & (
  | { type: "remote"; url: string; headers: { Authorization: string }; oauth?: false }
  | { type: "local"; command: string[]; environment: Record<string, string>; cwd?: string }
);

/** Keys of the tool sets that the engine can get, in the order of its configuration. */
export const MCP_KEYS = [
  "velmo_screenshots",
  "velmo_browser",
  "velmo_mobile",
  // Velmo's own tools for the phone, such as sending a file to it. `velmo_mobile` is the runtime that controls the phone.
  "ooahz_gczmf",
  "velmo_preview",
  "velmo_build",
  "velmo_reference",
  "velmo_toolchains",
  "velmo_remote",
] as const;
export type McpEntries = Partial<Record<(typeof MCP_KEYS)[number], McpEntry>>;

/** The details of an engine run that a tool set may need when it starts. */
export type EngineRun = {
  window: BaseWindow | null;
  /** Proxy to the product server's models that needs no session token. */
  proxy: { url: string; key: string };
};

/** A set of tools with an MCP server of its own, which is recreated for each run of the engine. */
export type LentTools = {
  key: keyof McpEntries;
  /** Name for the log if the tool set doesn't start. The engine then runs without it. */
  label: string;
  /** `name` defaults to the key with hyphens (`velmo-build` for `velmo_build`), `version` to the application's version. */
  spec: Omit<ToolSpec, "name"> & { name?: string };
};
/** The general form, for tools that aren't served by `startToolServer`. `start` runs at each start of the engine, `close` at its end. */
export type ToolSet = {
  label: string;
  start: (run: EngineRun) => Promise<{ entries: McpEntries; close?: () => Promise<void> }>;
};

export type Engine = {
  /**
   * Returns the running engine, or starts it. Simultaneous callers get the same engine. Rejects with the code `NEEDS_AUTH` if nobody is
   * signed in, and with `OPENCODE_MISSING` if the engine's program isn't found.
   */
  ensureCodeAgent: (window: BaseWindow | null) => Promise<RunningEngine>;
  /** Like `ensureCodeAgent`, but returns errors as a result for the studio. */
  startForStudio: (window: BaseWindow | null) => Promise<LocalStart>;
  /** Call this when the engine stops responding. If its process is gone, the `stopped` event is emitted. */
  checkEngine: () => Promise<void>;
  /** Stops the engine, also while it is starting. Resolves when its processes are gone, and never rejects. */
  shutdownCodeAgent: () => Promise<void>;
  /** Replaces the engine, which may be frozen, with a new one. Running tasks are interrupted. Never rejects. */
  restart: (window: BaseWindow | null) => Promise<LocalStart>;
  /** Returns the running engine's origin, or null. */
  codeServerOrigin: () => string | null;
  /** Returns the headers for requests to the running engine, or an empty object. */
  engineHeaders: () => EngineHeaders | Record<string, never>;
  /** Adds tools for the agent, from the next start of the engine on. */
  lendTools: (tools: LentTools | ToolSet) => void;
  /** Returns the keys of the tool sets that the latest engine was given. */
  lentTools: () => readonly string[];
  events: EventEmitter<EngineEvents>;
};
