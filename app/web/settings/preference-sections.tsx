/*
 * Shows the settings that are kept as preferences: task notifications, the key that sends a
 * message, and the voice language, along with a list of keyboard shortcuts. The components read
 * with `usePreferences` and write with `setPreferences`, without a save button. The send key links
 * two of them: choosing it in one panel also changes what the shortcut list says. Only
 * notifications need more than a write, since the system's permission has to be settled first.
 */
import { useState } from "react";
import { type Preferences, SPEECH_LANGUAGES, setPreferences, usePreferences } from "../foundation/look/preferences.ts";
import { notifyTaskFinished } from "../foundation/notify-finished.ts";
import { Button, isApple, Kbd, Select, Switch } from "../ui/index.ts";
import { CardChoice, SettingLabel, SettingsLine, SettingsPanel, SettingsRow } from "./panel.tsx";

/**
 * Worked out once when the module loads, and used by both the send-key cards and the shortcut
 * list.
 */
const modKeyLabel = isApple() ? "⌘" : "Ctrl";

/** System notifications for tasks that end while the window isn't focused. */
export function NotificationSettings() {
  const { taskNotifications } = usePreferences();
  const [error, setError] = useState("");
  // The type check works even where the global `Notification` doesn't exist; reading its
  // `permission` there would throw.
  const canNotify = typeof Notification !== "undefined";

  // Asks for permission only when turning on. Each early return leaves the stored preference
  // alone, so the switch stays off and a message says why.
  async function change(on: boolean) {
    setError("");
    if (on && canNotify) {
      // After a denial the page can't bring up the prompt again, so the person is sent to the
      // system settings.
      if (Notification.permission === "denied")
        return setError("Notifications from Velmo are blocked in your system settings. Allow them there, then turn this on.");
      // Only "default" leads to a prompt. Closing it without an answer gives "default" again,
      // which isn't "granted" and so counts as a refusal.
      if (Notification.permission === "default" && (await Notification.requestPermission()) !== "granted") {
        return setError(
          "Your computer did not allow notifications from Velmo, so this stays off. Allow them in the system settings, then turn this on.",
        );
      }
    }
    // Reached when turning off, when permission is granted, or when there is no notification API
    // to ask.
    setPreferences({ taskNotifications: on });
  }
  async function test() {
    setError("");
    // The button is pressed with the window in front, where a finished task isn't normally
    // announced; hence `force`. The result tells whether the notification was shown.
    const shown = await notifyTaskFinished("This is how a finished task is announced.", "completed", { force: true });
    if (shown) return;
    setError("The test notification could not be shown: check that notifications for Velmo are allowed in your system settings.");
  }
  return (
    <SettingsPanel title="Notifications">
      <SettingsLine
        words={
          <SettingLabel title="Task finished">
            A system notification when a task you are viewing completes, fails or is stopped while Velmo is in the background. In
            front, the task shows its status itself.
          </SettingLabel>
        }
      >
        <Switch
          aria-label="Notify me when a task finishes"
          checked={taskNotifications}
          onCheckedChange={(on) => void change(on)}
        />
      </SettingsLine>
      {canNotify && taskNotifications && (
        <SettingsLine words="Check that notifications reach you.">
          <Button onClick={() => void test()}>Send a test</Button>
        </SettingsLine>
      )}
      {!canNotify && <p className="px-5 py-3.5 text-ink-soft">This browser cannot show system notifications.</p>}
      {error && (
        <p role="alert" className="px-5 py-3.5 text-bad">
          {error}
        </p>
      )}
    </SettingsPanel>
  );
}

/**
 * The ids are the stored values of `sendKey`, and the cards appear in this order.
 */
const SEND_KEY_OPTIONS: readonly { id: Preferences["sendKey"]; label: string; detail: string }[] = [
  { id: "enter", label: "Enter sends", detail: "Shift+Enter starts a new line." },
  { id: "mod-enter", label: `${modKeyLabel}+Enter sends`, detail: "Enter starts a new line, for long messages." },
];

