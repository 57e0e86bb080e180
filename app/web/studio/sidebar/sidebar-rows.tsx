import { Link, type LinkProps } from "@tanstack/react-router";
import { type ReactNode, useId, useState } from "react";
import { useStored } from "../../foundation/use-stored.ts";
import { ChevronRight, ContextMenu, Ellipsis, Menu, Row, SectionLabel } from "../../ui/index.ts";
import type { PlacedTask } from "./task-order.ts";

/** A row of the sidebar that leads somewhere. */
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
  /** More about the row, for the pointer that rests on it. */
  title?: string;
  children: ReactNode;
}) {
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

/** A group of rows under its name, which folds them away; this computer remembers it. */
export function SidebarSection({ name, children }: { name: string; children: ReactNode }) {
  const [stored, store] = useStored(`velmo:studio-sidebar-folded:${name}`);
  const folded = stored === "1";
  const rows = useId();
  return (
    <>
      <SectionLabel className="mt-3 p-0">
        <button
          type="button"
          className="studio-section"
          aria-expanded={!folded}
          aria-controls={rows}
          onClick={() => store(folded ? "0" : "1")}
        >
          {name}
          <ChevronRight />
        </button>
      </SectionLabel>
      <div id={rows}>{!folded && children}</div>
    </>
  );
}

/** A row with things to do: from the button at its end, or by a right click anywhere on it. */
export function SidebarRowMenu({ label, items, children }: { label: string; items: ReactNode; children: ReactNode }) {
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

/** A task as the list places it, drawn by whoever keeps it. */
export type TaskRow = PlacedTask & { id: string; row: ReactNode };
