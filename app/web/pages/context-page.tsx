/*
 * Draws a fixed preview list with a "coming soon" panel over it. Nothing is loaded: the rows come
 * from a constant, and only the site's name is read from the server configuration.
 */
import { useDocumentTitle } from "../foundation/document-title.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import { PageBody, PageHead } from "../studio/page-head.tsx";
import { Library, Sparkles } from "../ui/index.ts";

/**
 * Whether `documents` is set decides both icon and subtitle: 12 gives "Collection · 12 documents",
 * and a row without it becomes a skill. The test is for truthiness, so 0 would count as a skill as
 * well. Names serve as React keys and must be unique. The ages are plain text and don't advance.
 */
const SAMPLES = [
  { name: "Company Handbook", documents: 12, changed: "2d ago" },
  { name: "Brand Voice & Style", documents: 5, changed: "1w ago" },
  { name: "API Reference", documents: 28, changed: "1w ago" },
  { name: "Summarize meeting notes", changed: "3d ago" },
  { name: "Sales Playbook", documents: 9, changed: "2w ago" },
  { name: "Draft a customer email", changed: "2w ago" },
];

/** A "coming soon" page with a preview image. */
export function ContextPage() {
  useDocumentTitle("Context & Skills");
  const siteName = useSiteName();
  // `inert` keeps the sample rows from being focused or clicked, and `aria-hidden` keeps them from
  // being read out as real content. The panel must stay outside that list, or its message would be
  // hidden too. The rows give the relative wrapper its height, and the blurred layer is stretched
  // over exactly that area.
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Context & Skills" />
      <PageBody about="Curated collections of knowledge your agents read, plus reusable skills they can apply.">
        <div className="relative">
          <ul inert aria-hidden="true" className="select-none">
            {SAMPLES.map(({ name, documents, changed }) => (
              <li key={name} className="flex items-center gap-3 border-line border-b py-3">
                <span className="ui-tile size-9 flex-none">{documents ? <Library /> : <Sparkles />}</span>
                <span className="min-w-0 flex-1">
                  <span className="block font-medium">{name}</span>
                  <span className="block text-small text-ink-soft">
                    {documents ? `Collection · ${documents} documents` : "Skill · Reusable skill"}
                  </span>
                </span>
                <span className="hidden text-small text-ink-soft lg:block">{changed}</span>
              </li>
            ))}
          </ul>
          <div className="absolute inset-0 bg-ground/55 backdrop-blur-[3px]">
            <div className="mx-auto mt-10 max-w-96 rounded-card border border-line bg-raised p-6 text-center shadow-float">
              <span className="ui-tile mx-auto mb-3">
                <Library />
              </span>
              <h2 className="font-semibold">Context & Skills are coming soon to {siteName}</h2>
              <p className="mt-1 text-ink-soft">
                A preview of how you'll author knowledge collections and skills for your agents to draw on.
              </p>
            </div>
          </div>
        </div>
      </PageBody>
    </div>
  );
}
