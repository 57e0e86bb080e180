/** Builds the HTML page of an app: a strict CSP, the boot guard, and the app in the same module as its connection to the server. */

import capnweb from "capnweb?raw";
import composing from "../../../common/ime-composition.js?raw";
import entered from "../../../common/unsaved-input.js?raw";
import { toBase64 } from "../../foundation/base64.ts";
import bootGuard from "./boot-guard.js?raw";
import bootstrap from "./bootstrap.js?raw";
import trial from "./trial.js?raw";

const POLICY =
  "default-src 'none'; frame-src 'none'; script-src data: 'unsafe-inline'; style-src data: 'unsafe-inline'; font-src data:; img-src data: blob:; media-src data: blob:; object-src 'none'; base-uri 'none'; form-action 'none'; connect-src 'none';";

/** `sourceURL` names the script. Without it, stack traces would contain the whole code as a data URL. */
function asModule(text: string, name = "velmo.js"): string {
  const code = encodeURIComponent(`${text}\n//# sourceURL=${name}`).replaceAll("'", "%27");
  return `<script type="module" src="data:text/javascript;charset=utf-8,${code}"></script>`;
}

let client = "";
function clientAddress(): string {
  client ||= `data:text/javascript;charset=utf-8;base64,${toBase64(new TextEncoder().encode(capnweb))}`;
  return client;
}

/** `forTrial` adds the script that tests the app automatically. */
export function buildFramePage(jsCode: string, { forTrial = false } = {}): string {
  const start = bootstrap.replace('"capnweb"', () => JSON.stringify(clientAddress()));
  return `<!doctype html>
<html><head><meta http-equiv="Content-Security-Policy" content="${POLICY}"></head>
<body>${asModule(bootGuard)}${forTrial ? asModule(trial) : ""}${asModule(`${composing}\n${entered}\n${start}\n${jsCode}`, "app.js")}</body></html>`;
}
