/*
 * Draws the administrator's form for a deployment's texts, accent color and logo. Each text
 * setting arrives through `texts` as a section that holds the draft and its `set`, `save` and
 * `reset`; a control reports edits to `set`, and the shared frame around it decides whether saving
 * is possible. The drafts therefore live with the caller, and the components here keep no copy.
 * The logo works differently: choosing or removing one goes to the server at once, and the answer
 * is written to the cached settings.
 */
import { type ReactNode, useId, useRef, useState } from "react";
import {
  AGENT_INSTRUCTIONS_MAX_LENGTH,
  ANNOUNCEMENT_MAX_LENGTH,
  BANNER_TONES,
  SITE_NAME_MAX_LENGTH,
} from "../../common/deployment-limits.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { DEFAULT_SITE_NAME } from "../foundation/limits.ts";
import { prepareSiteLogo } from "../foundation/look/prepare-site-logo.ts";
import { SiteLogo } from "../foundation/look/site-logo.tsx";
import { DEFAULT_ACCENT_COLOR } from "../foundation/look/theme.ts";
import { cacheBustUrl } from "../foundation/server-config.tsx";
import type { AdminStub } from "../foundation/session/admin-api.ts";
import { addToast, Button, Notice, SingleFileInput, TextArea, TextInput } from "../ui/index.ts";
import { updateCachedSettings } from "./use-admin.ts";
import type { Section, TextSections } from "./use-text-settings.ts";

/**
 * Pairs of label and stored value. The default is stored as an empty string and not as a copy of
 * `DEFAULT_ACCENT_COLOR`; `Accent` puts the real color in only for display.
 */
const ADMIN_ACCENT_PRESETS = [
  ["Default", ""],
  ["Monochrome", "#171717"],
  ["Blue", "#3b82f6"],
  ["Green", "#16a34a"],
  ["Purple", "#7c3aed"],
  ["Pink", "#db2777"],
  ["Teal", "#0d9488"],
] as const;
/**
 * Swatch colors of the banner types, looked up by the entries of `BANNER_TONES`, so a tone added
 * there needs a color here too. They are CSS variables, so the swatches follow the theme, and
 * `brand` follows the accent color.
 */
const TONE_COLORS = {
  neutral: "var(--tint)",
  info: "var(--live)",
  success: "var(--good)",
  warning: "var(--warn)",
  danger: "var(--bad)",
  brand: "var(--accent)",
};
/**
 * One formatter for all counters, in the runtime's default locale: 12000 reads "12,000" in US
 * English.
 */
const number = new Intl.NumberFormat();

/**
 * A null `logoUrl` means that no own logo is set: `Logo` then offers "Upload logo" and hides
 * "Restore default".
 */
type Props = { admin: AdminStub; texts: TextSections; logoUrl: string | null };

