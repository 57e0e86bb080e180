/*
 * Chooses one build by Vite's mode: a key of `programs` builds that single program or script
 * through `library`, `gallery` builds the test pages, and any other mode builds the studio. Many
 * of the results share one output folder, so the programs and the gallery leave existing files
 * alone. The studio empties its `web` folder first, so a gallery that should sit beside it has to
 * be built afterwards.
 */
import { builtinModules } from "node:module";
import { join } from "node:path";
import tailwind from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin, type UserConfig } from "vite";
import manifest from "./package.json" with { type: "json" };
import { publicSite } from "./site/vite-plugin.ts";

const root = import.meta.dirname;
/**
 * The variable moves the studio, the gallery and the programs without a `dir` of their own. The
 * others stay below the project's root.
 */
const app = process.env.VELMO_BUILD_FOLDER ?? join(root, "dist/app");
/**
 * Development dependencies are missing from this list, so programs bundle them. `external`
 * compares whole names or a name with a slash: `react/jsx-runtime` belongs to `react`, but
 * `react-dom` doesn't.
 */
const installed = [...Object.keys(manifest.dependencies), ...Object.keys(manifest.optionalDependencies)];
/** Whether a module is resolved at run time, by Node or the installed application. */
const external = (id: string) =>
  id.startsWith("node:") || builtinModules.includes(id) || installed.some((name) => id === name || id.startsWith(`${name}/`));

/**
 * One build of `library`. Paths in `entry` and `host` are relative to the project's root.
 */
type Library = {
  entry: string;
  file: string;
  dir?: string;
  /**
   * Also decides what is bundled. `es`, the default, is for Node programs and leaves built-in and
   * installed modules outside; `cjs` bundles all but `electron`; `iife` is for page scripts, which
   * have nothing to import from, and bundles everything.
   */
  format?: "es" | "cjs" | "iife";
  /**
   * Module that takes the place of `electron` and is bundled. Without it, `electron` stays an
   * import in `es` and `cjs` builds.
   */
  host?: string;
  /**
   * Values are inserted as code, so a string needs its own quotes, as in `'"preload.cjs"'`.
   */
  define?: Record<string, string>;
};

/** Returns the configuration for a Node program or a page script with one entry. */
function library({ entry, file, dir = app, format = "es", host, define = {} }: Library): UserConfig {
  // A page script is built as a browser library, without the SSR settings that the Node programs
  // get.
  const page = format === "iife";
  return {
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    resolve: host ? { alias: { electron: join(root, host) } } : {},
    define,
    ssr: page ? {} : { noExternal: true },
    build: {
      ssr: !page && format === "es",
      outDir: dir,
      emptyOutDir: false,
      minify: false,
      target: page || format === "cjs" ? "chrome140" : "node20",
      sourcemap: false,
      lib: { entry: join(root, entry), formats: [format], name: "velmo", fileName: () => file },
      rollupOptions: {
        external: page ? [] : (id: string) => (id === "electron" && !host) || (format === "es" && external(id)),
        output: { entryFileNames: file, chunkFileNames: `chunks/${file.replace(/\.js$/, "")}-[name].js` },
      },
    },
  };
}

/** Preload script of a prompt window, for both hosts. */
const promptPreload = (name: string): Record<string, Library> => {
  // Both builds share this source: `password` gives `password-preload` for Electron and
  // `password-preload-host` with the host's module bundled in.
  const entry = `app/remote/prompts/${name}-preload.ts`;
  return {
    [`${name}-preload`]: { entry, file: `${name}-preload.cjs`, format: "cjs" },
    [`${name}-preload-host`]: { entry, file: `${name}-preload.host.js`, format: "iife", host: "host/renderer/index.ts" },
  };
};
/**
 * Fixed at build time. `JSON.stringify` adds the quotes that make the value a string literal in
 * the code.
 */
const buildValues = { GITHUB_CLIENT_ID: JSON.stringify(process.env.VELMO_GITHUB_CLIENT_ID ?? "") };
/**
 * The keys are the names of the modes. `PRELOAD_FILE` must equal the `file` of the matching
 * preload build in the same folder: `shell` names `preload.cjs`, which `preload` writes, and
 * `shell-host` names `preload.host.js` from `preload-host`.
 */
