import { androidBuild } from "./android/android-build.ts";
import type { KindOfBuild } from "./build-context.ts";
import { desktopBuild } from "./desktop/desktop-build.ts";
import { gameBuild } from "./game/game-build.ts";
import type { BuildKind, BuildTarget } from "./types.ts";

export const KINDS: Readonly<Record<BuildKind, KindOfBuild>> = { android: androidBuild, game: gameBuild, desktop: desktopBuild };
export const isBuildKind = (kind: unknown): kind is BuildKind => typeof kind === "string" && Object.hasOwn(KINDS, kind);

/** Error text: why the folder can't be built as this kind, and as which kinds it can. */
export const notBuildable = (kind: BuildKind, targets: readonly BuildTarget[]) =>
  `${KINDS[kind].hint} ${
    targets.length
      ? `It can be built as: ${targets.map(({ id, label }) => `${id} (${label})`).join(", ")}.`
      : "No buildable project was found."
  }`;