/** Name, logo, colours, banner, announcement and agent instructions of the deployment. */
export function GeneralTab({ admin, texts, logoUrl }: Props) {
  // The banner's value is an object of text and color, the other values are strings. Its two
  // controls therefore spread the present value, so that editing the text keeps the color and the
  // other way round.
  const { siteName, accentColor, banner, announcement, instanceInstructions } = texts;
  // The fields have a `maxLength`, yet `Part` gets the limit as well: browsers apply `maxLength`
  // only to what a user types, so a longer value that was set by the program would otherwise pass
  // unnoticed.
  return (
    <div className="ui-card mx-auto max-w-[1080px] divide-y divide-line">
      <Part
        title="Site name"
        help={`Shown next to the logo in the top bar. Leave empty to use the default (“${DEFAULT_SITE_NAME}”). Applies on each user’s next connection.`}
        section={siteName}
      >
        {(ids) => (
          <TextInput
            {...ids}
            value={siteName.value}
            maxLength={SITE_NAME_MAX_LENGTH}
            placeholder={DEFAULT_SITE_NAME}
            onChange={(event) => siteName.set(event.target.value)}
          />
        )}
      </Part>
      <Logo admin={admin} url={logoUrl} />
      <Part
        title="Theme"
        help="Accent color used for buttons, links, and highlights. Changes preview live here; click Save to apply for everyone (on their next connection). Backgrounds keep the default warm theme."
        section={accentColor}
      >
        {() => <Accent {...accentColor} />}
      </Part>
      <Part
        title="Banner"
        help="A dismissible bar across the very top of the app (logged in or not). Markdown is supported, so you can include links. Leave empty to hide it. Applies on each user’s next connection."
        section={banner}
        length={banner.value.text.length}
        limit={ANNOUNCEMENT_MAX_LENGTH}
      >
        {(ids) => (
          <>
            <TextArea
              {...ids}
              rows={1}
              grows
              className="min-h-9"
              value={banner.value.text}
              maxLength={ANNOUNCEMENT_MAX_LENGTH}
              placeholder="e.g. 🎉 New: blueprints now support imports — [learn more](https://example.com)."
              onChange={(event) => banner.set({ ...banner.value, text: event.target.value })}
            />
            <div className="flex items-baseline gap-2.5">
              <span aria-hidden="true">Type</span>
              <Chips
                label="Type"
                value={banner.value.color}
                options={BANNER_TONES.map((tone) => [`${tone[0]!.toUpperCase()}${tone.slice(1)}`, tone, TONE_COLORS[tone]])}
                onChoose={(color) => banner.set({ ...banner.value, color })}
              />
            </div>
          </>
        )}
      </Part>
      <Part
        title="Top-bar notice"
        help="Shown centered in the top navigation bar. Markdown is supported, so you can include links. Keep it short — it renders on a single line. Leave empty to show nothing. Applies on each user’s next connection."
        section={announcement}
        length={announcement.value.length}
        limit={ANNOUNCEMENT_MAX_LENGTH}
        counted
      >
        {(ids) => (
          <TextArea
            {...ids}
            rows={1}
            grows
            className="min-h-9"
            value={announcement.value}
            maxLength={ANNOUNCEMENT_MAX_LENGTH}
            placeholder="e.g. Heads up: scheduled maintenance Saturday — see [status](https://status.example.com)."
            onChange={(event) => announcement.set(event.target.value)}
          />
        )}
      </Part>
      <Part
        title="Agent instructions"
        help="Extra instructions added to every agent’s system prompt on this deployment. Use this for instance-specific context, conventions, or guardrails."
        section={instanceInstructions}
        length={instanceInstructions.value.length}
        limit={AGENT_INSTRUCTIONS_MAX_LENGTH}
        counted
      >
        {(ids) => (
          <TextArea
            {...ids}
            rows={6}
            value={instanceInstructions.value}
            maxLength={AGENT_INSTRUCTIONS_MAX_LENGTH}
            placeholder={
              "e.g. ACME Corp is a logistics company that helps small businesses ship\ninternationally. Our team builds internal tools and dashboards to track shipments."
            }
            onChange={(event) => instanceInstructions.set(event.target.value)}
          />
        )}
      </Part>
    </div>
  );
}

/** One setting: its title and help on the left, its controls on the right. */
function Sheet({ title, help, children }: { title: string; help: ReactNode; children: ReactNode }) {
  // Generated per instance, because several sheets stand on one page and each section has to point
  // to its own heading.
  const heading = useId();
  return (
    <section aria-labelledby={heading} className="grid gap-x-8 gap-y-3 p-5 min-[960px]:grid-cols-[272px_minmax(0,1fr)]">
      <div>
        <h2 id={heading} className="font-semibold">
          {title}
        </h2>
        <p className="mt-1 text-small text-ink-soft">{help}</p>
      </div>
      <div className="grid content-start gap-3">{children}</div>
    </section>
  );
}

/**
 * Attributes that `Part` hands to its control. The visible title is a heading and not a `label`
 * element, so the control gets its name through `aria-label`.
 */
type Ids = { "aria-label": string; "aria-describedby"?: string; "aria-invalid"?: true };

