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
      aria-label={label}
      title={label}
      count={count}
      // Sized so that five labels, a count and a status dot fit at the default window size.
      className="group/tab @min-[440px]:@max-[560px]:px-[5px]!"
      onClick={onChoose}
    >
      <Icon className="group-aria-selected/tab:hidden @min-[440px]:hidden" />
      <span className="hidden group-aria-selected/tab:inline @min-[440px]:inline">{label}</span>
      {working && <span role="img" aria-label="working" className="size-1.5 rounded-full bg-live" />}
    </Tab>
  );
}
