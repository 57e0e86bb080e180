import { createContext, type ReactNode, useContext, useLayoutEffect, useMemo, useState } from "react";
import { IconButton, Monitor, Moon, Sun } from "../../ui/index.ts";
import { useSetting } from "../setting.ts";
import {
  accentSetting,
  applySiteAccentColor,
  applyThemeMode,
  darkPreference,
  type ResolvedThemeMode,
  resolveThemeMode,
  type ThemeMode,
  themeModeSetting,
} from "./theme.ts";

export type Theme = {
  /** The chosen mode, which may be "system". */
  themeMode: ThemeMode;
  /** The mode on screen. */
  resolvedThemeMode: ResolvedThemeMode;
  setThemeMode: (mode: ThemeMode) => void;
  /** The person's accent colour. Null for the deployment's. */
  accentColor: string | null;
  setAccentColor: (color: string | null) => void;
};
const ThemeContext = createContext<Theme | null>(null);

export function useTheme(): Theme {
  const theme = useContext(ThemeContext);
  if (!theme) throw new Error("useTheme must be used within ThemeProvider");
  return theme;
}

/**
 * Applies the stored theme. Updates when another window changes it, and when the operating system's colour scheme changes in "system" mode.
 */
export function ThemeProvider({ children }: { children: ReactNode }) {
  const [themeMode, setThemeMode] = useSetting(themeModeSetting);
  const [accentColor, setAccentColor] = useSetting(accentSetting);
  const [resolvedThemeMode, setResolved] = useState(() => resolveThemeMode(themeMode));

  // Layout effects run before the browser paints, so no frame shows a mix of two themes.
  useLayoutEffect(() => {
    const apply = () => setResolved(applyThemeMode(themeMode));
    apply();
    const preference = darkPreference();
    preference.addEventListener("change", apply);
    return () => preference.removeEventListener("change", apply);
  }, [themeMode]);
  useLayoutEffect(() => applySiteAccentColor(), [accentColor]);

  const theme = useMemo<Theme>(
    () => ({ themeMode, resolvedThemeMode, setThemeMode, accentColor, setAccentColor }),
    [themeMode, resolvedThemeMode, setThemeMode, accentColor, setAccentColor],
  );
  return <ThemeContext value={theme}>{children}</ThemeContext>;
}

const NEXT: Record<ThemeMode, ThemeMode> = { system: "light", light: "dark", dark: "system" };
const SIGNS = { system: Monitor, light: Sun, dark: Moon };
export const nextThemeMode = (mode: ThemeMode) => NEXT[mode];

/** Button that cycles through the three modes. */
export function ThemeModeToggle() {
  const { themeMode, resolvedThemeMode, setThemeMode } = useTheme();
  const next = nextThemeMode(themeMode);
  const state = themeMode === "system" ? `system (${resolvedThemeMode})` : themeMode;
  const Sign = SIGNS[themeMode];
  return (
    <IconButton label={`Theme: ${state}. Switch to ${next}.`} onClick={() => setThemeMode(next)}>
      <Sign />
    </IconButton>
  );
}
