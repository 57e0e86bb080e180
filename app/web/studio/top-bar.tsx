import { useNavigate } from "@tanstack/react-router";
import { type CSSProperties, type ReactNode, useEffect } from "react";
import { formatCredits, planLabel } from "../billing/plan.ts";
import { AnnouncementBanner } from "../foundation/announcement-banner.tsx";
import { useTrafficLightInset } from "../foundation/desktop.ts";
import { Button, ChevronDown, Globe, Menu, MenuRadioGroup, Tooltip, Zap } from "../ui/index.ts";
import { OpenSidebarButton } from "./sidebar/open-sidebar-button.tsx";
import { useStudio } from "./studio-context.tsx";
import { OpenSidePanelButton } from "./workbench/open-side-panel-button.tsx";

/**
 * Top bar of a studio page, 48 px high; taller on phones if necessary. By default it shows the model menu at the left and the plan at the
 * right. Set `ownPanel` if the page has its own side panel, opened by a button in `right`: the button for the window's side panel then gets
 * another icon.
 */
export function StudioTopBar({ left, right, ownPanel = false }: { left?: ReactNode; right?: ReactNode; ownPanel?: boolean }) {
  const { sidebarCollapsed, registerTopBar } = useStudio();
  const inset = useTrafficLightInset();
  useEffect(registerTopBar, [registerTopBar]);
  return (
    <div className="@container flex-none">
      <header
        className="page-head window-drag flex min-h-12 items-center gap-2 pr-3 pl-(--head-left) max-sm:flex-wrap max-sm:py-2"
        style={{ "--head-left": !sidebarCollapsed ? "24px" : inset ? "78px" : "12px", "--head-right": "12px" } as CSSProperties}
      >
        {sidebarCollapsed && <OpenSidebarButton />}
        {left ?? <StudioModelPicker />}
        <div className="flex min-w-0 flex-1 justify-center">
          <AnnouncementBanner className="min-w-0 px-2" />
        </div>
        {right ?? <StudioPlanChip />}
        <OpenSidePanelButton icon={ownPanel ? <Globe /> : undefined} />
      </header>
    </div>
  );
}

/** `fixed` disables the menu where the selected model isn't used. */
export function StudioModelPicker({ fixed = false }: { fixed?: boolean }) {
  const { guest, models, selectedModel, setSelectedModel } = useStudio();
  const name = (!fixed && models.find(({ id }) => id === selectedModel)?.name) || "Velmo";
  if (guest || fixed || !models.length) return <span className="px-1.5 font-semibold">{name}</span>;
  return (
    <ModelMenu
      value={selectedModel}
      onChange={setSelectedModel}
      trigger={
        <Button variant="quiet" size="small" className="-ml-1 px-2 font-semibold text-ink">
          {name}
          <ChevronDown className="size-3.5" />
        </Button>
      }
    />
  );
}

type ModelMenuProps = { value: string | null; onChange: (id: string) => void; trigger: ReactNode };
/** Menu with all models. */
export function ModelMenu({ value, onChange, trigger }: ModelMenuProps) {
  const { models } = useStudio();
  return (
    <Menu className="min-w-55" trigger={trigger}>
      <MenuRadioGroup
        value={value ?? ""}
        options={models.map(({ id, name }) => ({ value: id, label: name }))}
        onChange={onChange}
      />
    </Menu>
  );
}

/** The person's plan and remaining allowance. Hidden if the deployment has no billing. */
export function StudioPlanChip() {
  const { guest, billing } = useStudio();
  const navigate = useNavigate();
  if (guest || !billing?.enabled) return null;
  const openBilling = () => void navigate({ to: "/profile", hash: "billing" });
  return (
    <>
      <div className="flex h-7 items-center overflow-hidden rounded-control border border-line-strong font-medium">
        <span className="px-2.5 text-ink-soft">{planLabel(billing.plan)}</span>
        {billing.plan !== "studio" && (
          <button
            type="button"
            onClick={openBilling}
            className="h-full border-l border-line-strong px-2.5 hover:bg-tint focus-visible:-outline-offset-2"
          >
            Upgrade
          </button>
        )}
      </div>
      <Tooltip label="Credits remaining">
        <Button variant="quiet" size="small" className="gap-1 px-2 tabular-nums" onClick={openBilling}>
          <Zap className="size-3.5" />
          {formatCredits(billing.creditsRemaining)}
        </Button>
      </Tooltip>
    </>
  );
}
