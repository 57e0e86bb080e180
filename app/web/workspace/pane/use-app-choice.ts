import { useNavigate, useSearch } from "@tanstack/react-router";
import { useCallback, useEffect, useRef, useState } from "react";
import type { BrimloMetadata, Workpiece } from "../../../../server-api/index.ts";
import type { ChatReports } from "../../conversation/chat-reports.ts";
import {
  appsOfChat,
  confirmedViewMode,
  firstOf,
  type PaneTab,
  tabAfterTurn,
  type ViewMode,
  viewModeSetting,
} from "./view-mode.ts";

type Given = {
  apps: readonly Workpiece[];
  metadata: BrimloMetadata;
  chats: ChatReports;
  /** Whether there is any accepted code. Null until known. */
  accepted: boolean | null;
};

/**
 * Decides which chat, app and tab are shown: by the URL, by the person's choice, or by the agent's work. A choice that the person makes
 * during a turn stays until the end of the turn.
 */
export function useAppChoice({ apps, metadata, chats, accepted }: Given) {
  const { id } = metadata;
  const { chat: routeChat, w, m } = useSearch({ from: "/workspace/$id" });
  const navigate = useNavigate({ from: "/workspace/$id" });
  const [mode, setMode] = useState<ViewMode>(() => viewModeSetting(id).get());
  const [tab, setTab] = useState<PaneTab>("app");
  /** The agent's running turn in the chat on screen. */
  const turn = useRef<{ chatId: number; personChose: boolean } | null>(null);
  const personPicked = useRef(false);

  const { chatIds, lastChatId, agentActive, activeFile, anyProposed, proposed } = chats;
  // On a slow computer, `activeFile` skips files.
  const written = useRef(chats.writtenFiles);
  written.current = chats.writtenFiles;
  // An app that isn't accepted yet exists only in its own chat.
  const lastChat = apps.find((app) => app.id === w)?.chatId ?? lastChatId;
  const place = routeChat ?? lastChat ?? (chatIds && ("all" as const));
  const chatId = typeof place === "number" ? place : null;
  const visible = appsOfChat(apps, chatId);
  const selected = firstOf(visible, w, mode?.appId, metadata.defaultBrimloId);
  const hasCode = anyProposed || activeFile !== null || accepted;
  /** The only chat hasn't built anything yet, so it uses the full width. */
  const firstTalk = !hasCode && chatIds?.length === 1 && chatId === chatIds[0] && visible.length <= 1;
  const ready = chatIds !== null && hasCode !== null;
  const paneOpen = ready && apps.length > 0 && (mode?.mode === "app" || (mode === null && !firstTalk));

  // Writes the chat into the URL, so that it stays open when another chat becomes the latest.
  const opensLast = routeChat === undefined && lastChat !== null;
  useEffect(() => {
    if (opensLast) void navigate({ search: (before) => ({ ...before, chat: lastChat }), replace: true });
  }, [opensLast, lastChat, navigate]);

  const remember = (next: ViewMode) => {
    setMode(next);
    viewModeSetting(id).set(next);
  };
  const showApp = useCallback(
    (appId: number, { chat, replace = true }: { chat?: number; replace?: boolean } = {}) => {
      setMode({ mode: "app", appId });
      void navigate({ search: (before) => ({ ...before, w: appId, ...(chat === undefined ? {} : { chat }) }), replace });
    },
    [navigate],
  );

  // Only accepted apps are stored: a draft may be discarded.
  const confirmed = confirmedViewMode(mode, apps, metadata.defaultBrimloId);
  const confirmedId = confirmed?.mode === "app" ? confirmed.appId : undefined;
  const lasts = apps.some((app) => app.id === confirmedId && app.chatId === undefined);
  useEffect(() => {
    if (mode?.mode !== "app" || (confirmed?.mode === "app" && !lasts)) return;
    setMode(confirmed);
    viewModeSetting(id).set(confirmed);
  }, [id, mode?.mode, confirmed?.mode, confirmedId, lasts]);

  // Opens the app named in the URL, once per app.
  const openedFor = useRef<number | null>(null);
  const isThere = w !== undefined && visible.some((app) => app.id === w);
  useEffect(() => {
    if (!isThere || openedFor.current === w) return;
    openedFor.current = w;
    setMode({ mode: "app", appId: w });
  }, [isThere, w]);

  // Opens an app when the agent of this chat has created it.
  const known = useRef<Set<number> | null>(null);
  useEffect(() => {
    const before = known.current;
    known.current = new Set(apps.map((app) => app.id));
    const made = before && apps.filter((app) => !before.has(app.id) && app.chatId !== undefined && app.chatId === chatId).at(-1);
    if (!made) return;
    setTab("app");
    showApp(made.id);
  }, [apps, chatId, showApp]);

  useEffect(() => {
    personPicked.current = false;
    if (chatId === null) return;
    if (agentActive) {
      turn.current = { chatId, personChose: false };
      return;
    }
    const done = turn.current;
    turn.current = null;
    const next = done?.chatId === chatId && !done.personChose ? tabAfterTurn(written.current) : null;
    if (next) setTab(next);
  }, [agentActive, chatId]);
  useEffect(() => {
    if (!activeFile || chatId === null) return;
    if (turn.current?.chatId !== chatId) turn.current = { chatId, personChose: false };
    if (!turn.current.personChose) setTab("code");
  }, [activeFile, chatId]);
  const writtenApp = visible.find((app) => app.id === activeFile?.workpieceId)?.id;
  useEffect(() => {
    if (writtenApp !== undefined && writtenApp !== selected?.id && !personPicked.current) showApp(writtenApp);
  }, [writtenApp, selected?.id, showApp]);

  /** The person is using this tab, so it stays until the end of the agent's turn. */
  const keepTab = () => {
    if (turn.current) turn.current.personChose = true;
  };
  const chooseTab = (next: PaneTab) => {
    keepTab();
    setTab(next);
  };
  return {
    chatId,
    /** What is shown in place of a chat. Null until known. */
    chatPlace: typeof place === "number" ? null : place,
    /** The message that the URL links to. */
    focusSequence: routeChat === chatId ? (m ?? null) : null,
    /** The chat whose changes are included in the apps. */
    draftChatId: proposed ? chatId : null,
    visible,
    selected,
    tab,
    paneOpen,
    ready,
    chooseTab,
    keepTab,
    selectApp(appId: number) {
      if (agentActive) personPicked.current = true;
      chooseTab("app");
      showApp(appId, { chat: apps.find((app) => app.id === appId)?.chatId, replace: false });
    },
    closePane: () => remember({ mode: "chat", appId: selected?.id }),
    /** Shows the app that is about to be tested automatically. */
    showForCheck(appId: number) {
      if (turn.current?.personChose || personPicked.current) return;
      setTab("app");
      showApp(appId);
    },
    goToChat(target: number | "all" | "new", { replace = false } = {}) {
      const draftElsewhere = selected?.chatId !== undefined && selected.chatId !== target;
      if (draftElsewhere) setMode({ mode: "chat" });
      void navigate({
        search: (before) => ({ w: draftElsewhere ? undefined : before.w, chat: target }),
        replace,
      });
    },
  };
}

export type AppChoice = ReturnType<typeof useAppChoice>;
