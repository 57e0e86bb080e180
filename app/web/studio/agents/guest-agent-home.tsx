/*
 * Gives signed-out visitors the same start page with a plain message box. Sending starts no
 * channel: it hands the trimmed text to the pending-prompt store, cleans the URL and opens the
 * login dialog. A prompt from the URL fills the box first and can be edited there.
 */
import { useRouter } from "@tanstack/react-router";
import { type CSSProperties, type FormEvent, useEffect, useState } from "react";
import { containsPrivateKey } from "../../../common/private-keys.ts";
import { useAuthModal } from "../../account/auth-modal.tsx";
import { hasInsetChrome } from "../../foundation/desktop.ts";
import { isSendKeyEvent } from "../../foundation/look/preferences.ts";
import { savePendingHomePrompt } from "../../foundation/pending-prompt.ts";
import { ArrowUp, addToast, Button, IconButton } from "../../ui/index.ts";
import { AgentChannelHome, NO_AGENTS } from "./agent-channel-home.tsx";

/** Home page of the agents section for signed-out visitors. The text is stored, and appears in the message box after signing in. */
export function GuestHomeComposer({ prompt }: { prompt?: string }) {
  const { openAuth } = useAuthModal();
  const { history } = useRouter();
  const [text, setText] = useState("");
  // Copies the prompt only if there is one. When `send` removes it from the URL, the typed text
  // therefore stays in the box.
  useEffect(() => {
    if (prompt) setText(prompt);
  }, [prompt]);
  // Takes just `preventDefault` because both the form's submit event and a key event arrive here.
  // It stops the page load of the one and the line break of the other.
  function send(event: Pick<FormEvent, "preventDefault">) {
    event.preventDefault();
    // The disabled button doesn't cover the send key, so blank text such as two spaces has to be
    // stopped here too.
    if (!text.trim()) return;
    savePendingHomePrompt(text.trim());
    if (containsPrivateKey(text)) {
      const title = "What you wrote holds a private key, so it isn’t kept";
      addToast({ title, description: "Write it again after you have signed in.", variant: "info" }, { timeout: 0 });
    }
    // Remove the prompt from the URL: after signing in, it would replace the typed text.
    history.replace(window.location.pathname);
    openAuth("login");
  }
  // The cast is needed because React's style type doesn't know custom properties such as
  // `--least`.
  const composer = (
    <form onSubmit={send} className="composer-card">
      <div className="composer-text" style={{ "--least": 3, "--most": 10 } as CSSProperties}>
        <textarea
          autoFocus
          aria-label="Message"
          placeholder="Start a new conversation…"
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => isSendKeyEvent(event) && send(event)}
        />
      </div>
      <footer className="composer-footer justify-end">
        <IconButton type="submit" label="Send" tone="primary" className="rounded-full" disabled={!text.trim()}>
          <ArrowUp />
        </IconButton>
      </footer>
    </form>
  );
  const signIn = (
    <Button variant="quiet" size="small" onClick={() => openAuth("login")}>
      Log in
    </Button>
  );
  // `NO_AGENTS` as the notice means that no cards are rendered, so agents and callbacks are left
  // out.
  return (
    <div className="flex h-full flex-col">
      {hasInsetChrome() && <div className="window-drag h-12 flex-none" />}
      <div className="min-h-0 flex-1 overflow-y-auto">
        <AgentChannelHome composer={composer} notice={NO_AGENTS} action={signIn} />
      </div>
    </div>
  );
}
