/*
 * Gives a person a way on when a screen can't be shown: a link home for an unknown address, a full
 * reload after a crash. The boundary records an error thrown below it in its state and then
 * renders the crash page in place of its children.
 */
import { Link } from "@tanstack/react-router";
import { Component, type ReactNode } from "react";
import { Button, CircleAlert, EmptyState, Link as LinkIcon } from "../ui/index.ts";

/** Page for an unknown route. */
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

/** Page shown when a screen throws while rendering. */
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

/** Error boundary for components outside the routes' own error handling. */
export class CrashBoundary extends Component<{ children: ReactNode }, { crashed: boolean }> {
  override state = { crashed: false };
  /**
   * React calls this when a descendant throws while rendering. Nothing sets `crashed` back, so the
   * crash page stays until the boundary is mounted anew.
   */
  static getDerivedStateFromError() {
    return { crashed: true };
  }
  override render() {
    return this.state.crashed ? <CrashPage /> : this.props.children;
  }
}
