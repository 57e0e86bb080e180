import type { Icon } from "../../ui/index.ts";
import { Tab } from "../../ui/index.ts";
import type { TaskPanelTab } from "./panel-tabs.ts";

/** One tab of the panel. In a narrow panel its icon stands for its name. */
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
    <Tab value={tab} aria-label={label} title={label} count={count} onClick={onChoose}>
      <Icon className="@min-[720px]:hidden" />
      <span className="hidden @min-[720px]:inline">{label}</span>
      {working && <span role="img" aria-label="working" className="size-1.5 rounded-full bg-live" />}
    </Tab>
  );
}
