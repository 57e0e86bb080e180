/*
 * Holds the pages of a public web host, where people follow e-mail links or fetch the apps.
 * PublicPageFrame gives both pages the same header, centred content and footer. EmailLinkPage
 * passes the link's token and username on to an account page, and DownloadAppPage picks its
 * buttons from the browser it detects.
 */
import { type ReactNode, useState } from "react";
import { DOWNLOAD_LINKS } from "../../common/download-links.ts";
import { ConfirmEmailPage, PasswordResetPage } from "../account/email-link-pages.tsx";
import { copyToClipboard } from "../foundation/clipboard.ts";
import { DOWNLOAD_LABELS, detectBrowserDownload } from "../foundation/downloads.ts";
import { SiteLogo } from "../foundation/look/site-logo.tsx";
import { type EmailLink, parseSharedLink } from "../foundation/route-access.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import { useRpcStub } from "../foundation/session/rpc-context.tsx";
import { Button, Notice } from "../ui/index.ts";

/** The layout of the few pages on a public web host. */
export function PublicPageFrame({ children }: { children: ReactNode }) {
  const siteName = useSiteName();
  // The footer uses plain anchors and not router links, so following one loads the document anew.
  // Their paths aren't checked against the routes by the compiler.
  return (
    <div className="flex h-full flex-col overflow-auto">
      <header className="flex h-14 flex-none items-center gap-2 px-6 font-medium">
        <SiteLogo size={20} />
        {siteName}
      </header>
      <main className="grid flex-1 place-items-center px-6 py-10">{children}</main>
      <footer className="flex flex-none justify-center gap-5 p-5 text-small text-ink-soft">
        <a href="/privacy">Privacy</a>
        <a href="/terms">Terms</a>
      </footer>
    </div>
  );
}

/** Handles a link from an e-mail. The person then continues in the application. */
export function EmailLinkPage({ link }: { link: EmailLink }) {
  const stub = useRpcStub();
  // Any kind other than “verify” ends up at the password reset, so a new kind of link needs its
  // own branch here.
  return (
    <PublicPageFrame>
      {link.kind === "verify" ? (
        <ConfirmEmailPage linkToken={link.token} username={link.username} stub={stub} />
      ) : (
        <PasswordResetPage linkToken={link.token} username={link.username} stub={stub} />
      )}
    </PublicPageFrame>
  );
}

/** The download page, shown on a public web host in place of the studio. */
export function DownloadAppPage() {
  const detected = detectBrowserDownload(false);
  // Read just when a download was detected. On a Mac the main button offers the Mac app and the
  // text link the one for Windows; on Windows it is the other way round. With nothing detected,
  // both appear as large buttons, Mac first.
  const other = detected?.platform === "mac" ? "windows" : "mac";
  // Takes the result of the copy, so the label changes to “Copied” when that result is truthy.
  // Nothing sets it back later except another click.
  const [copied, setCopied] = useState(false);
  return (
    <PublicPageFrame>
      <div className="grid max-w-lg justify-items-center gap-3 text-center">
        <h1 className="font-serif text-[34px] leading-tight font-medium tracking-[-0.02em] text-balance">
          Velmo lives in its apps now
        </h1>
        <p className="text-read text-balance text-ink-soft">
          Use Velmo on your computer with the desktop app, or on your phone with the mobile app. Your account and your work are
          the same in both.
        </p>
        {parseSharedLink(window.location.href) && (
          <Notice
            className="mt-2 text-left"
            title="This link opens in the desktop app"
            action={
              <Button size="small" onClick={() => void copyToClipboard(window.location.href).then(setCopied)}>
                {copied ? "Copied" : "Copy link"}
              </Button>
            }
          >
            Copy it, and paste it into Search there.
          </Notice>
        )}
        <div className="mt-4 flex flex-wrap items-center justify-center gap-4">
          <Button asChild variant="primary" size="large">
            <a href={detected?.url ?? DOWNLOAD_LINKS.mac}>{detected?.label ?? DOWNLOAD_LABELS.mac}</a>
          </Button>
          {detected ? (
            <a href={DOWNLOAD_LINKS[other]} className="underline underline-offset-3">
              {DOWNLOAD_LABELS[other]}
            </a>
          ) : (
            <Button asChild size="large">
              <a href={DOWNLOAD_LINKS.windows}>{DOWNLOAD_LABELS.windows}</a>
            </Button>
          )}
        </div>
        <p className="mt-4 text-ink-soft">On iPhone or Android, search for “Velmo” in the App Store or Google Play.</p>
      </div>
    </PublicPageFrame>
  );
}
