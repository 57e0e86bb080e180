import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Disables Chromium's own prompts, such as the one to save a password. */
const DISABLED_PROMPTS = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};
/** Disables preloading of links: these requests would bypass the application's hooks. */
const NO_PRELOADING = { network_prediction_options: 2 };

/** Disables spell checking. `dictionary` is an older setting, from which Chromium would fill the empty list. */
const NO_SPELLING = { spellcheck: { dictionaries: [], dictionary: "" } };

/** Writes settings that exist only as preferences of a profile. */
export function writePreferences(profile: string, checksSpelling: boolean) {
  const file = join(profile, "Default", "Preferences");
  let kept: Record<string, unknown> = DISABLED_PROMPTS;
  try {
    kept = JSON.parse(readFileSync(file, "utf8"));
  } catch {
    // The profile is new or damaged.
  }
  mkdirSync(join(profile, "Default"), { recursive: true });
  const net = { ...(kept.net as object), ...NO_PRELOADING };
  writeFileSync(file, JSON.stringify({ ...kept, net, ...(!checksSpelling && NO_SPELLING) }), { mode: 0o600 });
}