/**
 * Text for the other person's value in the conflict notice. A banner `{ text: "Hi", color: "info"
 * }` gives "Hi (info)"; with an empty text the result is empty whatever the color, and the notice
 * then says that the default applies.
 */
const valueLabel = (value: string | { text: string; color: string }) =>
  typeof value === "string" ? value : value.text && `${value.text} (${value.color})`;

/**
 * Frame of one text setting: the control, a notice when `theirs` is present, then Save, Reset and
 * the counter. Without `length` and `limit` the excess is minus infinity, so such a part never
 * blocks saving for its length.
 */
function Part<Value extends string | { text: string; color: string }>({
  title,
  help,
  section: { changed, theirs, saving, reset, save },
  length = 0,
  limit = Number.POSITIVE_INFINITY,
  counted,
  children,
}: {
  title: string;
  help: string;
  section: Section<Value>;
  /**
   * Given separately because the value may be an object, of which just the text counts.
   */
  length?: number;
  limit?: number;
  /**
   * Shows the count also while the text is within the limit; otherwise only an excess is reported.
   */
  counted?: boolean;
  /**
   * A function, because the ids are made in here. A control that names its own fields can ignore
   * them, as the accent color does.
   */
  children: (ids: Ids) => ReactNode;
}) {
  const said = useId();
  // Above 0 the text is too long and Save is disabled. With a limit of 100, a length of 100 gives
  // 0 and can be saved, while 103 gives 3 and "Too long by 3 characters". Callers pass
  // `String.length`, which counts UTF-16 units, so most emoji count as two or more.
  const excess = length - limit;
  // The description is linked only while the counter element has text to read out. Spreading
  // `false` or `undefined` adds nothing, so the attributes are absent otherwise.
  const ids: Ids = {
    "aria-label": title,
    ...((excess > 0 || counted) && { "aria-describedby": said }),
    ...(excess > 0 && { "aria-invalid": true }),
  };
  // `theirs` is compared with `undefined` and not tested for truth, since an empty string is a
  // real value: somebody else has cleared the setting. Reset is locked during saving, so the draft
  // can't be dropped while it is being sent.
  return (
    <Sheet title={title} help={help}>
      {children(ids)}
      {theirs !== undefined && (
        <Notice tone="warn" title="Somebody else changed this meanwhile">
          <p className="my-1 max-h-40 overflow-y-auto whitespace-pre-wrap wrap-anywhere">
            {valueLabel(theirs) || "It is the default now."}
          </p>
          Save puts yours in its place, Reset keeps theirs.
        </Notice>
      )}
      <div className="flex min-h-8 items-center gap-2">
        {/* Primary only with unsaved changes, so that the page highlights one next step. */}
        <Button variant={changed ? "primary" : "secondary"} busy={saving} disabled={!changed || excess > 0} onClick={save}>
          Save
        </Button>
        {changed && (
          <Button variant="quiet" disabled={saving} onClick={reset}>
            Reset
          </Button>
        )}
        <span id={said} className="ml-auto text-small text-ink-soft tabular-nums">
          {excess > 0 ? (
            <span role="alert" className="text-bad">
              Too long by {number.format(excess)} characters
            </span>
          ) : (
            counted && `${number.format(length)} / ${number.format(limit)} characters`
          )}
        </span>
      </div>
    </Sheet>
  );
}

/**
 * A single choice shown as a row of toggle buttons. The parent holds the value; if it matches no
 * option, as with a custom accent color, no button is pressed.
 */
function Chips<Value extends string>({
  label,
  value,
  options,
  onChoose,
}: {
  label: string;
  value: Value;
  /**
   * The color is only for the swatch and separate from the value, because the default accent has
   * an empty value but still needs a color to show.
   */
  options: readonly (readonly [label: string, value: Value, color: string])[];
  onChoose: (value: Value) => void;
}) {
  return (
    <fieldset aria-label={label} className="flex flex-wrap items-center gap-1.5">
      {options.map(([name, option, color]) => (
        <Button
          key={option}
          size="small"
          variant={option === value ? "secondary" : "quiet"}
          className={option === value ? "border-ink font-semibold" : ""}
          aria-pressed={option === value}
          onClick={() => onChoose(option)}
        >
          <span aria-hidden="true" className="size-3 rounded-full border border-line-strong" style={{ background: color }} />
          {name}
        </Button>
      ))}
    </fieldset>
  );
}

