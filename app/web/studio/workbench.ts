import { createContext, useContext } from "react";

/** The side panel, as the studio's frame and top bar need it. */
export type Workbench = {
  open: boolean;
  /** It takes the whole page area, and the page is hidden. */
  expanded: boolean;
  setOpen: (open: boolean) => void;
  toggle: () => void;
  /** Opens a page in a browser tab of the panel; absent while the panel has no browser. */
  addTab?: (kind: "browser", options: { url: string }) => void;
};
export const WorkbenchContext = createContext<Workbench | null>(null);

/** Null where no side panel is offered: its button and its keys are then away too. */
export const useMaybeWorkbench = () => useContext(WorkbenchContext);
