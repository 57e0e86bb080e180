import { Link, type LinkProps } from "@tanstack/react-router";
import { type ReactNode, useState } from "react";
import { ContextMenu, Ellipsis, Menu, Row } from "../ui/index.ts";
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
        <span className="ui-row-label">{children}</span>
        {trailing}
      </Link>
    </Row>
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
