/** Colour mode and accent colour, applied as CSS variables on the root element. The person's accent overrides the deployment's. */
import { defineSetting, oneOf } from "../setting.ts";

export type ThemeMode = "system" | "light" | "dark";
export type ResolvedThemeMode = "light" | "dark";

// `index.html` reads the same key before the first paint. Change both together.
export const themeModeSetting = defineSetting("brimlos:theme-mode", oneOf<ThemeMode>("system", "light", "dark"));
/** Initial value of the accent colour picker in the administration. */
export const DEFAULT_ACCENT_COLOR = "#171717";

/** Accent colours that a person can choose. The first one means the deployment's. */
export const ACCENT_PRESETS = [
  { id: "default", label: "Default", color: null },
  { id: "blue", label: "Blue", color: "#2563eb" },
  { id: "violet", label: "Violet", color: "#7c3aed" },
  { id: "teal", label: "Teal", color: "#0f766e" },
  { id: "green", label: "Green", color: "#15803d" },
  { id: "orange", label: "Orange", color: "#c2410c" },
  { id: "rose", label: "Rose", color: "#be123c" },
] as const;

export const isHexColor = (value: unknown): value is string =>
  typeof value === "string" && /^#([0-9a-f]{3}|[0-9a-f]{6})$/i.test(value);

const root = () => document.documentElement;
export const darkPreference = () => window.matchMedia("(prefers-color-scheme: dark)");

export function resolveThemeMode(mode: ThemeMode): ResolvedThemeMode {
  if (mode !== "system") return mode;
  return darkPreference().matches ? "dark" : "light";
}

export function applyThemeMode(mode: ThemeMode): ResolvedThemeMode {
  const resolved = resolveThemeMode(mode);
  root().dataset.mode = resolved;
  root().style.colorScheme = resolved;
  return resolved;
}
export const applyStoredThemeMode = () => applyThemeMode(themeModeSetting.get());

/** The person's accent colour. Null for the deployment's. */
export const accentSetting = defineSetting("velmo:accent-color", (stored) => (isHexColor(stored) ? stored : null));

/** Builds colours for light and dark mode from the accent. Lightness and chroma change, the hue stays. */
const pair = (light: string, dark: string) => `light-dark(${light}, ${dark})`;
const SELECTED_TEXT_IN_DARK = "oklch(0.97 0.006 285)";
function made(color: string) {
  return (lightness: number | string, chroma = 1) => {
    const l = typeof lightness === "number" ? lightness : `calc(l ${lightness})`;
    return `oklch(from ${color} ${l} ${chroma === 1 ? "c" : `calc(c * ${chroma})`} h)`;
  };
}

/**
 * CSS variables for the deployment's accent. In light mode the colour stays, except that its lightness is limited for contrast with the
 * page. In dark mode its lightness is adjusted for readability.
 */
export function siteAccentVariables(chosen: string): Record<string, string> {
  const color = `oklch(from ${chosen} min(l, 0.75) c h)`;
  const words = `oklch(from ${chosen} min(l, 0.64) c h)`;
  const from = made(color);
  return {
    "--accent": pair(color, from(0.45)),
    "--accent-hover": pair(from("- 0.06"), from(0.38)),
    "--color-accent-100": pair(color, from(0.45)),
    "--color-accent-200": pair(from("+ 0.08"), from(0.76)),
    "--accent-text": pair(words, from(0.76)),
    "--link": pair(words, from(0.76)),
    "--color-selection-bg": pair(from(0.94, 0.35), from(0.28, 0.45)),
    "--color-selection-text": pair(made(words)("- 0.06"), SELECTED_TEXT_IN_DARK),
  };
}

/** CSS variables for a person's accent. The colour is the same in both modes, and also applies to the focus ring and the tint. */
export function personalAccentVariables(color: string): Record<string, string> {
  const from = made(color);
  return {
    "--accent": color,
    "--accent-hover": pair(from("- 0.06"), from("+ 0.06")),
    "--on-accent": "#ffffff",
    "--color-accent-100": color,
    "--color-accent-200": pair(from("+ 0.08"), from(0.82, 0.8)),
    "--accent-text": pair(color, from(0.8, 0.9)),
    "--link": pair(color, from(0.8, 0.9)),
    "--focus": pair(from(0.72, 0.7), from(0.6, 0.7)),
    "--tint": pair(from(0.965, 0.12), from(0.26, 0.18)),
    "--color-selection-bg": pair(from(0.93, 0.35), from(0.32, 0.45)),
    "--color-selection-text": pair(from(0.3), SELECTED_TEXT_IN_DARK),
  };
}

function setVariables(variables: Record<string, string>) {
  for (const [name, value] of Object.entries(variables)) root().style.setProperty(name, value);
}
function removeVariables(variables: Record<string, string>) {
  for (const name of Object.keys(variables)) root().style.removeProperty(name);
}

/** Applies a deployment accent without storing it. Null removes it. */
export function previewAccentColor(color: string | null): void {
  if (isHexColor(color)) setVariables(siteAccentVariables(color));
  else removeVariables(siteAccentVariables(DEFAULT_ACCENT_COLOR));
}

let siteAccent: string | null = null;

/** Applies the person's accent, or else the deployment's. An argument, even null, first replaces the deployment's accent. */
export function applySiteAccentColor(...site: [color?: string | null]): void {
  if (site.length) siteAccent = isHexColor(site[0]) ? site[0] : null;
  removeVariables(personalAccentVariables(DEFAULT_ACCENT_COLOR));
  const own = accentSetting.get();
  if (own) {
    setVariables(personalAccentVariables(own));
    root().dataset.accent = "personal";
  } else {
    previewAccentColor(siteAccent);
    delete root().dataset.accent;
  }
}
