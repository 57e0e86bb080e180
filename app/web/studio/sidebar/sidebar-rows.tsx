/*
 * Provides the building blocks that the sidebar's pages, projects and tasks share: a link row, a
 * collapsible group and a row with options. `FoldingSection` holds no state and reports each
 * toggle to its owner; `SidebarSection` is such an owner and keeps the state in a setting.
 * `SidebarRowMenu` wraps a row, usually a `SidebarLink`, and offers the same items in two menus.
 */
import { Link, type LinkProps } from "@tanstack/react-router";
import { type ReactNode, useId, useState } from "react";
import { defineSetting, oneOf, useSetting } from "../../foundation/setting.ts";
import { ChevronRight, ContextMenu, Count, Ellipsis, Menu, Row, SectionLabel } from "../../ui/index.ts";
import type { PlacedTask } from "./task-order.ts";

/** Sidebar row with a link. */
export function SidebarLink({
  icon,
  active,
  trailing,
  children,
  ...link
}: Pick<LinkProps, "to" | "params"> & {
  icon: ReactNode;
  active: boolean;
  trailing?: ReactNode;
  /** Tooltip of the row. */
  title?: string;
  children: ReactNode;
}) {
  // `asChild` lets the link itself take the row's look, without an extra element around it.
  // `aria-current` tells assistive technology what `selected` shows visually.
  return (
    <Row asChild selected={active}>
      <Link {...link} aria-current={active ? "page" : undefined}>
        {icon}
        <span className="ui-row-label" dir="auto">
          {children}
        </span>
        {trailing}
      </Link>
    </Row>
  );
}

type FoldingProps = {
  name: string;
  icon?: ReactNode;
  count?: number;
  folded: boolean;
  onFold: (folded: boolean) => void;
  children: ReactNode;
};

/** Group of rows that can be collapsed. */
export function FoldingSection({ name, icon, count, folded, onFold, children }: FoldingProps) {
  // Ties the button to the container below. The container stays in the page while folded, so
  // `aria-controls` keeps a target, but the children are unmounted and lose their local state.
  const rows = useId();
  return (
    <>
      <SectionLabel className="mt-3 p-0">
        <button
          type="button"
          className="studio-section"
          aria-expanded={!folded}
          aria-controls={rows}
          onClick={() => onFold(!folded)}
        >
          {icon}
          {name}
          {count !== undefined && <Count>{count}</Count>}
          <ChevronRight />
        </button>
      </SectionLabel>
      <div id={rows}>{!folded && children}</div>
    </>
  );
}

/** Collapsible group whose state is stored on this computer. */
export function SidebarSection({ name, children }: { name: string; children: ReactNode }) {
  // The initializer creates the setting once per mounted section instead of on each render. The
  // key is thus fixed by the first `name`, and since that is also the visible heading, changing
  // the heading text abandons the stored state.
  const [setting] = useState(() => defineSetting(`velmo:studio-sidebar-folded:${name}`, oneOf("0", "1")));
  // Only "1" means folded, so a section without a stored value starts open.
  const [stored, store] = useSetting(setting);
  return (
    <FoldingSection name={name} folded={stored === "1"} onFold={(folded) => store(folded ? "1" : "0")}>
      {children}
    </FoldingSection>
  );
}

/** Row with a menu, opened by the button at its end or by a right-click. */
export function SidebarRowMenu({ label, items, children }: { label: string; items: ReactNode; children: ReactNode }) {
  // Controlled here so that `data-open` can mark the row while the button's menu is open. The
  // right-click menu doesn't change it.
  const [open, setOpen] = useState(false);
  return (
    <ContextMenu items={items}>
      <div className="studio-row" data-open={open ? "" : undefined}>
        {children}
        <Menu
          open={open}
          onOpenChange={setOpen}
          trigger={
            <button type="button" aria-label={label} title="Options" className="studio-row-options">
              <Ellipsis />
            </button>
          }
        >
          {items}
        </Menu>
      </div>
    </ContextMenu>
  );
}

/** Task row with the data for its position in the list. */
export type TaskRow = PlacedTask & { id: string; row: ReactNode };
