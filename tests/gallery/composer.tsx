/** Only the message box, with a real workspace: `/gallery/composer` in the test flavour. */
import "../../app/common/ime-composition.js";
import { createRootRoute, createRouter } from "@tanstack/react-router";
import { useCallback, useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { AppRoot } from "../../app/web/app-root.tsx";
import { referencesOf } from "../../app/web/chat/cloud-attachments.ts";
import { ChatComposer } from "../../app/web/chat/composer.tsx";
import type { ComposerProps } from "../../app/web/chat/composer-props.ts";
import { createMessageDraft } from "../../app/web/chat/message-draft.ts";
import { workspaceFiles } from "../../app/web/chat/workspace-files.ts";
import type { AgentMode } from "../../app/web/foundation/limits.ts";
import { applySiteAccentColor, applyStoredThemeMode } from "../../app/web/foundation/look/theme.ts";
import { newWorkspace, type WorkspaceStub } from "../../app/web/foundation/open-workspace.ts";
import { AuthProvider, useAuthenticatedApi, useSessionAuth } from "../../app/web/foundation/session/session-context.tsx";
import { migrateSessionToken } from "../../app/web/foundation/session/token-store.ts";
import { addToast, Checkbox, Notice } from "../../app/web/ui/index.ts";
import "./gallery.css";

/**
 * Conversation is mounted only once there is a signed-in API, so the hook it calls for that API
 * finds the provider around it.
 */
function TryOut() {
  const { authenticatedApi, logout } = useSessionAuth();
  if (!authenticatedApi) return <Notice className="m-6">Sign in to the studio first.</Notice>;
  return (
    <AuthProvider authenticatedApi={authenticatedApi} onLogout={logout}>
      <Conversation />
    </AuthProvider>
  );
}

function Conversation() {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const workspace = useRef<WorkspaceStub>(null);
  // Nothing is made until somebody asks for the workspace. The ref then keeps it, so the draft's
  // files, the message box and send() all work with the same one, and a new render makes no
  // second.
  const getOverseer = useCallback(() => {
    workspace.current ??= newWorkspace(api);
    return workspace.current;
  }, [api]);
  const [chat, setChat] = useState<number | null>(null);
  const [sent, setSent] = useState<unknown[]>([]);
  const [refuses, setRefuses] = useState(false);
  const [works, setWorks] = useState(false);
  const [mode, setMode] = useState<AgentMode>("build");

  // The function given to useState runs on the first render only. Made in the body instead, the
  // draft would be a new one at each render and lose what was written.
  const [message] = useState(() =>
    createMessageDraft(
      workspaceFiles(
        () => async (work) => work(getOverseer()),
        () => null,
      ),
    ),
  );
  const send: ComposerProps["onSend"] = async ({ message, modelId, capsules, formats, attachments }) => {
    const files = attachments.length ? referencesOf(attachments) : null;
    try {
      // Thrown inside the try, so the checkbox takes the same way as a real refusal: a toast, and
      // nothing added to the list.
      if (refuses) throw new Error("It was asked to fail.");
      // The first message makes the chat, and its number is kept for those that follow. Only
      // newChat is given the mode, so changing it later has no effect on messages sent from here.
      if (chat === null) setChat(await getOverseer().newChat(message, modelId, capsules, files, formats, mode));
      else await getOverseer().sendChatMessage(chat, message, modelId, capsules, files, formats);
      setSent((before) => [...before, [message, modelId, capsules, files, formats]]);
    } catch (error) {
      addToast({ title: "Could not send the message", variant: "error" });
      // Thrown again after the toast, so that the promise the message box got from onSend is
      // rejected and does not look like success.
      throw error;
    }
  };
  return (
    <main className="mx-auto flex h-full max-w-[808px] flex-col gap-4 overflow-auto p-6">
      <div className="flex gap-4">
        <Checkbox label="Sending fails" checked={refuses} onCheckedChange={setRefuses} />
        <Checkbox label="The agent works" checked={works} onCheckedChange={setWorks} />
      </div>
      <pre className="min-h-0 flex-1 overflow-auto text-small whitespace-pre-wrap">
        {sent.map((message) => JSON.stringify(message)).join("\n")}
      </pre>
      <ChatComposer
        message={message}
        getWorkspace={getOverseer}
        onSend={send}
        newChat={chat === null}
        agent={works ? { stop: () => setWorks(false) } : null}
        mode={{ value: mode, change: setMode }}
        suggestPrompts={(query) => api.suggestPrompts(query)}
        placeholderText={chat === null ? "Describe what you want to build or create" : undefined}
      />
    </main>
  );
}

applyStoredThemeMode();
applySiteAccentColor();
/**
 * A single root route without children: TryOut is all that this router has to show.
 */
const router = createRouter({ routeTree: createRootRoute({ component: TryOut }) });
// The catch stands before the then, so the page is drawn even if moving the token fails, but not
// before that attempt is over.
void migrateSessionToken()
  .catch(() => {})
  .then(() => createRoot(document.getElementById("root")!).render(<AppRoot router={router} />));
