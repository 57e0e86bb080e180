import type { Icon } from "../../ui/index.ts";
import { Tab } from "../../ui/index.ts";
import type { TaskPanelTab } from "./panel-tabs.ts";

/** A tab of the side panel. On a narrow panel, only the active tab has a label, and the others have icons. */
export function PanelTabButton({
  tab,
  label,
  Icon,
  count,
  working,
  onChoose,
}: {
  tab: TaskPanelTab;
  label: string;
  Icon: Icon;
  count?: number;
  working?: boolean;
  onChoose: () => void;
}) {
  return (
    <Tab
      value={tab}
      aria-label={count ? `${label} ${count}` : label}
      title={label}
      count={count}
      className="group/tab"
      onClick={onChoose}
    >
      <Icon className="group-aria-selected/tab:hidden @min-[720px]:hidden" />
      <span className="hidden group-aria-selected/tab:inline @min-[720px]:inline">{label}</span>
      {working && <span role="img" aria-label="working" className="size-1.5 rounded-full bg-live" />}
    </Tab>
  );
}
