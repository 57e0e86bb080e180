import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Chromium's own offers, such as to keep a password, have no place in an application's window. */
const NO_OFFERS = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};
/** What Chromium asks for ahead, because a page lets it guess where people go next, passes none of the shell's hooks. */
const NOTHING_AHEAD = { network_prediction_options: 2 };

/** Settles what only a profile's preferences can say. */
export function writePreferences(profile: string) {
  const file = join(profile, "Default", "Preferences");
  let kept: Record<string, unknown> = NO_OFFERS;
  try {
    kept = JSON.parse(readFileSync(file, "utf8"));
  } catch {
    // A new profile, or one that Chromium would begin anew.
  }
  mkdirSync(join(profile, "Default"), { recursive: true });
  writeFileSync(file, JSON.stringify({ ...kept, net: { ...(kept.net as object), ...NOTHING_AHEAD } }), { mode: 0o600 });
}
