/*
 * Shows a signed-out person a message box that looks ready to use, but leads every action to the
 * login dialog. Both chips, the send button and the send key end in the same function, which
 * stores the text as the pending prompt and then opens the dialog.
 */
import { type FormEvent, useState } from "react";
import { useAuthModal } from "../../account/auth-modal.tsx";
import { savePendingHomePrompt } from "../../foundation/pending-prompt.ts";
import { ArrowUp, Folder, IconButton, Laptop } from "../../ui/index.ts";
import { isSendKeyEvent } from "../preferences.ts";
import { TrayChip } from "./composer-tray.tsx";
import { thisComputer } from "./task-place.ts";
import "../../chat/composer.css";

/** The message box of somebody who isn't signed in: what they wrote is there again when they are. */
export function GuestStudioComposer({ placeholder }: { placeholder: string }) {
  const { openAuth } = useAuthModal();
  const [text, setText] = useState("");
  function goOn() {
    const request = text.trim();
    // Blank text isn't stored, so an empty click can't replace a stored prompt with nothing. The
    // dialog opens either way. Saving comes first, so that the prompt is already stored when login
    // begins.
    if (request) savePendingHomePrompt(request);
    openAuth("login");
  }
  function submit(event: FormEvent) {
    // Otherwise the browser would submit the form itself and load the page again.
    event.preventDefault();
    goOn();
  }
  return (
    <>
      <div className="flex gap-1.5 px-1.5 pb-2">
        <TrayChip icon={<Laptop />} label={thisComputer()} onClick={goOn} />
        <TrayChip icon={<Folder />} label="Choose project" onClick={goOn} />
      </div>
      <form onSubmit={submit} className="composer-card">
        <div className="composer-text">
          <textarea
            aria-label="Message"
            placeholder={placeholder}
            value={text}
            style={{ "--least": 2, "--most": 10 } as React.CSSProperties}
            onChange={(event) => setText(event.target.value)}
            onKeyDown={(event) => {
              // Other keys keep their normal effect in the text box. For the send key, the default
              // is prevented so that it doesn't also add a line break.
              if (!isSendKeyEvent(event)) return;
              event.preventDefault();
              goOn();
            }}
          />
        </div>
        <footer className="composer-footer justify-end">
          <IconButton label="Send" type="submit" tone={text.trim() ? "primary" : "ghost"} className="rounded-full">
            <ArrowUp />
          </IconButton>
        </footer>
      </form>
    </>
  );
}
