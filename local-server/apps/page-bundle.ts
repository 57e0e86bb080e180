import { createHash } from "node:crypto";
import { createRequire } from "node:module";
import { dirname, posix } from "node:path";
import type { Message, Plugin } from "esbuild";

/** Packages that a page's code may import. */
const LIBRARIES = ["react", "react/jsx-runtime", "react-dom", "react-dom/client"];
const ENTRIES = ["client.tsx", "client.jsx", "client.ts", "client.js"];
const ENDINGS = ["", ".tsx", ".ts", ".jsx", ".js", "/index.tsx", "/index.ts", "/index.js"];
const MAX_KEPT = 50;
/** `failure` is the build error, or null. */
type PageBundle = { code: string; failure: string | null };
const OUTPUT = {
  bundle: true,
  write: false,
  target: "chrome140",
  charset: "utf8",
  define: { "process.env.NODE_ENV": '"production"' },
  logLevel: "silent",
} as const;

const require = createRequire(import.meta.url);

function loaderOf(name: string): "tsx" | "ts" | "jsx" | "json" | "css" | "text" {
  const ending = /\.(tsx|ts|jsx|json|css)$/.exec(name)?.[1] as "tsx" | undefined;
  return ending ?? (/\.m?js$/.test(name) ? "jsx" : "text");
}

/** The entry file of an app's page, or null. */
const pageEntry = (files: ReadonlyMap<string, string>) => ENTRIES.find((name) => files.has(name)) ?? null;

/** The file that an import refers to, or null. */
export function resolveFile(files: ReadonlyMap<string, string>, importer: string, path: string): string | null {
  const wanted = posix.normalize(posix.join(posix.dirname(importer), path));
  return ENDINGS.map((ending) => wanted + ending).find((name) => files.has(name)) ?? null;
}

/** React, bundled and minified once for all apps as `libraries`. All its packages must come from one copy. */
let libraries: Promise<string> | null = null;
async function bundleLibraries(): Promise<string> {
  const { build } = await import("esbuild");
  const parts = LIBRARIES.map((name) => `${JSON.stringify(name)}: require(${JSON.stringify(name)})`);
  const { outputFiles } = await build({
    stdin: { contents: `module.exports = { ${parts.join(", ")} };`, resolveDir: dirname(require.resolve("react/package.json")) },
    ...OUTPUT,
    format: "cjs",
    minify: true,
  });
  return `const libraries = ((module) => {${outputFiles[0]!.text}return module.exports;})({});\n`;
}

/** esbuild plugin that reads an app's files from memory. Apps can't import files from the disk. */
function inMemory(files: ReadonlyMap<string, string>, entry: string): Plugin {
  return {
    name: "app",
    setup(build) {
      build.onResolve({ filter: /.*/ }, ({ path, importer, kind }) => {
        if (kind === "entry-point") return { path, namespace: "start" };
        if (LIBRARIES.includes(path)) return { path, namespace: "library" };
        if (!/^\.{0,2}\//.test(path)) {
          return {
            errors: [{ text: `“${path}” can’t be used in an app: there are react and react-dom, and what you write yourself.` }],
          };
        }
        const name = resolveFile(files, importer, path);
        return name ? { path: name, namespace: "app" } : { errors: [{ text: `There is no file “${path}” in this app.` }] };
      });
      // The bundle must not export what the entry file exports.
      build.onLoad({ filter: /.*/, namespace: "start" }, () => ({ contents: `import "./${entry}";` }));
      build.onLoad({ filter: /.*/, namespace: "library" }, ({ path }) => ({
        contents: `module.exports = libraries["${path}"];`,
      }));
      build.onLoad({ filter: /.*/, namespace: "app" }, ({ path }) => {
        const contents = files.get(path)!;
        if (path.endsWith(".css")) {
          // The page is a single script, so it inserts its styles itself.
          const rules = JSON.stringify(contents);
          return { contents: `document.head.append(Object.assign(document.createElement("style"), { textContent: ${rules} }));` };
        }
        return { contents, loader: loaderOf(path) };
      });
    },
  };
}

const problem = ({ location, text }: Message) =>
  location ? `${location.file.replace(/^app:/, "")}:${location.line}: ${text}` : text;

/**
 * Bundles an app's page as one module. If the build fails, the module throws the build error, so that the page's host reports it like any
 * other error of the app.
 */
async function bundle(files: ReadonlyMap<string, string>, entry: string): Promise<PageBundle> {
  const { build } = await import("esbuild");
  try {
    const { outputFiles } = await build({
      entryPoints: ["page"],
      plugins: [inMemory(files, entry)],
      ...OUTPUT,
      format: "esm",
      jsx: "automatic",
    });
    // Wrapped in a function, so that the app's names don't collide with those of the surrounding page.
    const code = outputFiles[0]!.text;
    libraries ??= bundleLibraries();
    const given = LIBRARIES.some((name) => code.includes(`libraries["${name}"]`)) ? await libraries : "";
    return { code: `await (async () => {\n${given}${code}\n})();`, failure: null };
  } catch (error) {
    const messages = (error as { errors?: Message[] }).errors;
    if (!messages) throw error;
    const failure = messages.slice(0, 5).map(problem).join("\n");
    const failing = `const error = new SyntaxError(${JSON.stringify(failure)}); error.stack = String(error); throw error;`;
    return {
      code: `import "data:text/javascript;charset=utf-8,${encodeURIComponent(failing).replaceAll("'", "%27")}";`,
      failure,
    };
  }
}

/** The syntax error in a file, or null. */
export async function syntaxProblem(name: string, text: string): Promise<string | null> {
  const loader = loaderOf(name);
  if (loader === "text" || loader === "css") return null;
  const { transform } = await import("esbuild");
  try {
    await transform(text, { loader, sourcefile: name, logLevel: "silent", jsx: "preserve" });
    return null;
  } catch (error) {
    const messages = (error as { errors?: Message[] }).errors;
    if (!messages) throw error;
    return messages.slice(0, 3).map(problem).join("\n");
  }
}

/** LRU cache of bundled pages. */
export function createPageBundles() {
  const made = new Map<string, Promise<PageBundle>>();
  return async (files: ReadonlyMap<string, string>): Promise<PageBundle | null> => {
    const entry = pageEntry(files);
    if (!entry) return null;
    const key = createHash("sha256")
      .update(JSON.stringify([...files]))
      .digest("base64");
    const known = made.get(key) ?? bundle(files, entry);
    made.delete(key);
    made.set(key, known);
    known.catch(() => made.delete(key));
    if (made.size > MAX_KEPT) made.delete(made.keys().next().value!);
    return known;
  };
}
