/*
 * Lets five settings be edited as drafts and saved one at a time. A section shows its draft if
 * there is one and the server's value otherwise; saving sends the shown value, hands it to
 * `keepSettings` and then drops the draft. Drafts are held in React state alone, so they end with
 * the component that uses the hook. The accent colour's section also feeds a preview that
 * recolours the studio while the draft differs from the saved colour.
 */
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { AdminSettings } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { applySiteAccentColor, previewAccentColor } from "../foundation/look/theme.ts";
import { addToast } from "../ui/index.ts";
import { type AdminStub, keepSettings } from "./use-admin.ts";

/** What is written first and saved then. */
type Texts = Pick<AdminSettings, "siteName" | "accentColor" | "banner" | "announcement" | "instanceInstructions">;
type Name = keyof Texts;
type Saving<Value> = { send: (admin: AdminStub, value: Value) => PromiseLike<void>; done: string; failure: string };

const SAVING: { [Each in Name]: Saving<Texts[Each]> } = {
  siteName: {
    send: (admin, name) => admin.setSiteName(name),
    done: "Site name saved",
    failure: "Failed to save site name",
  },
  accentColor: {
    send: (admin, color) => admin.setAccentColor(color),
    done: "Accent color saved",
    failure: "Failed to save accent color",
  },
  banner: {
    send: (admin, { text, color }) => admin.setBanner(text, color),
    done: "Banner saved",
    failure: "Failed to save banner",
  },
  announcement: {
    send: (admin, text) => admin.setAnnouncement(text),
    done: "Announcement saved",
    failure: "Failed to save announcement",
  },
  instanceInstructions: {
    send: (admin, text) => admin.setInstanceInstructions(text),
    done: "System prompt instructions saved",
    failure: "Failed to save instructions",
  },
};
/**
 * Stands in until the settings are loaded. `useTexts` recognises it by identity (`settings ===
 * EMPTY`), so it must stay one shared object: a copy would pass for loaded settings with empty
 * texts.
 */
const EMPTY: Texts = {
  siteName: "",
  accentColor: "",
  banner: { text: "", color: "info" },
  announcement: "",
  instanceInstructions: "",
};
/**
 * Compares contents, since a banner is an object and an equal one may be a different reference.
 * Key order counts.
 */
const same = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

export type Section<Value> = {
  value: Value;
  /** It isn't what the server has. */
  changed: boolean;
  saving: boolean;
  set: (value: Value) => void;
  reset: () => void;
  save: () => Promise<void>;
};
export type TextSections = { [Each in Name]: Section<Texts[Each]> };

/** The texts as the server has them, with what was changed here and isn't saved. */
export function useTexts(admin: AdminStub | null, settings: Texts = EMPTY): TextSections {
  const [drafts, setDrafts] = useState<Partial<Texts>>({});
  const [saving, setSaving] = useState<readonly Name[]>([]);

  function section<Each extends Name>(name: Each): Section<Texts[Each]> {
    // With `||`, a text cleared to "" would jump back to the saved one; `??` keeps it as a draft
    // that can be saved.
    const value: Texts[Each] = drafts[name] ?? settings[name];
    const { send, done, failure } = SAVING[name] as Saving<Texts[Each]>;
    const set = (next: Texts[Each] | undefined) => setDrafts((now) => ({ ...now, [name]: next }));
    // `value` is the text of the render that started the save. If "Ab" is being saved and "Abc" is
    // typed meanwhile, the draft no longer equals `value` and is kept. A failed save leaves the
    // draft alone.
    async function save() {
      if (!admin) return;
      setSaving((now) => [...now, name]);
      try {
        await send(admin, value);
        keepSettings((now) => ({ ...now, [name]: value }));
        // What was typed meanwhile stays.
        setDrafts((now) => (same(now[name], value) ? { ...now, [name]: undefined } : now));
        addToast({ title: done, variant: "success" });
      } catch (error) {
        console.error(`${failure}:`, error);
        addToast({ title: errorMessageOr(error, failure), variant: "error" });
      } finally {
        setSaving((now) => now.filter((other) => other !== name));
      }
    }
    return {
      value,
      changed: !same(value, settings[name]),
      saving: saving.includes(name),
      set,
      reset: () => set(undefined),
      save,
    };
  }
  const sections: TextSections = {
    siteName: section("siteName"),
    accentColor: section("accentColor"),
    banner: section("banner"),
    announcement: section("announcement"),
    instanceInstructions: section("instanceInstructions"),
  };
  useAccentPreview(settings === EMPTY ? null : settings.accentColor, sections.accentColor);
  return sections;
}

/** Dresses the studio in the accent that is being tried, until it is saved or the page is left. */
function useAccentPreview(saved: string | null, { value, changed }: Section<string>) {
  // The cleanup below is created on the first render and would see only that render's `saved`; the
  // ref gives it the latest.
  const left = useRef(saved);
  useEffect(() => {
    left.current = saved;
    if (saved === null) return;
    // The saved colour goes first, so a reset draft falls back to it; a changed draft is then laid
    // over it. An empty string is passed as null.
    applySiteAccentColor(saved || null);
    if (changed) previewAccentColor(value || null);
  }, [saved, value, changed]);
  useLayoutEffect(() => () => void (left.current !== null && applySiteAccentColor(left.current || null)), []);
}
