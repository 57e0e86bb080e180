import { isRecord } from "../../common/is-record.ts";

/** What the page's own script found when it compared elements with copies that lack their utility classes. */
type StylingReport = { checked: number; applied: number; classes: string[] };

/** The page error for utility classes whose stylesheet never reached the page, or null. */
export function utilityStylingProblem(report: unknown): string | null {
  if (!isRecord(report) || typeof report.checked !== "number") return null;
  const { checked, applied, classes } = report as StylingReport;
  // A class can restate what the browser does anyway, so one unstyled element beside a styled one proves nothing.
  if (checked < 3 || applied > 0) return null;
  const examples = classes
    .slice(0, 5)
    .map((name) => `\`${name}\``)
    .join(", ");
  return `Styling is missing: ${checked} elements use Tailwind-style classes (${examples}), but none of them is styled, so no Tailwind CSS reaches the page. With Tailwind 4 and Vite: \`tailwindcss\` and \`@tailwindcss/vite\` in devDependencies, \`tailwindcss()\` in the plugins of vite.config, and \`@import "tailwindcss";\` at the top of the CSS file the app imports (no tailwind.config.js needed). With Tailwind 3 (\`tailwindcss@3\`): \`@tailwind base; @tailwind components; @tailwind utilities;\` in that CSS file, a tailwind.config.js whose \`content\` covers every file with classes, and a postcss.config.js with tailwindcss and autoprefixer. A plain HTML site has no build step: it links a stylesheet of its own instead of using these classes.`;
}
