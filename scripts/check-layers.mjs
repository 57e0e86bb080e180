// @ts-check
/**
 * Import rules between folders. Each package has a list of layers, the highest first. A folder may import from lower layers, not from
 * higher ones or its own. Code that two folders of a layer need belongs in a lower layer.
 */
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, normalize, relative, sep } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));

/** The folders of one layer are in one entry. Files directly in a package are above all its folders. */
const PACKAGES = {
  app: [
    ["handlers"],
    ["phone"],
    ["builds", "references"],
    ["local-work"],
    ["terminals", "remote", "browser"],
    ["github"],
    ["git"],
    ["engine"],
    ["questions"],
    ["tools"],
    ["exports", "session-token", "test-flavor", "updates", "analytics"],
    ["window"],
    ["bridge"],
    ["programs"],
    ["common"],
  ],
  "app/web": [
    ["pages"],
    ["task", "workspace", "connectors", "workspace-list", "browser-frame", "servers", "library", "settings", "admin", "startups"],
    ["conversation", "blueprints"],
    ["studio"],
    ["billing"],
    ["public-pages"],
    ["account", "files", "sharing", "exports"],
    ["chat", "terminal"],
    ["engine", "connections", "voice"],
    ["foundation"],
    ["ui"],
  ],
};

/** Folders outside a package that it may import from. */
const ALLOWED_PACKAGES = {
  app: ["server-api"],
  "app/web": ["app/bridge", "app/common", "server-api"],
  "server-api": [],
  "local-server": ["server-api", "app/common", "app/window", "host"],
  host: [],
  site: ["app/common"],
};

/** Files directly in `app/` that all its folders may import. */
const SHARED_FILES = ["app/flavor.ts"];

function filesIn(/** @type {string} */ folder) {
  return readdirSync(join(root, folder), { recursive: true, encoding: "utf8" })
    .map((name) => `${folder}/${name.split(sep).join("/")}`)
    .filter((name) => /\.(ts|tsx|mjs|js)$/.test(name) && !/\.test\.tsx?$/.test(name));
}

/** Returns the files of this project that a file imports. */
function importsOf(/** @type {string} */ file) {
  const text = readFileSync(join(root, file), "utf8");
  return [...text.matchAll(/(?:\bfrom|\bimport)\s*\(?\s*"(\.[^"?]+)/g)].map(([, path = ""]) =>
    normalize(join(dirname(file), path))
      .split(sep)
      .join("/"),
  );
}

/** @returns {string[]} */
function layerViolations(/** @type {keyof typeof PACKAGES} */ house) {
  const floors = PACKAGES[house];
  const roomOf = (/** @type {string} */ file) => relative(house, file).split("/").slice(0, -1)[0] ?? "";
  const floorOf = (/** @type {string} */ room) => floors.findIndex((rooms) => rooms.includes(room));
  const others = Object.keys(PACKAGES).filter((other) => other !== house && other.startsWith(`${house}/`));
  const wrong = [];
  for (const file of filesIn(house)) {
    if (others.some((other) => file.startsWith(`${other}/`))) continue;
    const room = roomOf(file);
    if (!room) continue;
    if (floorOf(room) < 0) wrong.push(`${house}/${room} has no layer yet: add it in scripts/check-layers.mjs.`);
    for (const target of importsOf(file)) {
      const inside = target.startsWith(`${house}/`) && !others.some((other) => target.startsWith(`${other}/`));
      if (!inside || SHARED_FILES.includes(target) || roomOf(target) === room) continue;
      if (floorOf(roomOf(target)) <= floorOf(room)) wrong.push(`${file} may not use ${target}`);
    }
  }
  return [...new Set(wrong)];
}

/** @returns {string[]} */
function packageViolations(/** @type {keyof typeof ALLOWED_PACKAGES} */ house) {
  const inner = Object.keys(ALLOWED_PACKAGES).filter((other) => other.startsWith(`${house}/`));
  const isIn = (/** @type {string[]} */ folders, /** @type {string} */ file) =>
    folders.some((folder) => file.startsWith(`${folder}/`));
  return filesIn(house)
    .filter((file) => !isIn(inner, file) && !file.includes("/build/"))
    .flatMap((file) => importsOf(file).map((target) => ({ file, target })))
    .filter(({ target }) => isIn(inner, target) || !isIn([house, ...ALLOWED_PACKAGES[house]], target))
    .map(({ file, target }) => `${file} may not use ${target}`);
}

const wrong = [
  .../** @type {(keyof typeof PACKAGES)[]} */ (Object.keys(PACKAGES)).flatMap(layerViolations),
  .../** @type {(keyof typeof ALLOWED_PACKAGES)[]} */ (Object.keys(ALLOWED_PACKAGES)).flatMap(packageViolations),
];
for (const line of wrong) console.error(line);
if (wrong.length) console.error("The import rules are in scripts/check-layers.mjs.");
process.exit(wrong.length ? 1 : 0);
