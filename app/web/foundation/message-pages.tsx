/*
 * Draws centred pages that stand in for ordinary content: an unknown address, a page still to
 * come, or a crash. The boundary starts by rendering its children and swaps them for the crash
 * page once something below it throws. Nothing here clears its flag again, so the way out is the
 * full reload that the crash page offers.
 */
import { Link } from "@tanstack/react-router";
import { Component, type ReactNode } from "react";
import { Button, Sparkles } from "../ui/index.ts";
import { useDocumentTitle } from "./document-title.ts";
import { NOT_AVAILABLE_YET_MESSAGE } from "./errors.ts";

function Message({ title, text, children }: { title: string; text: string; children: ReactNode }) {
  return (
    <div className="grid h-full place-content-center justify-items-center gap-1.5 p-6 text-center">
      <h1 className="text-title">{title}</h1>
      <p className="max-w-sm text-balance text-ink-soft">{text}</p>
      <div className="mt-4">{children}</div>
    </div>
  );
}

/** For an address that leads nowhere. */
export function NotFoundPage() {
  return (
    <Message title="This page doesn't exist" text="The link may be old, or the page may have moved.">
      <Button asChild>
        <Link to="/">Go to Velmo</Link>
      </Button>
    </Message>
  );
}

/** Stands at the address of a page that a later version brings. */
export function NotHereYet({ title }: { title: string }) {
  useDocumentTitle(title);
  // Repeats the layout of `Message` because an icon goes above the heading and no action follows,
  // while `Message` has no place for an icon and requires children.
  return (
    <div className="grid h-full place-content-center justify-items-center p-6 text-center">
      <span className="ui-tile mb-4">
        <Sparkles />
      </span>
      <h1 className="text-title">{title}</h1>
      <p className="mt-1 max-w-sm text-balance text-ink-soft">{NOT_AVAILABLE_YET_MESSAGE}</p>
    </div>
  );
}

/** In place of a screen that fails to draw. */
export function CrashPage() {
  return (
    <Message title="Something went wrong" text="Reload Velmo to start again. Your work is saved.">
      <Button variant="primary" onClick={() => window.location.reload()}>
        Reload
      </Button>
    </Message>
  );
}

/** For what fails around every screen. */
export class CrashBoundary extends Component<{ children: ReactNode }, { crashed: boolean }> {
  override state = { crashed: false };
  /**
   * React calls this when a descendant throws while rendering, and merges the result into the
   * state. Errors in event handlers and rejected promises don't arrive here.
   */
  static getDerivedStateFromError() {
    return { crashed: true };
  }
  override render() {
    return this.state.crashed ? <CrashPage /> : this.props.children;
  }
}
