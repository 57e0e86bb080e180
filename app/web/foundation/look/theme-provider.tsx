import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from "react";
import { IconButton, Monitor, Moon, Sun } from "../../ui/index.ts";
import {
  ACCENT_COLOR_KEY,
  applySiteAccentColor,
  applyThemeMode,
  darkPreference,
  type ResolvedThemeMode,
  readPersonalAccent,
  readThemeMode,
  resolveThemeMode,
  savePersonalAccent,
  saveThemeMode,
  THEME_MODE_KEY,
  type ThemeMode,
} from "./theme.ts";

export type Theme = {
  /** What the person chose. */
  themeMode: ThemeMode;
  /** What the page shows. */
  resolvedThemeMode: ResolvedThemeMode;
  setThemeMode: (mode: ThemeMode) => void;
  /** The person's own accent, null for the deployment's. */
  accentColor: string | null;
  setAccentColor: (color: string | null) => void;
};
const ThemeContext = createContext<Theme | null>(null);

export function useTheme(): Theme {
  const theme = useContext(ThemeContext);
  if (!theme) throw new Error("useTheme must be used within ThemeProvider");
  return theme;
}

/** Follows the person's choices here and in every other window, and the computer's mode while that is the choice. */
export function ThemeProvider({ children }: { children: ReactNode }) {
  const [themeMode, setMode] = useState(readThemeMode);
  const [resolvedThemeMode, setResolved] = useState(() => resolveThemeMode(readThemeMode()));
  const [accentColor, setAccent] = useState(readPersonalAccent);

  useEffect(() => {
    if (themeMode !== "system") return void applyThemeMode(themeMode);
    const preference = darkPreference();
    const follow = () => setResolved(applyThemeMode("system"));
    preference.addEventListener("change", follow);
    // It may have changed since the page began to load.
    follow();
    return () => preference.removeEventListener("change", follow);
  }, [themeMode]);

  useEffect(() => {
    // Only the other windows hear of a change.
    const follow = ({ key }: StorageEvent) => {
      if (key === ACCENT_COLOR_KEY) {
        setAccent(readPersonalAccent());
        applySiteAccentColor();
      } else if (key === THEME_MODE_KEY) {
        setMode(readThemeMode());
        setResolved(applyThemeMode(readThemeMode()));
      }
    };
    window.addEventListener("storage", follow);
    return () => window.removeEventListener("storage", follow);
  }, []);

  const theme = useMemo<Theme>(
    () => ({
      themeMode,
      resolvedThemeMode,
      setThemeMode(mode) {
        saveThemeMode(mode);
        setMode(mode);
        setResolved(applyThemeMode(mode));
      },
      accentColor,
      setAccentColor(color) {
        savePersonalAccent(color);
        setAccent(readPersonalAccent());
        applySiteAccentColor();
      },
    }),
    [themeMode, resolvedThemeMode, accentColor],
  );
  return <ThemeContext value={theme}>{children}</ThemeContext>;
}

const NEXT: Record<ThemeMode, ThemeMode> = { system: "light", light: "dark", dark: "system" };
const SIGNS = { system: Monitor, light: Sun, dark: Moon };
export const nextThemeMode = (mode: ThemeMode) => NEXT[mode];

/** One button that goes round the three modes. */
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
