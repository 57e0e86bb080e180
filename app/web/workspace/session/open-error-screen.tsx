/*
 * Renders the page shown when a workspace can't be opened. An error of kind "open" picks its
 * title, text, icon and retry rule from a fixed table, while an error of kind "message" brings its
 * own text and can be retried. The main action either calls `onRetry` or goes to the workspace
 * list. Copying unsent text is offered for "access-denied" and "not-found" but not for the other
 * errors.
 */
import { useNavigate } from "@tanstack/react-router";
import { useEffect, useRef } from "react";
import { useDocumentTitle } from "../../foundation/document-title.ts";
import { PageBody } from "../../studio/page-head.tsx";
import { Button, CircleAlert, EmptyState, type Icon, LayoutGrid, Lock, Plug } from "../../ui/index.ts";
import { WorkspaceHead } from "../workspace-header.tsx";
import { CopyUnsent } from "./copy-unsent.tsx";
import type { OpenFailure, WorkspaceOpenError } from "./open-failures.ts";

/**
 * The Record type makes the compiler demand an entry for each OpenFailure. The screen compares
 * entries by identity, so pass them on as they are and don't copy them.
 */
const WORKSPACE_OPEN_ERRORS: Record<OpenFailure, { title: string; message: string; Sign: Icon; retryable: boolean }> = {
  "access-denied": {
    title: "You don't have access to this workspace",
    message: "Ask the workspace owner to grant you access, then try again.",
    Sign: Lock,
    retryable: true,
  },
  "not-found": {
    title: "Workspace not found",
    message: "The link may be incorrect, or the workspace may have been deleted.",
    Sign: LayoutGrid,
    retryable: false,
  },
  unexpected: {
    title: "We couldn't load this workspace",
    message: "Try again. If the problem continues, return to your workspaces.",
    Sign: CircleAlert,
    retryable: true,
  },
};

type Props = { error: WorkspaceOpenError; workspaceId: string; onRetry: () => void };
/** Error page for a workspace that can't be opened. */
export function WorkspaceErrorScreen({ error, workspaceId, onRetry }: Props) {
  useDocumentTitle("");
  const navigate = useNavigate();
  const heading = useRef<HTMLSpanElement>(null);
  // Runs once on mount and moves the focus to the title, which tabIndex -1 makes focusable without
  // adding a tab stop. If the error changes later, the focus stays and the live region announces
  // the new text.
  useEffect(() => heading.current?.focus(), []);
  // Null for an error of kind "message": the title then comes from the "unexpected" entry, the
  // icon is the plug, and the description is the error's own text with its line breaks kept.
  const known = error.kind === "open" ? WORKSPACE_OPEN_ERRORS[error.failure] : null;
  const retryable = known?.retryable ?? true;
  const toList = () => void navigate({ to: "/workspaces" });
  return (
    <div className="flex h-full flex-col">
      <WorkspaceHead />
      <PageBody className="-mt-2">
        <section aria-live="polite" aria-atomic="true">
          <EmptyState
            gone={known === WORKSPACE_OPEN_ERRORS["not-found"]}
            icon={known ? <known.Sign /> : <Plug />}
            title={
              <span ref={heading} tabIndex={-1} className="outline-none">
                {(known ?? WORKSPACE_OPEN_ERRORS.unexpected).title}
              </span>
            }
            description={
              known?.message ?? (error.kind === "message" && <span className="whitespace-pre-line">{error.message}</span>)
            }
            actionLabel={retryable ? "Try again" : "Go to workspaces"}
            onAction={retryable ? onRetry : toList}
          >
            {retryable && <Button onClick={toList}>Go to workspaces</Button>}
            {known && known !== WORKSPACE_OPEN_ERRORS.unexpected && <CopyUnsent workspaceId={workspaceId} />}
          </EmptyState>
        </section>
      </PageBody>
    </div>
  );
}
