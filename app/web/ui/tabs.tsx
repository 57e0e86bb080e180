import { Tabs as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { Count } from "./status.tsx";

/** Views of one thing, side by side: `Tabs` around a `TabList` of `Tab`s and one `TabPanel` for each. */
export const Tabs = Primitive.Root;

export function TabList({ className = "", ...props }: ComponentProps<typeof Primitive.List>) {
  return <Primitive.List {...props} className={`ui-tabs ${className}`} />;
}

export function Tab({
  count,
  children,
  className = "",
  ...props
}: ComponentProps<typeof Primitive.Trigger> & { count?: number }) {
  return (
    <Primitive.Trigger {...props} className={`ui-tab ${className}`}>
      {children}
      {!!count && <Count>{count}</Count>}
    </Primitive.Trigger>
  );
}

export function TabPanel({ className = "", ...props }: ComponentProps<typeof Primitive.Content>) {
  return <Primitive.Content {...props} className={`min-h-0 outline-none ${className}`} />;
}
