/** MIME types of attachments, and files that are skipped in a chosen folder. */
import { DOCX_MIME, isTextLikeMime, mimeTypeForFile, XLSX_MIME } from "../foundation/mime-types.ts";

const PDF_MIME = "application/pdf";
const SVG_MIME = "image/svg+xml";
/** Image types that local tasks support. */
export const PICTURE_MIME_TYPES = ["image/png", "image/jpeg", "image/webp", "image/gif"] as const;
export type PictureMime = (typeof PICTURE_MIME_TYPES)[number];
export const isPictureMime = (type: string): type is PictureMime => PICTURE_MIME_TYPES.includes(type as PictureMime);
/** Returns whether local tasks read this type as text. */
export const isTextMime = (type: string) => isTextLikeMime(type) || type === SVG_MIME;

const TYPE_OF_EXTENSION = new Map<string, string>();
for (const [type, extensions] of [
  ["text/markdown", "md markdown mdx"],
  ["text/csv", "csv tsv"],
  ["application/json", "json jsonc json5 ipynb geojson"],
  [
    "text/plain",
    "txt text log rst adoc org tex bib yaml yml toml ini cfg conf properties xml xsd xsl html htm xhtml css scss sass less " +
      "styl svg js mjs cjs jsx ts mts cts tsx vue svelte astro py pyi rb php java kt kts scala groovy gradle go rs c h cc cpp " +
      "cxx hpp hh hxx cs fs fsx vb swift m mm dart lua r jl sql sh bash zsh fish ps1 psm1 bat cmd pl pm ex exs erl hrl hs elm " +
      "clj cljs edn graphql gql proto tf hcl nix zig v sol cmake mk diff patch gitignore gitattributes editorconfig nvmrc " +
      "dockerignore prettierrc eslintrc babelrc lock",
  ],
] as const) {
  for (const extension of extensions.split(" ")) TYPE_OF_EXTENSION.set(extension, type);
}
const PLAIN_TEXT_NAMES = new Set(
  "dockerfile makefile license licence readme changelog procfile gemfile rakefile vagrantfile codeowners authors contributors notice".split(
    " ",
  ),
);

const officeType = (name: string, type: string) =>
  [DOCX_MIME, XLSX_MIME].find((office) => mimeTypeForFile(name, type) === office);

/** Returns the MIME type for a file of a folder. Returns null if the assistant can't read it. */
export function attachmentMimeType(path: string, reported: string): string | null {
  const name = path.slice(path.lastIndexOf("/") + 1).toLowerCase();
  const office = officeType(name, reported);
  if (office) return office;
  const dot = name.lastIndexOf(".");
  const extension = dot < 0 ? "" : name.slice(dot + 1);
  if (extension === "pdf") return PDF_MIME;
  const known = TYPE_OF_EXTENSION.get(extension);
  if (known) return known;
  if (dot < 0 && PLAIN_TEXT_NAMES.has(name)) return "text/plain";
  const type = (reported.split(";")[0] as string).trim().toLowerCase();
  const readable = type === PDF_MIME || (type.startsWith("image/") && type !== SVG_MIME) || isTextLikeMime(type);
  return readable ? type : null;
}

/** Returns the MIME type for a file that the person chose individually. Any type is allowed. */
export function detectMimeType(name: string, reported: string): string {
  const type = mimeTypeForFile(name, reported);
  const clear = type.startsWith("image/") || type === PDF_MIME || officeType(name, type) || isTextLikeMime(type);
  return clear ? type : (attachmentMimeType(name, reported) ?? type);
}

const SKIPPED_NAMES = new Set(
  (
    ".ds_store thumbs.db desktop.ini ehthumbs.db .npmrc .netrc .git-credentials .pgpass .pypirc credentials.json " +
    "client_secret.json .env"
  ).split(" "),
);
const SKIPPED_NAME =
  /^\._|^\.env\.|\.(pem|key|p12|pfx|jks|keystore)$|^service[-_]?account.*\.json$|^client_secret.*\.json$|^secrets?\.(json|ya?ml|toml|env)$|^id_(rsa|dsa|ecdsa|ed25519)(\.pub)?$/;
const SKIPPED_FOLDERS = new Set("node_modules bower_components __pycache__ __macosx venv $recycle.bin".split(" "));

/** Returns whether a file of a chosen folder is skipped: hidden files, dependencies, system files and credentials. */
export function isSkippedPath(path: string): boolean {
  const segments = path.toLowerCase().split("/");
  const name = segments.pop() as string;
  // The chosen folder itself may have any name.
  const folders = segments.slice(1);
  return (
    SKIPPED_NAMES.has(name) ||
    SKIPPED_NAME.test(name) ||
    folders.some((folder) => folder.startsWith(".") || SKIPPED_FOLDERS.has(folder))
  );
}
