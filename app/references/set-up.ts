/** Gives the agent its tools for other repositories. Their copies are stored with Velmo's data, outside all projects. */
import { join } from "node:path";
import { app } from "electron";
import type { Engine } from "../engine/engine.ts";
import type { WorkspaceService } from "../local-work/set-up.ts";
import type { Questions } from "../questions/set-up.ts";
import { createReferenceTools, REFERENCE_TOOLS } from "./agent-tools.ts";
import { createReferences } from "./repository-cache.ts";

/** Delay in ms before unused copies are deleted, so that it doesn't slow down the start. */
const CLEAN_UP_DELAY_MS = 5 * 60_000;

type Collaborators = {
  engine: Pick<Engine, "lendTools">;
  questions: Pick<Questions, "askOneAtATime">;
  workspace: Pick<WorkspaceService, "store" | "resolveToolDir">;
};

export function setUpReferences({ engine, questions, workspace: { store, resolveToolDir } }: Collaborators) {
  const references = createReferences(join(app.getPath("userData"), "references"));
  setTimeout(() => {
    references.removeUnused().catch((error) => console.warn("[velmo] could not delete unused references:", error.message));
  }, CLEAN_UP_DELAY_MS).unref();
  engine.lendTools({
    key: "velmo_reference",
    label: "reference tools",
    spec: {
      title: "Velmo reference repositories",
      tools: REFERENCE_TOOLS,
      call: createReferenceTools({ store, references, resolveToolDir, ask: questions.askOneAtATime }),
    },
  });
}
