import type { Workpiece } from "../../../../server-api/index.ts";
import { OUTPUT_FORMAT_ICONS } from "../../foundation/output-format-icons.ts";
import { AppWindow, type Icon } from "../../ui/index.ts";

/** The sign of what an app is: a document, a sheet, a site … */
export function AppIcon({ app, className = "" }: { app: Workpiece; className?: string }) {
  const icons: Partial<Record<string, Icon>> = OUTPUT_FORMAT_ICONS;
  const Sign = icons[app.output?.icon ?? ""] ?? AppWindow;
  return <Sign className={`size-4 flex-none ${className}`} />;
}
