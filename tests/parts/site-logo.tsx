/** Exposes `prepareSiteLogo`, so that a test can call it with its own files. */
import { prepareSiteLogo } from "../../app/web/foundation/look/prepare-site-logo.ts";

export type Logo = { prepareSiteLogo: typeof prepareSiteLogo };
Object.assign(globalThis, { prepareSiteLogo } satisfies Logo);
