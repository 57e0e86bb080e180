import { createContext, useContext } from "react";

/** The side panel, as the studio's frame and top bar need it. */
export type Workbench = {
  open: boolean;
  /** It takes the whole page area, and the page is hidden. */
  expanded: boolean;
  setOpen: (open: boolean) => void;
  toggle: () => void;
};
export const WorkbenchContext = createContext<Workbench | null>(null);

/** Null where no side panel is offered: its button and its keys are then away too. */
export const useMaybeWorkbench = () => useContext(WorkbenchContext);
