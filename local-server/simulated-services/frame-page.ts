import { readFileSync } from "node:fs";
import { sessionLibrary } from "../session-library.ts";

let client = "";
/** The RPC library as a `data:` URL: a page in the studio's sandboxed frame can't load files. */
function clientAddress(): string {
  client ||= `data:text/javascript;base64,${readFileSync(sessionLibrary("index.js")).toString("base64")}`;
  return client;
}

/** Page script: reports errors to the studio, because the console of a sandboxed frame isn't visible. */
const REPORTER = `<script>
  const report = (captureMechanism, thrown) => {
    const { name: type, message, stack } = thrown instanceof Error ? thrown : { message: String(thrown) };
    const exception = { type, message, stack };
    parent.postMessage({ type: "brimlos.frontend-error.v1", report: { failureSite: document.title, handled: false, captureMechanism, exception } }, "*");
  };
  addEventListener("error", ({ error, message }) => report("window.error", error ?? message));
  addEventListener("unhandledrejection", ({ reason }) => report("unhandledrejection", reason));
</script>`;

/** Builds a service's page as a single HTML text. Its script imports "capnweb". */
export const framePage = (html: string): string =>
  html.replace("</head>", () => `${REPORTER}</head>`).replace('"capnweb"', () => JSON.stringify(clientAddress()));
