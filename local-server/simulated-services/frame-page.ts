import { readFileSync } from "node:fs";
import { sessionLibrary } from "../session-library.ts";

let client = "";
/** The session library as an address: a page in the studio's sandboxed frame loads nothing from anywhere. */
function clientAddress(): string {
  client ||= `data:text/javascript;base64,${readFileSync(sessionLibrary("index.js")).toString("base64")}`;
  return client;
}

/** Tells the studio what went wrong in the page: nobody sees a sandboxed frame's own console. */
const REPORTER = `<script>
  const report = (captureMechanism, thrown) => {
    const { name: type, message, stack } = thrown instanceof Error ? thrown : { message: String(thrown) };
    const exception = { type, message, stack };
    parent.postMessage({ type: "brimlos.frontend-error.v1", report: { failureSite: document.title, handled: false, captureMechanism, exception } }, "*");
  };
  addEventListener("error", ({ error, message }) => report("window.error", error ?? message));
  addEventListener("unhandledrejection", ({ reason }) => report("unhandledrejection", reason));
</script>`;

/** A page of a service, whole in one text. Its script imports "capnweb". */
export const framePage = (html: string): string =>
  html.replace("</head>", () => `${REPORTER}</head>`).replace('"capnweb"', () => JSON.stringify(clientAddress()));
