/** Words, styles and pictures that came along: nothing is fetched, and nothing runs. */
const POLICY = "default-src 'none'; style-src data: 'unsafe-inline'; font-src data:; img-src data:";

/** Lines of its own take the place of those in which a browser writes the date and the address of the workspace. */
const PAPER = '<style>@page { margin: 18mm; @top-center { content: "" } @bottom-center { content: "" } }</style>';

let paper: HTMLIFrameElement | undefined;

/** Prints a page that an app handed over, all of it. It stays, unseen, until the next one: a browser may go on reading it. */
export function printPage(html: string): void {
  paper?.remove();
  const frame = document.createElement("iframe");
  frame.className = "invisible fixed size-0 border-0";
  frame.ariaHidden = "true";
  // Without scripts, whoever wrote the page can't use that it has our origin, by which alone we may print it.
  frame.setAttribute("sandbox", "allow-same-origin allow-modals");
  frame.srcdoc = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}">${PAPER}${html}`;
  frame.onload = () => frame.contentWindow?.print();
  document.body.append(frame);
  paper = frame;
}
