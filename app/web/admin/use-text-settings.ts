import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { AdminSettings } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { applySiteAccentColor, previewAccentColor } from "../foundation/look/theme.ts";
import type { AdminStub } from "../foundation/session/admin-api.ts";
import { defineSetting } from "../foundation/setting.ts";
import { addToast } from "../ui/index.ts";
import { updateCachedSettings } from "./use-admin.ts";

/** Settings that are edited as a draft and then saved with a button. */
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
const EMPTY: Texts = {
  siteName: "",
  accentColor: "",
  banner: { text: "", color: "info" },
  announcement: "",
  instanceInstructions: "",
};
const same = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** `value` is the unsaved text; `from` is the server's value when editing began. */
type Draft<Value> = { value: Value; from: Value };
type Drafts = { [Each in Name]?: Draft<Texts[Each]> };
const unsavedTexts = defineSetting<Drafts>("velmo:admin-texts", (stored) => (stored ? JSON.parse(stored) : {}), {
  forAccount: true,
});

export type Section<Value> = {
  value: Value;
  /** Whether the draft differs from the server's value. */
  changed: boolean;
  /** The value that another administrator saved after this draft was begun; undefined if there is none. */
  theirs: Value | undefined;
  saving: boolean;
  set: (value: Value) => void;
  reset: () => void;
  save: () => Promise<void>;
};
export type TextSections = { [Each in Name]: Section<Texts[Each]> };

/** The server's texts, merged with this administrator's unsaved changes. */
export function useTextSettings(admin: AdminStub | null | undefined, settings: Texts = EMPTY): TextSections {
  const [drafts, setDrafts] = useState(unsavedTexts.get);
  const [saving, setSaving] = useState<readonly Name[]>([]);
  useEffect(() => {
    // The accent colour is only previewed: its draft isn't stored.
    const { accentColor: _, ...texts } = drafts;
    unsavedTexts.set(texts);
  }, [drafts]);

  function section<Each extends Name>(name: Each): Section<Texts[Each]> {
    const saved: Texts[Each] = settings[name];
    const draft = drafts[name] as Draft<Texts[Each]> | undefined;
    const value = draft ? draft.value : saved;
    const changed = !same(value, saved);
    const { send, done, failure } = SAVING[name] as Saving<Texts[Each]>;
    const keep = (next: Draft<Texts[Each]> | undefined) => setDrafts((now) => ({ ...now, [name]: next }));
    async function save() {
      if (!admin) return;
      setSaving((now) => [...now, name]);
      try {
        const now = (await admin.getSettings())[name] as Texts[Each];
        updateCachedSettings((held) => ({ ...held, [name]: now }));
        // Another administrator has changed the text: show that version first. Saving again overwrites it.
        if (!same(now, saved) && !same(now, value)) return;
        await send(admin, value);
        updateCachedSettings((now) => ({ ...now, [name]: value }));
        // Text typed while the request ran stays as a new draft.
        setDrafts((now) => {
          const typed = now[name] ? now[name].value : saved;
          return { ...now, [name]: same(typed, value) ? undefined : { value: typed, from: value } };
        });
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
      changed,
      theirs: changed && draft && !same(draft.from, saved) ? saved : undefined,
      saving: saving.includes(name),
      set: (next) => keep(same(next, saved) ? undefined : { value: next, from: draft && changed ? draft.from : saved }),
      reset: () => keep(undefined),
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

/** Previews an unsaved accent colour in the whole studio, until the colour is saved or the page is left. */
function useAccentPreview(saved: string | null, { value, changed }: Section<string>) {
  const left = useRef(saved);
  useEffect(() => {
    left.current = saved;
    if (saved === null) return;
    applySiteAccentColor(saved || null);
    if (changed) previewAccentColor(value || null);
  }, [saved, value, changed]);
  useLayoutEffect(() => () => void (left.current !== null && applySiteAccentColor(left.current || null)), []);
}
