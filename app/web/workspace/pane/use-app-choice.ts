import { useNavigate, useSearch } from "@tanstack/react-router";
import { useCallback, useEffect, useRef, useState } from "react";
import type { BrimloMetadata, Workpiece } from "../../../../server-api/index.ts";
import type { ChatReports } from "../../conversation/chat-reports.ts";
import {
  appsOfChat,
  confirmedViewMode,
  firstOf,
  isAppCodeFile,
  newTurn,
  type PaneTab,
  type TurnTracker,
  tabAfterTurn,
  type ViewMode,
  viewModeSetting,
} from "./view-mode.ts";

type Given = {
  apps: readonly Workpiece[];
  metadata: BrimloMetadata;
  chats: ChatReports;
  /** Whether accepted code is there; null until that is known. */
  accepted: boolean | null;
};

/**
 * Which chat and which app are shown, and on which tab: as the address says, as the person chose, or as the agent's work leads.
 * What the person chose during a turn holds until its end.
 */
export function useAppChoice({ apps, metadata, chats, accepted }: Given) {
  const { id } = metadata;
  const { chat: routeChat, w, m } = useSearch({ from: "/workspace/$id" });
  const navigate = useNavigate({ from: "/workspace/$id" });
  const [mode, setMode] = useState<ViewMode>(() => viewModeSetting(id).get());
  const [tab, setTab] = useState<PaneTab>("app");
  const turn = useRef<TurnTracker | null>(null);
  const personPicked = useRef(false);

  const { chatIds, lastChatId, agentActive, activeFile, anyProposed, proposed } = chats;
  // A new app is only in its own chat.
  const lastChat = apps.find((app) => app.id === w)?.chatId ?? lastChatId;
  const place = routeChat ?? lastChat ?? (chatIds && ("all" as const));
  const chatId = typeof place === "number" ? place : null;
  const visible = appsOfChat(apps, chatId);
  const wanted = mode?.mode === "app" ? mode.appId : undefined;
  const selected = firstOf(visible, w, wanted, metadata.defaultBrimloId);
  const hasCode = anyProposed || activeFile !== null || accepted;
  /** One chat, nothing built: the conversation has the whole page. */
  const firstTalk = !hasCode && chatIds?.length === 1 && chatId === chatIds[0] && visible.length <= 1;
  const ready = chatIds !== null && hasCode !== null;
  const paneOpen = ready && apps.length > 0 && (mode?.mode === "app" || (mode === null && !firstTalk));

  // It keeps its place, whoever talks in another one.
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

  // What is remembered is an app that lasts.
  const confirmed = confirmedViewMode(mode, apps, metadata.defaultBrimloId);
  const confirmedId = confirmed?.mode === "app" ? confirmed.appId : undefined;
  const lasts = apps.some((app) => app.id === confirmedId && app.chatId === undefined);
  useEffect(() => {
    if (mode?.mode !== "app" || (confirmed?.mode === "app" && !lasts)) return;
    setMode(confirmed);
    viewModeSetting(id).set(confirmed);
  }, [id, mode?.mode, confirmed?.mode, confirmedId, lasts]);

  // An address that names an app opens it, once.
  const openedFor = useRef<number | null>(null);
  const isThere = w !== undefined && visible.some((app) => app.id === w);
  useEffect(() => {
    if (!isThere || openedFor.current === w) return;
    openedFor.current = w;
    setMode({ mode: "app", appId: w });
  }, [isThere, w]);

  // An app that the agent of this chat has just made opens by itself.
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
      turn.current = newTurn(chatId);
      return;
    }
    const done = turn.current;
    turn.current = null;
    const next = done?.chatId === chatId ? tabAfterTurn(done) : null;
    if (next) setTab(next);
  }, [agentActive, chatId]);
  useEffect(() => {
    if (!activeFile || chatId === null) return;
    const now = turn.current?.chatId === chatId ? turn.current : newTurn(chatId);
    turn.current = { ...now, wroteFile: true, wroteAppCode: now.wroteAppCode || isAppCodeFile(activeFile.filename) };
    if (!now.personChose) setTab("code");
  }, [activeFile, chatId]);
  const writtenApp = visible.find((app) => app.id === activeFile?.workpieceId)?.id;
  useEffect(() => {
    if (writtenApp !== undefined && writtenApp !== selected?.id && !personPicked.current) showApp(writtenApp);
  }, [writtenApp, selected?.id, showApp]);

  /** The person works on this tab: it stays until the agent's turn is over. */
  const keepTab = () => {
    if (turn.current) turn.current.personChose = true;
  };
  const chooseTab = (next: PaneTab) => {
    keepTab();
    setTab(next);
  };
  return {
    chatId,
    /** What stands in place of a chat; null until that is known. */
    chatPlace: typeof place === "number" ? null : place,
    /** The message that a link leads to. */
    focusSequence: routeChat === chatId ? (m ?? null) : null,
    /** The chat whose changes the apps are shown with. */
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
    closePane: () => remember({ mode: "chat" }),
    /** The agent's app is about to be tried out. */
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
