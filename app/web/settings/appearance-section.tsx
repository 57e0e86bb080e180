/*
 * Lets the person choose a theme and an accent colour and put the workspace panels back to their
 * default sizes. The two choices are read from and written to the theme provider, so this code
 * keeps no state of its own and redraws when the provider's values change. The theme cards draw
 * small windows from fixed colours, while the swatches follow the mode the page is in now.
 */
import { resetStoredLayout } from "../foundation/layout-sizes.ts";
import { ACCENT_PRESETS, type ResolvedThemeMode, type ThemeMode } from "../foundation/look/theme.ts";
import { useTheme } from "../foundation/look/theme-provider.tsx";
import { addToast, Button, Check, type Icon, Monitor, Moon, Sun } from "../ui/index.ts";
import { CardChoice, SettingLabel, SettingsLine, SettingsPanel, SettingsRow } from "./panel.tsx";

/**
 * The cards appear in this order, and each `id` is the value passed to `setThemeMode`.
 */
const THEME_MODE_OPTIONS: readonly { id: ThemeMode; label: string; icon: Icon }[] = [
  { id: "light", label: "Light", icon: Sun },
  { id: "dark", label: "Dark", icon: Moon },
  { id: "system", label: "System", icon: Monitor },
];
/** Shown for "the deployment's accent colour". */
const NEUTRAL: Record<ResolvedThemeMode, string> = { light: "#171717", dark: "#e5e5e5" };
/** Colours of the small window previews, independent of the page's current mode. */
const WINDOWS: Record<ResolvedThemeMode, Record<"background" | "rail" | "line" | "bars", string>> = {
  light: { background: "#fbfbfa", rail: "#f1f0ee", line: "#dedcd8", bars: "#c9c7c2" },
  dark: { background: "#1b1a22", rail: "#24232c", line: "#3a3946", bars: "#4a4957" },
};

/** Theme, accent colour and panel sizes. */
export function AppearanceSettings() {
  // `themeMode` is the choice and may be "system", while `resolvedThemeMode` is the light or dark
  // that results from it. The cards compare with the first. The swatch without a colour of its own
  // needs the second: on a dark page it is drawn in #e5e5e5, so its tick is #0a0a0a, as a white
  // one would hardly show. Presets with a colour have a white tick in both modes.
  const { themeMode, resolvedThemeMode, setThemeMode, accentColor, setAccentColor } = useTheme();
  return (
    <SettingsPanel title="Appearance">
      <SettingsRow
        className="py-4"
        label={<SettingLabel title="Theme">System follows your computer’s light or dark setting.</SettingLabel>}
      >
        <CardChoice
          label="Theme"
          value={themeMode}
          onChange={setThemeMode}
          cards={THEME_MODE_OPTIONS.map(({ id, label, icon: Sign }) => ({
            value: id,
            content: (
              <>
                <ThemePreview mode={id} accent={accentColor} />
                <span className="flex h-8 items-center gap-2 border-t border-line px-2.5">
                  <Sign className="size-3.5 text-ink-soft @max-[560px]:hidden" />
                  <span className="flex-1 truncate font-medium">{label}</span>
                  {id === themeMode && <Check className="size-3.5" />}
                </span>
              </>
            ),
          }))}
        />
      </SettingsRow>
      <SettingsRow
        className="py-4"
        label={
          <SettingLabel title="Accent colour">
            Used for buttons, links, highlights, toggles and focus rings across Velmo.
          </SettingLabel>
        }
      >
        <div role="radiogroup" aria-label="Accent colour" className="flex flex-1 flex-wrap justify-between gap-y-3">
          {ACCENT_PRESETS.map(({ id, label, color }) => (
            <Swatch
              key={id}
              label={label}
              tooltip={color ? label : "Default (follows your organisation)"}
              color={color ?? NEUTRAL[resolvedThemeMode]}
              mark={color || resolvedThemeMode === "light" ? "#ffffff" : "#0a0a0a"}
              checked={color === accentColor}
              onChoose={() => setAccentColor(color)}
            />
          ))}
        </div>
      </SettingsRow>
      <SettingsLine
        words={
          <SettingLabel title="Workspace layout">
            Drag the dividers between the sidebar, chat and preview to resize them. Reset puts every panel back at its default
            size and opens the sidebar.
          </SettingLabel>
        }
      >
        <Button
          onClick={() => {
            // Acts at once, without a confirmation, and the toast is the only sign in this section
            // that something happened.
            resetStoredLayout();
            addToast({ title: "Layout reset", variant: "success" });
          }}
        >
          Reset layout
        </Button>
      </SettingsLine>
    </SettingsPanel>
  );
}

