import type { Workpiece } from "../../../../server-api/index.ts";
import { outputFormatIcon } from "../../foundation/output-format-icons.ts";

/** Icon for the app's type, such as document, sheet or site. */
export function AppIcon({ app, className = "" }: { app: Workpiece; className?: string }) {
  const Sign = outputFormatIcon(app.output?.icon);
  return <Sign className={`size-4 flex-none ${className}`} />;
}
