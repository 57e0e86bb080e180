import { isolatedPage } from "../../foundation/isolated-page.ts";

/** Own page margins replace the browser's header and footer, which contain the date and the workspace URL. */
const PAPER = '<style>@page { margin: 18mm; @top-center { content: "" } @bottom-center { content: "" } }</style>';

let paper: HTMLIFrameElement | undefined;

/** Prints all pages of a copy from an app. The hidden frame stays until the next print, because the browser may still be reading it. */
export function printPage(html: string): void {
  paper?.remove();
  const frame = document.createElement("iframe");
  frame.className = "invisible fixed size-0 border-0";
  frame.ariaHidden = "true";
  // Printing needs `allow-same-origin`. Without `allow-scripts`, the copied page can't misuse the studio's origin.
  frame.setAttribute("sandbox", "allow-same-origin allow-modals");
  frame.srcdoc = isolatedPage(PAPER + html);
  frame.onload = () => frame.contentWindow?.print();
  document.body.append(frame);
  paper = frame;
}
