/** What the rest of the shell may ask of the coding engine, and what it lends to it. */
import type { EventEmitter } from "node:events";
import type { BaseWindow } from "electron";
import type { LocalStart } from "../bridge/records.ts";
import type { ToolSpec } from "../tools/tool-server.ts";

export type EngineHeaders = { Authorization: string };

/** One run of the engine: a new one has a new port and a new password. */
export type RunningEngine = {
  /** Scheme, host and port of its HTTP interface. */
  origin: string;
  /** Every request to it must carry these. */
  headers: EngineHeaders;
  /** The session token of the account it works for, for the product server alone. */
  token: string;
};

export type EngineEvents = {
  /** The engine listens. Whoever follows it begins here. */
  started: [engine: RunningEngine];
  /** The engine is about to end, or its start was called off. Nothing may be asked of it any more. */
  stopped: [];
};

/** How the engine reaches a tool server: one entry of its `mcp` configuration. */
export type McpEntry = { enabled: true; timeout?: number } & (
  | { type: "remote"; url: string; headers: { Authorization: string }; oauth?: false }
  | { type: "local"; command: string[]; environment: Record<string, string>; cwd?: string }
);

/** The tool sets the engine may be lent, in the order in which it is told of them. */
export const MCP_KEYS = [
  "velmo_screenshots",
  "velmo_browser",
  "velmo_mobile",
  // Velmo's own tools for the phone, such as sending it a file. `velmo_mobile` is the runtime that drives it.
  "ooahz_gczmf",
  "velmo_preview",
  "velmo_build",
  "velmo_reference",
  "velmo_toolchains",
  "velmo_remote",
] as const;
export type McpEntries = Partial<Record<(typeof MCP_KEYS)[number], McpEntry>>;

/** What a tool set may need to know of the run that it is started for. */
export type EngineRun = {
  window: BaseWindow | null;
  /** The road to the product server's models that needs no session token. */
  proxy: { url: string; key: string };
};

/** A set of tools, served by a server of its own that is made anew for each run of the engine. */
export type LentTools = {
  key: keyof McpEntries;
  /** What the log calls it when it does not start: the engine then runs without it. */
  label: string;
  spec: ToolSpec;
  /** How long the engine waits for one call, in ms. */
  timeout?: number;
};
/** The general form, for tools that are no such server. `start` is called at each start of the engine, `close` at its end. */
export type ToolSet = {
  label: string;
  start: (run: EngineRun) => Promise<{ entries: McpEntries; close?: () => Promise<void> }>;
};

export type Engine = {
  /**
   * The running engine, started when there is none. All who ask at once get the same one. Fails with the code
   * `NEEDS_AUTH` when nobody is signed in and `OPENCODE_MISSING` when its program is not there.
   */
  ensureCodeAgent: (window: BaseWindow | null) => Promise<RunningEngine>;
  /** The same as an answer for the studio. */
  startForStudio: (window: BaseWindow | null) => Promise<LocalStart>;
  /** For who notices that the engine fell silent: when its process is gone, everybody hears that it stopped. */
  checkEngine: () => Promise<void>;
  /** Ends the engine, also one that is still starting. Completes when its processes are gone; never fails. */
  shutdownCodeAgent: () => Promise<void>;
  /** The running engine's origin; null while none runs. */
  codeServerOrigin: () => string | null;
  /** What a request to the running engine must carry; empty while none runs. */
  engineHeaders: () => EngineHeaders | Record<string, never>;
  /** Lends tools to the agent from the next start on. */
  lendTools: (tools: LentTools | ToolSet) => void;
  /** The keys of the tool sets that the latest engine was given. */
  lentTools: () => readonly string[];
  events: EventEmitter<EngineEvents>;
};