/**
 * The real radio input is invisible but stretched over the whole swatch, so clicks, arrow keys and
 * focus work as the browser provides them. The coloured dot only mirrors its state through the
 * `peer-` classes, which need the input to come before the dot in the same parent. The shared
 * `name` makes the swatches one group, in which the arrow keys move the choice.
 */
function Swatch(props: { label: string; tooltip: string; color: string; mark: string; checked: boolean; onChoose: () => void }) {
  const { label, tooltip, color, mark, checked, onChoose } = props;
  return (
    <label
      title={tooltip}
      className="group relative grid w-12 justify-items-center gap-1.5 text-small text-ink-soft has-checked:text-ink"
    >
      <input
        type="radio"
        name="accent-colour"
        aria-label={label}
        checked={checked}
        onChange={onChoose}
        className="peer absolute inset-0 z-1 m-0 size-full opacity-0"
      />
      <span
        className="grid size-6.5 place-content-center rounded-full outline-offset-2 outline-accent peer-checked:outline-2 peer-focus-visible:outline-2 peer-focus-visible:outline-focus"
        style={{ background: color, color: mark }}
      >
        {checked && <Check className="size-3.5" />}
      </span>
      {label}
    </label>
  );
}

/**
 * "system" stacks two windows: a full light one, and over it a dark one cut to the triangle
 * between the top right, bottom right and bottom left corners. Light remains visible at the top
 * left. The order matters, since the later element is painted on top. The whole picture is hidden
 * from screen readers, as the label beside it already names the mode.
 */
function ThemePreview({ mode, accent }: { mode: ThemeMode; accent: string | null }) {
  return (
    <span aria-hidden="true" className="relative block h-14.5">
      <PreviewWindow mode={mode === "dark" ? "dark" : "light"} accent={accent} />
      {mode === "system" && (
        <PreviewWindow mode="dark" accent={accent} className="[clip-path:polygon(100%_0,100%_100%,0_100%)]" />
      )}
    </span>
  );
}

/**
 * Without an accent colour, the small button takes the neutral colour of this window's own mode
 * rather than the page's. On a light page the dark preview therefore still gets #e5e5e5, which
 * stands out from its #1b1a22 background.
 */
function PreviewWindow({ mode, accent, className = "" }: { mode: ResolvedThemeMode; accent: string | null; className?: string }) {
  // These go in as inline styles because theme classes would change with the page, and the light
  // and dark previews have to look the same in both modes.
  const { background, rail, line, bars } = WINDOWS[mode];
  return (
    <span className={`absolute inset-0 flex ${className}`} style={{ background }}>
      <span className="w-[28%] border-r" style={{ background: rail, borderColor: line }} />
      <span className="relative flex-1 px-2.5 pt-3">
        <span className="block h-1.25 w-3/4 rounded-pill" style={{ background: bars }} />
        <span className="mt-2 block h-1.25 w-1/2 rounded-pill" style={{ background: bars }} />
        <span className="absolute right-2 bottom-2 h-2.25 w-5.5 rounded-[3px]" style={{ background: accent ?? NEUTRAL[mode] }} />
      </span>
    </span>
  );
}
