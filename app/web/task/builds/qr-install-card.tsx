/*
 * Shows a card that asks the desktop bridge for an install link and presents it as a QR code with
 * steps and a countdown. A hook owns the link: it requests it, listens for its closing and ends it
 * on cleanup, while the card only renders the state that the hook returns. The listener is
 * registered before the request. Reaching the expiry time changes just the text under the steps;
 * the card moves to its done or expired state when the bridge reports that the link closed.
 */
import { useEffect, useMemo, useState } from "react";
import { encode } from "uqr";
import { useNow } from "../../foundation/use-now.ts";
import { CircleCheck, IconButton, Spinner, X } from "../../ui/index.ts";
import { formatBuildClock } from "./build-labels.ts";
import { type BuildBridge, useBuildHere } from "./folder-build.ts";

type Install =
  | { state: "starting" | "done" | "expired" }
  | { state: "ready"; url: string; expiresAt: number }
  | { state: "error"; message: string };

const NO_LINK = "The install link could not be made.";

/** Shows a QR code that installs an APK on a phone in the same network. The install link is closed when this card unmounts. */
export function QrInstallCard({ folder, file, onClose }: { folder: string; file: string; onClose: () => void }) {
  const bridge = useBuildHere()?.bridge;
  const install = useInstallLink(bridge, folder, file);
  return (
    <section className="relative rounded-card bg-sunken p-4 pr-12" aria-label="Install on phone">
      <div className="absolute top-2 right-2">
        <IconButton label="Close" size="small" onClick={onClose}>
          <X />
        </IconButton>
      </div>
      {install.state === "starting" && (
        <p role="status" className="flex items-center gap-2">
          <Spinner /> Making an install link…
        </p>
      )}
      {install.state === "ready" && <InstallSteps {...install} />}
      {install.state === "done" && (
        <p role="status" className="flex items-start gap-2">
          <CircleCheck className="mt-0.5 flex-none text-good" /> Downloaded to the phone. The link has now stopped working.
        </p>
      )}
      {install.state === "expired" && (
        <p role="status">The install link has expired. Close this and choose Install on phone again for a new one.</p>
      )}
      {install.state === "error" && <p role="alert">{install.message}</p>}
    </section>
  );
}

function useInstallLink(bridge: BuildBridge | undefined, folder: string, file: string): Install {
  const [install, setInstall] = useState<Install>({ state: "starting" });
  useEffect(() => {
    if (!bridge) return;
    let isOpen = true;
    // Follows the link itself, apart from what is displayed: requested, open, or ended. It is a
    // plain variable because the listener and the cleanup need its current value, and changing it
    // needs no render.
    let link: "asked for" | "there" | "over" = "asked for";
    const show = (next: Install) => isOpen && setInstall(next);
    // If the folder or file changes while the card is mounted, this replaces the code of the
    // previous link.
    show({ state: "starting" });
    const endOfNews = bridge.onQrClosed((closed) => {
      // Until this card has its own link, close events belong to an earlier link.
      if (closed.file !== file || link !== "there") return;
      // Tells the cleanup that there is nothing left to stop.
      link = "over";
      show({ state: closed.completed ? "done" : "expired" });
    });
    bridge.startQrInstall(folder, file).then(
      (answer) => {
        // Set before the state is shown, because close events count only while the link is
        // "there".
        link = answer.ok ? "there" : "over";
        // An empty error text also falls back to the general message.
        show(answer.ok ? { state: "ready", ...answer } : { state: "error", message: answer.error || NO_LINK });
      },
      () => show({ state: "error", message: NO_LINK }),
    );
    return () => {
      // An answer that arrives after the cleanup must no longer change the state.
      isOpen = false;
      endOfNews();
      // The shell has one link at a time. If this card's link is closed, the open link may belong to another card.
      if (link !== "over") bridge.stopQrInstall().catch(() => {});
    };
  }, [bridge, folder, file]);
  return install;
}

function InstallSteps({ url, expiresAt }: { url: string; expiresAt: number }) {
  // The countdown and the switch to the ended text use this same value, so they agree within a
  // render.
  const now = useNow(1_000);
  return (
    <div className="flex flex-col gap-x-4.5 gap-y-4 @[420px]:flex-row">
      <InstallQrCode text={url} />
      <div className="min-w-0 text-small">
        <h4 className="mb-1.5 text-base font-semibold">Scan with your Android phone</h4>
        <ol className="list-decimal space-y-1 pl-4 text-ink-soft">
          <li>Connect the phone to the same Wi-Fi as this computer.</li>
          <li>Open the camera and scan the code, then open the link.</li>
          <li>Open the downloaded file and allow installing from your browser if asked.</li>
        </ol>
        <p className="mt-2">
          {now < expiresAt ? (
            <>
              The link works once and ends in <strong className="tabular-nums">{formatBuildClock(expiresAt - now)}</strong>.
            </>
          ) : (
            "The link has ended. The phone can still finish its download."
          )}
        </p>
        <p className="mt-1 font-mono break-all text-ink-soft select-text">{url}</p>
      </div>
    </div>
  );
}

function InstallQrCode({ text }: { text: string }) {
  // The countdown renders the parent again and again, so the code is encoded anew only when the
  // link changes.
  const { data, width } = useMemo(() => {
    const code = encode(text, { ecc: "M", border: 2 });
    // Draws each dark module as a unit square in one path: column 3 of row 2 becomes "M3
    // 2h1v1h-1z". Coordinates count modules, and the `viewBox` scales them to the fixed size of
    // the image.
    const dark = code.data.flatMap((row, y) => row.flatMap((isDark, x) => (isDark ? `M${x} ${y}h1v1h-1z` : [])));
    return { data: dark.join(""), width: code.size };
  }, [text]);
  return (
    // Phone cameras need a dark code on white, also in the dark theme.
    <svg
      role="img"
      aria-label="QR code to install the app"
      className="flex-none rounded-control"
      width={176}
      height={176}
      viewBox={`0 0 ${width} ${width}`}
      shapeRendering="crispEdges"
    >
      <path fill="#fff" d={`M0 0h${width}v${width}H0z`} />
      <path fill="#000" d={data} />
    </svg>
  );
}