const programs: Record<string, Library> = {
  shell: { entry: "app/main.ts", file: "main.js", define: { ...buildValues, PRELOAD_FILE: '"preload.cjs"' } },
  "shell-host": {
    entry: "app/main.ts",
    file: "main.host.js",
    host: "host/index.ts",
    define: { ...buildValues, PRELOAD_FILE: '"preload.host.js"' },
  },
  preload: { entry: "app/preload.ts", file: "preload.cjs", format: "cjs" },
  "preload-host": { entry: "app/preload.ts", file: "preload.host.js", format: "iife", host: "host/renderer/index.ts" },
  ...promptPreload("server-details"),
  ...promptPreload("password"),
  "page-world": { entry: "host/renderer/page-main.ts", file: "page-world.host.js", format: "iife" },
  "on-screen": { entry: "host/renderer/on-screen.ts", file: "on-screen.host.js", format: "iife" },
  "page-views": { entry: "host/renderer/views.ts", file: "views.host.js", format: "iife" },
  "page-choosers": { entry: "host/renderer/choosers.ts", file: "choosers.host.js", format: "iife" },
  "local-server": { entry: "local-server/run.ts", file: "run.js", dir: join(root, "local-server/build") },
  contract: {
    entry: "tests/contract/main.ts",
    file: "main.js",
    dir: join(root, "dist/contract"),
    define: { PRELOAD_FILE: '"preload.cjs"' },
  },
  "contract-host": {
    entry: "tests/contract/main.ts",
    file: "main.host.js",
    dir: join(root, "dist/contract"),
    host: "host/index.ts",
    define: { PRELOAD_FILE: '"preload.host.js"' },
  },
  "contract-preload": {
    entry: "tests/contract/preload.ts",
    file: "preload.cjs",
    dir: join(root, "dist/contract"),
    format: "cjs",
  },
  "contract-preload-host": {
    entry: "tests/contract/preload.ts",
    file: "preload.host.js",
    dir: join(root, "dist/contract"),
    format: "iife",
    host: "host/renderer/index.ts",
  },
  "laid-over": {
    entry: "tests/contract/laid-over.ts",
    file: "laid-over.js",
    dir: join(root, "dist/contract"),
    host: "host/index.ts",
  },
  flavor: { entry: "app/flavor.ts", file: "flavor.js", dir: join(root, "dist/.tools") },
  "update-policy": { entry: "app/updates/policy.ts", file: "update-policy.js", dir: join(root, "dist/.tools") },
};

/**
 * Moves the studio's style sheets below its first frame, because a page shows nothing until the style sheets above it have loaded. The
 * styles of single pages are added after them, so that the later rule wins.
 */
const firstFrameFirst: Plugin = {
  name: "first-frame-first",
  transform: {
    filter: { id: /vite\/preload-helper/ },
    handler(code) {
      // Replacing text that isn't there would change nothing and go unnoticed. The error makes the
      // build fail instead when Vite's helper changes.
      if (!code.includes("document.head.appendChild(")) throw new Error("Vite loads the styles of pages in another way.");
      return code.replace("document.head.appendChild(", "document.body.appendChild(");
    },
  },
  transformIndexHtml: {
    order: "post",
    handler(page) {
      // Runs after Vite has added its links, because of `order`. Each match is one whole line with
      // its line break, so removing it leaves no empty line.
      const styles = page.match(/ *<link rel="stylesheet".*>\n/g) ?? [];
      // Keeps the links in their order, since later sheets win. The replacement is a function so
      // that a `$` in a link isn't read as a pattern.
      return styles.reduce((rest, link) => rest.replace(link, ""), page).replace("</body>", () => `${styles.join("")}</body>`);
    },
  },
};

/**
 * `emptyOutDir` is set explicitly because Vite doesn't empty a folder outside its `root` by
 * default. Modules in `app/web/ui/` other than style sheets count as free of side effects, so code
 * there that must run on import can be dropped when nothing it exports is used. Among the groups
 * the higher priority wins: React's files match `react` and `libraries`, and go to `react`.
 */
const studio: UserConfig = {
  root: join(root, "app/web"),
  base: "/",
  logLevel: "warn",
  plugins: [react(), tailwind(), publicSite(), firstFrameFirst],
  build: {
    outDir: join(app, "web"),
    emptyOutDir: true,
    target: "chrome140",
    chunkSizeWarningLimit: 1_000,
    // Lets a page that imports one control from `ui/index.ts` load only that one.
    rollupOptions: {
      treeshake: { moduleSideEffects: (id) => !id.startsWith(join(root, "app/web/ui/")) || id.endsWith(".css") },
      output: {
        // Each file needs a request to the main process, so the first screen's code is in few files. Chromium compiles them in parallel.
        codeSplitting: {
          groups: [
            { name: "react", test: /node_modules\/(react|react-dom|scheduler)\//, priority: 3 },
            { name: "libraries", test: /node_modules/, tags: ["$initial"], priority: 2 },
            { name: "start", tags: ["$initial"], priority: 1 },
          ],
        },
      },
    },
  },
};

/** Pages of the test flavour: all controls at `/gallery`, and the message box at `/gallery/composer`. */
const gallery: UserConfig = {
  root: join(root, "tests"),
  logLevel: "warn",
  plugins: [react(), tailwind()],
  build: {
    outDir: join(app, "web"),
    emptyOutDir: false,
    target: "chrome140",
    chunkSizeWarningLimit: 1_000,
    rollupOptions: { input: ["index", "composer"].map((page) => join(root, "tests/gallery", `${page}.html`)) },
  },
};

/**
 * Vite's usual modes, `development` and `production`, aren't keys of `programs`, so a plain start
 * or build gets the studio. A new program therefore mustn't take one of these names, or `gallery`.
 */
export default defineConfig(({ mode }) => {
  const program = programs[mode];
  return program ? library(program) : mode === "gallery" ? gallery : studio;
});
