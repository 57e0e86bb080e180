import type { Icon } from "../../ui/index.ts";
import { Tab } from "../../ui/index.ts";
import type { TaskPanelTab } from "./panel-tabs.ts";

/** One tab of the panel. In a narrow panel only the open one has its name, and an icon stands for each of the others. */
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
      aria-label={label}
      title={label}
      count={count}
      // In the window as it opens, five names with a number and a mark just fit.
      className="group/tab @min-[440px]:@max-[560px]:px-[5px]!"
      onClick={onChoose}
    >
      <Icon className="group-aria-selected/tab:hidden @min-[440px]:hidden" />
      <span className="hidden group-aria-selected/tab:inline @min-[440px]:inline">{label}</span>
      {working && <span role="img" aria-label="working" className="size-1.5 rounded-full bg-live" />}
    </Tab>
  );
}
