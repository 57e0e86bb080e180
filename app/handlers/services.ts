import type { BaseWindow } from "electron";
import type { SideBrowser } from "../browser/side-browser.ts";
import type { Builds } from "../builds/set-up.ts";
import type { Signing } from "../builds/signing/set-up.ts";
import type { ActivityStore } from "../engine/activity/store.ts";
import type { LocalEngine } from "../engine/set-up.ts";
import type { EngineBridge } from "../engine/studio/engine-bridge.ts";
import type { GithubAuth } from "../github/sign-in.ts";
import type { LiveSites } from "../local-work/preview/live-sites.ts";
import type { LocalPreview } from "../local-work/preview/set-up.ts";
import type { WorkspaceService } from "../local-work/set-up.ts";
import type { QuestionRelay } from "../questions/question-relay.ts";
import type { ServerTools } from "../remote/agent-tools/set-up.ts";
import type { Servers } from "../remote/set-up.ts";
import type { SessionStore } from "../session-token/session-store.ts";
import type { LocalTerminals } from "../terminals/local-terminals.ts";

/** The services that the handlers use. */
export type ShellServices = {
  session: SessionStore;
  bringWindowForward: () => void;
  /** Null except in the test flavour. */
  openTestMenu: ((window: BaseWindow) => void) | null;
  allowAnalytics: (allowed: boolean) => void;
  codeWorkspace: WorkspaceService;
  engine: Pick<LocalEngine, "startForStudio" | "accountChanged" | "currentCodeProject" | "programs">;
  engineBridge: EngineBridge;
  terminals: LocalTerminals;
  activity: Pick<ActivityStore, "snapshot">;
  questions: Pick<QuestionRelay, "attach" | "detach" | "answer">;
  preview: LocalPreview;
  browser: SideBrowser;
  servers: Servers;
  serverTools: ServerTools;
  liveSites: LiveSites;
  builds: Pick<Builds, "buildFor" | "isKnown" | "latestIn" | "linesOf" | "phoneInstall">;
  github: GithubAuth;
  signing: Pick<Signing, "exportKeyInteractive">;
};
