/** Light or dark, and the accent colour: chosen by the person, else by the deployment. Applied on the page's root element. */
import { defineSetting, oneOf } from "../setting.ts";

export type ThemeMode = "system" | "light" | "dark";
export type ResolvedThemeMode = "light" | "dark";

// index.html reads the mode under the same key, so that the first frame is right.
export const themeModeSetting = defineSetting("brimlos:theme-mode", oneOf<ThemeMode>("system", "light", "dark"));
/** The deployment's accent when an administrator starts to choose one. */
export const DEFAULT_ACCENT_COLOR = "#171717";

/** The accents that a person can choose; the first one is the deployment's. */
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

/** The person's own; null for the deployment's. */
export const accentSetting = defineSetting("velmo:accent-color", (stored) => (isHexColor(stored) ? stored : null));

/** A colour made from the accent, one for each mode: lightness and chroma as CSS, the hue always the accent's. */
const pair = (light: string, dark: string) => `light-dark(${light}, ${dark})`;
const SELECTED_TEXT_IN_DARK = "oklch(0.97 0.006 285)";
function made(color: string) {
  return (lightness: number | string, chroma = 1) => {
    const l = typeof lightness === "number" ? lightness : `calc(l ${lightness})`;
    return `oklch(from ${color} ${l} ${chroma === 1 ? "c" : `calc(c * ${chroma})`} h)`;
  };
}

/**
 * The deployment's accent keeps its colour in the light, as long as buttons and words in it stand out from the page, and moves to
 * a readable lightness in the dark.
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

/** A person's own accent keeps its colour in both modes, and reaches the focus ring and the tint as well. */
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

/** Shows a deployment accent without keeping it; null takes it away. */
export function previewAccentColor(color: string | null): void {
  if (isHexColor(color)) setVariables(siteAccentVariables(color));
  else removeVariables(siteAccentVariables(DEFAULT_ACCENT_COLOR));
}

let siteAccent: string | null = null;

/** Applies the accent that holds now: the person's, else the deployment's, which an argument (even null) replaces first. */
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
