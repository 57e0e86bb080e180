import { createHash } from "node:crypto";
import { createRequire } from "node:module";
import { dirname, posix } from "node:path";
import type { Message, Plugin } from "esbuild";

/** What a page's code may use beside its own files. */
const LIBRARIES = ["react", "react/jsx-runtime", "react-dom", "react-dom/client"];
const ENTRIES = ["client.tsx", "client.jsx", "client.ts", "client.js"];
const ENDINGS = ["", ".tsx", ".ts", ".jsx", ".js", "/index.tsx", "/index.ts", "/index.js"];
const MAX_KEPT = 50;
/** `failure` tells what is wrong with the code, or is null. */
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

/** The file of an app that its page begins with. */
const pageEntry = (files: ReadonlyMap<string, string>) => ENTRIES.find((name) => files.has(name)) ?? null;

/** The file that an import in another file means, or null. */
export function resolveFile(files: ReadonlyMap<string, string>, importer: string, path: string): string | null {
  const wanted = posix.normalize(posix.join(posix.dirname(importer), path));
  return ENDINGS.map((ending) => wanted + ending).find((name) => files.has(name)) ?? null;
}

/** React, made small once for all apps, as `libraries`. Its parts must come from one copy. */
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

/** Reads an app's files from memory. Nothing of this computer's disk is within its reach. */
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
      // Whatever the page's first file exports, the module doesn't.
      build.onLoad({ filter: /.*/, namespace: "start" }, () => ({ contents: `import "./${entry}";` }));
      build.onLoad({ filter: /.*/, namespace: "library" }, ({ path }) => ({
        contents: `module.exports = libraries["${path}"];`,
      }));
      build.onLoad({ filter: /.*/, namespace: "app" }, ({ path }) => {
        const contents = files.get(path)!;
        if (path.endsWith(".css")) {
          // The page is one script, which brings its styles along.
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
 * The page of an app as one module. A mistake in its code becomes a module that fails with it: the page's host tells failures of
 * the app, and this is one.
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
    // In a function of its own, no name of the app meets one of the page around it.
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

/** Why a file can't be read as a program, or null. */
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

/** Makes each page once; the one used last is forgotten last. */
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
