/** What makes a picked picture the deployment's logo, for a test to call with files of its own. */
import { prepareSiteLogo } from "../../app/web/foundation/look/prepare-site-logo.ts";

export type Logo = { prepareSiteLogo: typeof prepareSiteLogo };
Object.assign(globalThis, { prepareSiteLogo } satisfies Logo);
