import { Link } from "@tanstack/react-router";
import { Component, type ReactNode } from "react";
import { Button, CircleAlert, EmptyState, Link as LinkIcon } from "../ui/index.ts";

/** For an address that leads nowhere. */
export function NotFoundPage() {
  return (
    <EmptyState
      page
      gone
      icon={<LinkIcon />}
      title="This page doesn't exist"
      description="The link may be old, or the page may have moved."
    >
      <Button variant="primary" asChild>
        <Link to="/">Go to Velmo</Link>
      </Button>
    </EmptyState>
  );
}

/** In place of a screen that fails to draw. */
export function CrashPage() {
  return (
    <EmptyState
      page
      icon={<CircleAlert />}
      title="Something went wrong"
      description="Reload Velmo to start again. Your work is saved."
      actionLabel="Reload"
      onAction={() => window.location.reload()}
    />
  );
}

/** For what fails around every screen. */
export class CrashBoundary extends Component<{ children: ReactNode }, { crashed: boolean }> {
  override state = { crashed: false };
  static getDerivedStateFromError() {
    return { crashed: true };
  }
  override render() {
    return this.state.crashed ? <CrashPage /> : this.props.children;
  }
}
