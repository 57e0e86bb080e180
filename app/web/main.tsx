import "../common/ime-composition.js";
import { createRoot } from "react-dom/client";
import { AppRoot } from "./app-root.tsx";
import { isDesktop } from "./foundation/desktop.ts";
import { CrashBoundary } from "./foundation/error-pages.tsx";
import { applySiteAccentColor, applyStoredThemeMode } from "./foundation/look/theme.ts";
import { keepStudioInOneWindow } from "./foundation/session/single-window.ts";
import { getSessionToken, migrateSessionToken } from "./foundation/session/token-store.ts";
import { expectHome } from "./pages/home-page.tsx";
import { createStudioRouter } from "./routes.tsx";
import "./styles.css";

if (isDesktop()) {
  document.documentElement.classList.add("velmo-desktop");
  keepStudioInOneWindow();
}
// Both fonts are preloaded. Without `load`, the browser would start to use them only after the first text is drawn.
for (const family of ["Geist Variable", "Newsreader Variable"]) void document.fonts.load(`1em "${family}"`);
applyStoredThemeMode();
applySiteAccentColor();

/** Not awaited at the top level: the router's pages import from the same bundle chunk as this file, which would cause a deadlock. */
async function show() {
  // The shell migrates the session token while the router is being created.
  const known = migrateSessionToken().catch(() => {});
  const router = createStudioRouter();
  // Without waiting, the router would replace the first frame with an empty window.
  await Promise.all([known.then(() => expectHome({ signedIn: Boolean(getSessionToken()) })), router.load()]);
  createRoot(document.getElementById("root")!).render(
    <CrashBoundary>
      <AppRoot router={router} />
    </CrashBoundary>,
  );
}
void show();