/**
 * The presets and the color picker write the same value. The picker needs a full hex color and
 * would show black for an empty one, so it falls back to the default. Picking that same color by
 * hand stores its hex text, which leaves the "Default" button unpressed.
 */
function Accent({ value, set }: Section<string>) {
  return (
    <>
      <Chips
        label="Accent color"
        value={value}
        options={ADMIN_ACCENT_PRESETS.map(([label, color]) => [label, color as string, color || DEFAULT_ACCENT_COLOR])}
        onChoose={set}
      />
      <label className="flex items-center gap-2.5">
        Custom
        <input
          type="color"
          className="h-7 w-10 rounded-control border border-line-strong bg-surface p-0.5"
          value={value || DEFAULT_ACCENT_COLOR}
          onChange={(event) => set(event.target.value)}
        />
        <span className="font-mono text-small text-ink-soft">{value || `${DEFAULT_ACCENT_COLOR} (default)`}</span>
      </label>
    </>
  );
}

function Logo({ admin, url }: { admin: AdminStub; url: string | null }) {
  // Names the running action, so that its own button shows progress while the other controls are
  // disabled.
  const [busy, setBusy] = useState<"upload" | "remove" | null>(null);
  // Lets the visible button open the file picker by clicking the file input.
  const chooser = useRef<HTMLInputElement>(null);
  // Shared path of upload and removal. `work` yields the image bytes, or null to go back to the
  // default logo. It is passed as a function so that it starts inside the `try`: an image that
  // can't be prepared ends in the same error toast as a failed request.
  async function change(kind: "upload" | "remove", work: () => Promise<Uint8Array | null>, done: string, failure: string) {
    setBusy(kind);
    try {
      // The bytes are awaited first, so if preparing them fails, nothing is sent and the present
      // logo stays.
      const logo = await admin.setSiteLogo(await work());
      // Runs only after the server accepted the change. An answer without a logo clears
      // `siteLogo`; the other settings are carried over.
      updateCachedSettings((now) => ({ ...now, siteLogo: logo ? { url: cacheBustUrl(logo.url) } : undefined }));
      addToast({ title: done, variant: "success" });
    } catch (error) {
      console.error(`${failure}:`, error);
      addToast({ title: errorMessageOr(error, failure), variant: "error" });
    } finally {
      // Also needed after an error, or the buttons would stay disabled.
      setBusy(null);
    }
  }
  return (
    <Sheet
      title="Logo"
      help="Shown in the app chrome, sign-in screens, and browser tab. Images are scaled without cropping and converted to a static PNG. Square images work best. Applies on each user’s next connection."
    >
      <div className="flex items-center gap-3">
        <span className="grid size-16 flex-none place-content-center rounded-control border border-line bg-ground">
          <SiteLogo size={40} srcOverride={url} />
        </span>
        <Button busy={busy === "upload"} disabled={busy === "remove"} onClick={() => chooser.current?.click()}>
          {url ? "Change logo" : "Upload logo"}
        </Button>
        {url && (
          <Button
            variant="quiet"
            disabled={busy !== null}
            onClick={() => void change("remove", async () => null, "Default logo restored", "Failed to remove logo")}
          >
            Restore default
          </Button>
        )}
        <SingleFileInput
          ref={chooser}
          accept="image/png,image/jpeg,image/webp,image/svg+xml"
          aria-label="Logo file"
          disabled={busy !== null}
          onFile={(file) => void change("upload", () => prepareSiteLogo(file), "Logo saved", "Failed to save logo")}
        />
      </div>
    </Sheet>
  );
}
