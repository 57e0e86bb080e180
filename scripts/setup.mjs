// @ts-check
/** Installs missing npm packages and programs. */
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));

const onPath = (/** @type {string} */ program) =>
  program.startsWith("/")
    ? existsSync(program)
    : [...(process.env.PATH ?? "").split(delimiter), "/usr/sbin"].some((folder) => folder && existsSync(join(folder, program)));

function run(/** @type {string} */ command, /** @type {string[]} */ args, options = {}) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: ["ignore", "ignore", "inherit"], ...options });
  return status === 0;
}

export function installPackages() {
  const stamp = join(root, "node_modules/.velmo-lock");
  const lock = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === lock) return;
  console.log("Installing packages…");
  const npm = process.platform === "win32" ? "npm.cmd" : "npm";
  if (!run(npm, ["ci", "--no-fund", "--no-audit", "--loglevel=error"], { shell: process.platform === "win32" })) {
    console.error("npm could not install the packages; its message stands above.");
    process.exit(1);
  }
  writeFileSync(stamp, lock);
}

/** Debian packages, with the programs or files (absolute paths) that show that a package is installed. */
const PROGRAMS = {
  chromium: ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome"],
  xvfb: ["Xvfb"],
  "openssh-server": ["sshd"],
  openssl: ["openssl"],
  git: ["git"],
  "php-cli": ["php"],
  ripgrep: ["rg"],
  lsof: ["lsof"],
  "default-jdk-headless": ["jarsigner"],
  aapt: ["aapt2"],
  apksigner: ["apksigner"],
  "android-framework-res": ["/usr/share/android-framework-res/framework-res.apk"],
  gradle: ["gradle"],
  ffmpeg: ["ffmpeg"],
  "libreoffice-writer-nogui": ["/usr/lib/libreoffice/program/libswlo.so"],
  "libreoffice-calc-nogui": ["/usr/lib/libreoffice/program/libsclo.so"],
  "libreoffice-impress-nogui": ["/usr/lib/libreoffice/program/libsdlo.so"],
  "fonts-liberation": ["/usr/share/fonts/truetype/liberation/LiberationSans-Regular.ttf"],
  "poppler-utils": ["pdftotext"],
  unzip: ["unzip"],
  python3: ["python3"],
};

/**
 * Installs missing programs. `ripgrep` (the agent's search, otherwise downloaded by its engine), `lsof` (finds dev servers of an earlier
 * run) and `ffmpeg` (videos of apps) are optional: they are installed if possible, and never required.
 * @param {(keyof typeof PROGRAMS)[]} needed
 */
export function installPrograms(needed) {
  const lacks = (/** @type {keyof typeof PROGRAMS} */ name) => !PROGRAMS[name].some(onPath);
  const required = needed.filter((name) => !(name === "chromium" && process.env.VELMO_CHROMIUM) && lacks(name));
  const able = process.getuid?.() === 0 && onPath("apt-get");
  const useful = /** @type {const} */ (["ripgrep", "lsof", "ffmpeg"]).filter((name) => able && lacks(name));
  const missing = [...new Set([...required, ...useful])];
  if (!missing.length) return;
  if (!able) {
    console.error(
      `Velmo needs ${missing.join(", ")} here: install ${missing.length > 1 ? "them" : "it"} with your package manager and start again.`,
    );
    process.exit(1);
  }
  console.log(`Installing ${missing.join(", ")}…`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const install = () => run("apt-get", ["install", "-y", "--no-install-recommends", ...missing], { env });
  if (!(run("apt-get", ["update"], { env }) && install())) {
    console.error(`apt-get could not install ${missing.join(", ")}; its message stands above.`);
    process.exit(1);
  }
}
