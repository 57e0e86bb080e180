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
  /** No one is signed in. Features that need an account open the sign-in dialog instead. */
  guest: boolean;
  /** Models with the studio's display names. Empty while loading. */
  models: Model[];
  selectedModel: string | null;
  /**
   * Returns the selected model. If there is none, requests the list of models: a provider may have been added since. Use it for sending: a
   * message without a model gets no answer.
   */
  modelForMessage: () => Promise<string | null>;
  /** Selects a model and stores the choice. */
  setSelectedModel: (id: string) => void;
  /** Null while loading and if the request failed. */
  billing: BillingStatus | null;
  /** The sidebar isn't shown next to the page: it is hidden, or the window is too narrow. */
  sidebarCollapsed: boolean;
  /** Shows or hides the sidebar. In a narrow window it opens above the page. */
  toggleSidebar: () => void;
  /** The sidebar is open above the page. */
  sidebarOver: boolean;
  /** Called by the shell when the window becomes too narrow for the sidebar, or wide enough again. */
  setSidebarFolds: (folds: boolean) => void;
  sidebarWidth: number;
  /** Pass false for `persist` during a drag, so that the width isn't stored. */
  setSidebarWidth: (width: number, persist?: boolean) => void;
  /** The page has its own top bar, which includes the button that opens a hidden sidebar. */
  hasTopBar: boolean;
  /** Called by a page's top bar when it mounts. Returns the cleanup function. */
  registerTopBar: () => () => void;
};
const NO_MODELS: Model[] = [];

const StudioContext = createContext<Studio | null>(null);

/** State shared by the studio's shell and its pages. Null outside the studio. */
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

  const setSelectedModel = useCallback((id: string) => {
    select(id);
    saveSelectedAgentId(id);
  }, []);
  const modelForMessage = useCallback(async () => {
    if (selectedModel || !api) return selectedModel;
    return loadSelectedAgentId(await modelList.wait(api, []));
  }, [api, selectedModel]);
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
  // Memoized by its values, because every page reads this context.
  const shared = useMemo(() => studio, Object.values(studio));
  return <StudioContext value={shared}>{children}</StudioContext>;
}
