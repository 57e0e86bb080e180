/*
 * Shows a headline, the message box and a row of format buttons. The selection isn't held in
 * state: it is looked up from the `format` prop, and headline, question, message box and pressed
 * button all follow from that lookup. Choosing a button only navigates.
 */
import { useNavigate } from "@tanstack/react-router";
import type { OutputFormat } from "../../../../server-api/index.ts";
import { outputFormatIcon } from "../../foundation/output-format-icons.ts";
import { useSiteName } from "../../foundation/server-config.tsx";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { outputFormatStart, useOutputFormats, useStarterFormats } from "../../foundation/use-output-formats.ts";
import { Button } from "../../ui/index.ts";
import { StudioKindComposer } from "./kind-composer.tsx";
import { kindOfFormat } from "./kinds.ts";
import { useHomeSeed } from "./studio-home.tsx";
import "./home.css";

/** Home page in a browser: message box and output formats. */
export function WebHome({ prompt, format }: { prompt?: string; format?: string }) {
  const { authenticatedApi } = useAuthenticatedApi();
  // The hook keeps the seed in its own state, so the text remains after the prompt has been
  // removed from the URL.
  const initialDraft = useHomeSeed(prompt);
  const formats = useStarterFormats(authenticatedApi);
  // If the deployment has no output formats, use the studio's built-in kinds.
  const usesBuiltInKinds = !useOutputFormats(authenticatedApi).length;
  // An id that isn't among the starter formats selects nothing: the headline is then the site
  // name, the question is left out, and the message box gets neither kind nor format id.
  const selected = formats.find(({ blueprintId }) => blueprintId === format);
  const siteName = useSiteName();
  const navigate = useNavigate();
  return (
    <div className="mx-auto flex min-h-full w-[min(720px,100%-32px)] flex-col justify-center gap-6 py-8">
      <div className="text-center">
        <h1 className="font-serif text-display">{selected?.output.plural ?? siteName}</h1>
        {selected && <p className="mt-1 text-ink-soft">What should this {selected.output.noun} be for?</p>}
      </div>
      <div>
        <StudioKindComposer
          kind={usesBuiltInKinds && selected ? kindOfFormat(selected.blueprintId) : undefined}
          formatId={selected?.blueprintId}
          hasModelMenu
          seed={initialDraft}
        />
      </div>
      <OutputFormatChips
        formats={formats}
        selectedId={selected?.blueprintId}
        onSelect={(chosen) => void navigate(outputFormatStart(chosen))}
      />
    </div>
  );
}

function OutputFormatChips({
  formats,
  selectedId,
  onSelect,
}: {
  formats: readonly OutputFormat[];
  selectedId: string | undefined;
  onSelect: (format: OutputFormat) => void;
}) {
  // Without this, screen readers could meet a labelled list with no entries.
  if (!formats.length) return null;
  return (
    <ul aria-label="Output formats" className="flex flex-wrap justify-center gap-2">
      {formats.map((format) => {
        const { icon, plural } = format.output;
        // The variable needs a capital letter, because JSX treats lower-case tags as HTML
        // elements.
        const Icon = outputFormatIcon(icon);
        // Sets both the look and `aria-pressed`, so they can't disagree. Clicking the selected
        // button calls `onSelect` again and doesn't clear the choice.
        const selected = format.blueprintId === selectedId;
        return (
          <li key={format.blueprintId}>
            <Button variant={selected ? "primary" : "secondary"} aria-pressed={selected} onClick={() => onSelect(format)}>
              <Icon />
              {plural}
            </Button>
          </li>
        );
      })}
    </ul>
  );
}
