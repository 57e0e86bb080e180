import {
  AppWindow,
  Building2,
  ChartColumn,
  FileText,
  Globe,
  type Icon,
  ImageIcon,
  ListChecks,
  NotebookText,
  Presentation,
  SquareKanban,
  Table2,
  Video,
  Workflow,
} from "../ui/index.ts";

export const OUTPUT_FORMAT_ICON_NAMES = [
  "fileText",
  "gridNine",
  "presentation",
  "appWindow",
  "flowArrow",
  "kanban",
  "chartBar",
  "table",
  "notebook",
  "listChecks",
  "image",
  "video",
  "buildings",
] as const;

/** Icon of published websites. No format may choose it. */
export const WEBSITE_ICON = "globe";

const OUTPUT_FORMAT_ICONS: Record<(typeof OUTPUT_FORMAT_ICON_NAMES)[number] | typeof WEBSITE_ICON, Icon> = {
  [WEBSITE_ICON]: Globe,
  fileText: FileText,
  gridNine: Table2,
  presentation: Presentation,
  appWindow: AppWindow,
  flowArrow: Workflow,
  kanban: SquareKanban,
  chartBar: ChartColumn,
  table: Table2,
  notebook: NotebookText,
  listChecks: ListChecks,
  image: ImageIcon,
  video: Video,
  buildings: Building2,
};

/** Returns the icon of an output format by the name that the server uses. Unknown names get the app icon. */
export const outputFormatIcon = (name = ""): Icon =>
  Object.hasOwn(OUTPUT_FORMAT_ICONS, name) ? OUTPUT_FORMAT_ICONS[name as keyof typeof OUTPUT_FORMAT_ICONS] : AppWindow;