/** Enter or Ctrl+Enter to send a message. */
export function SendKeySettings() {
  const { sendKey } = usePreferences();
  return (
    <SettingsPanel title="Chat">
      <SettingsRow
        className="py-4"
        label={
          <SettingLabel title="Sending a message">
            Applies to every chat box in Velmo. On a touch screen, the Send button sends.
          </SettingLabel>
        }
      >
        <CardChoice
          label="Sending a message"
          value={sendKey}
          onChange={(next) => setPreferences({ sendKey: next })}
          cards={SEND_KEY_OPTIONS.map(({ id, label, detail }) => ({
            value: id,
            content: (
              <span className="block px-3.5 py-2.5">
                <span className="block font-medium">{label}</span>
                <span className="block text-small text-ink-soft">{detail}</span>
              </span>
            ),
          }))}
        />
      </SettingsRow>
    </SettingsPanel>
  );
}

/**
 * Describes the shortcuts but binds no keys, so a change here affects only the list. With "enter",
 * the pair is Enter and Shift+Enter; otherwise it is Ctrl+Enter (⌘+Enter on Apple devices) and
 * Enter. The descriptions are used as React keys in `ShortcutList`, so no two may be the same.
 */
function shortcutRows(sendKey: Preferences["sendKey"]): readonly (readonly [keys: string, does: string])[] {
  const [send, newLine] = sendKey === "enter" ? ["Enter", "Shift+Enter"] : [`${modKeyLabel}+Enter`, "Enter"];
  return [
    [`${modKeyLabel}+K`, "Open the command palette: search tasks, pages and actions"],
    [`${modKeyLabel}+\\`, "Show or hide the sidebar"],
    [`${modKeyLabel}+Shift+\\`, "Show or hide the side panel (browser, files)"],
    [send, "Send the message"],
    [newLine, "New line in the message"],
    [`${modKeyLabel}+U`, "Attach files to a message"],
    [`${modKeyLabel}+S`, "Save the file open in a task’s Files tab"],
    ["Shift+F10", "Open the menu of the file or folder in focus (Files tab)"],
    ["Shift+F6", "Leave the terminal"],
    ["Esc", "Close a dialog, menu or the command palette"],
  ];
}

export function ShortcutList() {
  const { sendKey } = usePreferences();
  return (
    <SettingsPanel title="Keyboard shortcuts">
      <ul className="px-5 py-2.5">
        {shortcutRows(sendKey).map(([keys, does]) => (
          <li key={does} className="flex min-h-8 items-center justify-between gap-6">
            {does}
            <Kbd>{keys}</Kbd>
          </li>
        ))}
      </ul>
    </SettingsPanel>
  );
}

/** The select needs a non-empty value for "same as this computer", which is stored as an empty string. */
const SYSTEM_LANGUAGE = "own";
/**
 * `||` swaps an empty tag for "own" and leaves other tags as they are. No real language tag may be
 * "own", or it would be stored as the system's language.
 */
const LANGUAGE_OPTIONS = SPEECH_LANGUAGES.map(({ tag, label }) => ({ value: tag || SYSTEM_LANGUAGE, label }) as const);
/**
 * Ties the label to the select. As a fixed id it must occur only once on a page.
 */
const LANGUAGE_ID = "settings-speech-language";

/** The language for dictation. */
export function VoiceLanguageSetting() {
  // The stored value is translated both ways: "" is shown as "own", and choosing "own" stores ""
  // again. Dropping either half would leave the select without a matching option or store "own" as
  // if it were a language.
  const { speechLanguage } = usePreferences();
  return (
    <SettingsPanel title="Language">
      <SettingsRow
        className="py-4"
        label={
          <>
            <label htmlFor={LANGUAGE_ID} className="font-medium">
              Voice language
            </label>
            <p className="mt-1 text-small text-ink-soft">
              The language Velmo listens for when you dictate, and reads its answers aloud in. Velmo answers in the language you
              write to it in. The app’s menus are in English for now.
            </p>
          </>
        }
      >
        <Select
          id={LANGUAGE_ID}
          value={speechLanguage || SYSTEM_LANGUAGE}
          options={LANGUAGE_OPTIONS}
          onChange={(tag) => setPreferences({ speechLanguage: tag === SYSTEM_LANGUAGE ? "" : tag })}
        />
      </SettingsRow>
    </SettingsPanel>
  );
}
