import { isRecord } from "../../common/is-record.ts";

/** Result of `page/styling.js`. */
type StylingReport = { checked: number; applied: number; classes: string[] };

/** Returns the page error if the page uses utility classes without their stylesheet, or null. */
export function utilityStylingProblem(report: unknown): string | null {
  if (!isRecord(report) || typeof report.checked !== "number") return null;
  const { checked, applied, classes } = report as StylingReport;
  // A class may repeat a default of the browser, so one unstyled element beside a styled one proves nothing.
  if (checked < 3 || applied > 0) return null;
  const examples = classes
    .slice(0, 5)
    .map((name) => `\`${name}\``)
    .join(", ");
  return `Styling is missing: ${checked} elements use Tailwind-style classes (${examples}), but none of them is styled, so no Tailwind CSS reaches the page. With Tailwind 4 and Vite: \`tailwindcss\` and \`@tailwindcss/vite\` in devDependencies, \`tailwindcss()\` in the plugins of vite.config, and \`@import "tailwindcss";\` at the top of the CSS file the app imports (no tailwind.config.js needed). With Tailwind 3 (\`tailwindcss@3\`): \`@tailwind base; @tailwind components; @tailwind utilities;\` in that CSS file, a tailwind.config.js whose \`content\` covers every file with classes, and a postcss.config.js with tailwindcss and autoprefixer. A plain HTML site has no build step: it links a stylesheet of its own instead of using these classes.`;
}
