import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useState } from "react";
import type { BillingStatus, Model } from "../../../server-api/index.ts";
import { billingStatus } from "../billing/billing-data.ts";
import {
  clampSidebarWidth,
  LAYOUT_RESET_EVENT,
  SIDEBAR_DEFAULT_WIDTH,
  sidebarCollapsedSetting,
  sidebarWidthSetting,
} from "../foundation/layout-sizes.ts";
import { useQuery } from "../foundation/query-cache.ts";
import { loadSelectedAgentId, modelList, saveSelectedAgentId, withAgentDisplayNames } from "../foundation/selected-model.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";

export type Studio = {
  /** Nobody is signed in: what needs an account offers to sign in instead. */
  guest: boolean;
  /** By the names that the studio shows; empty until the server has told them. */
  models: Model[];
  selectedModel: string | null;
  /** The same for a message that goes out, which would stay without an answer: waits until the server has told the models. */
  modelForMessage: () => Promise<string | null>;
  /** Chooses the model and remembers it; null for none. */
  setSelectedModel: (id: string | null) => void;
  /** Null until it is known, and when the server can't tell. */
  billing: BillingStatus | null;
  /** It doesn't stand beside the page: the person hid it, or the window has no room for it. */
  sidebarCollapsed: boolean;
  /** Shows or hides it; without room beside the page it lies over it. */
  toggleSidebar: () => void;
  /** It lies over the page. */
  sidebarOver: boolean;
  /** Called by the frame when the room for it comes or goes. */
  setSidebarFolds: (folds: boolean) => void;
  sidebarWidth: number;
  /** `persist` remembers the width; leave it out while it is still being dragged. */
  setSidebarWidth: (width: number, persist?: boolean) => void;
  /** The page draws a header of its own, with the way back to a hidden sidebar. */
  hasTopBar: boolean;
  /** Called by such a header when it appears; call the answer when it goes. */
  registerTopBar: () => () => void;
};
const NO_MODELS: Model[] = [];

const StudioContext = createContext<Studio | null>(null);

/** What the studio's frame and its pages know together; null outside the frame. */
export const useMaybeStudio = () => useContext(StudioContext);
export function useStudio(): Studio {
  const studio = useMaybeStudio();
  if (!studio) throw new Error("useStudio must be used inside StudioProvider");
  return studio;
}

export function StudioProvider({ children }: { children: ReactNode }) {
  const api = useMaybeAuthenticatedApi()?.authenticatedApi ?? null;
  const { value: known } = useQuery(modelList, api);
  const models = useMemo(() => (known ? withAgentDisplayNames(known) : NO_MODELS), [known]);
  const [selectedModel, select] = useState<string | null>(null);
  const { value: billing = null } = useQuery(billingStatus, api);
  const [hidden, setHidden] = useState(() => sidebarCollapsedSetting.get() === "1");
  const [folds, setFolds] = useState(false);
  const [sidebarOver, setOver] = useState(false);
  const [sidebarWidth, setWidth] = useState(() => clampSidebarWidth(sidebarWidthSetting.get() ?? Number.NaN));
  const [topBars, setTopBars] = useState(0);

  useEffect(() => {
    if (models !== NO_MODELS) select(loadSelectedAgentId(models));
  }, [models]);

  useEffect(() => {
    const reset = () => {
      setHidden(false);
      setWidth(SIDEBAR_DEFAULT_WIDTH);
    };
    window.addEventListener(LAYOUT_RESET_EVENT, reset);
    return () => window.removeEventListener(LAYOUT_RESET_EVENT, reset);
  }, []);

  const setSelectedModel = useCallback((id: string | null) => {
    select(id);
    saveSelectedAgentId(id);
  }, []);
  const modelForMessage = useCallback(async () => {
    if (models !== NO_MODELS || !api) return selectedModel;
    return loadSelectedAgentId(await modelList.wait(api, []));
  }, [api, models, selectedModel]);
  const toggleSidebar = useCallback(() => {
    if (folds) return setOver((over) => !over);
    setHidden(!hidden);
    sidebarCollapsedSetting.set(hidden ? "0" : "1");
  }, [hidden, folds]);
  const setSidebarFolds = useCallback((next: boolean) => {
    setFolds(next);
    setOver(false);
  }, []);
  const setSidebarWidth = useCallback((width: number, persist = false) => {
    const next = clampSidebarWidth(width);
    setWidth(next);
    if (persist) sidebarWidthSetting.set(next);
  }, []);
  const registerTopBar = useCallback(() => {
    setTopBars((count) => count + 1);
    return () => setTopBars((count) => count - 1);
  }, []);

  const studio: Studio = {
    guest: api === null,
    models,
    selectedModel,
    modelForMessage,
    setSelectedModel,
    billing,
    sidebarCollapsed: hidden || folds,
    toggleSidebar,
    sidebarOver,
    setSidebarFolds,
    sidebarWidth,
    setSidebarWidth,
    hasTopBar: topBars > 0,
    registerTopBar,
  };
  // The same object until something in it changes: every page reads it.
  const shared = useMemo(() => studio, Object.values(studio));
  return <StudioContext value={shared}>{children}</StudioContext>;
}
