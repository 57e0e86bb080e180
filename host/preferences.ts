import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Disables Chromium's own prompts, such as the one to save a password. */
const NO_OFFERS = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};
/** Disables preloading of links: these requests would bypass the application's hooks. */
const NOTHING_AHEAD = { network_prediction_options: 2 };

/** Writes settings that exist only as preferences of a profile. */
export function writePreferences(profile: string) {
  const file = join(profile, "Default", "Preferences");
  let kept: Record<string, unknown> = NO_OFFERS;
  try {
    kept = JSON.parse(readFileSync(file, "utf8"));
  } catch {
    // The profile is new or damaged.
  }
  mkdirSync(join(profile, "Default"), { recursive: true });
  writeFileSync(file, JSON.stringify({ ...kept, net: { ...(kept.net as object), ...NOTHING_AHEAD } }), { mode: 0o600 });
}
