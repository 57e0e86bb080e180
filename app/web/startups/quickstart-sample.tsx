/*
 * Shows a sample request with one tab per language and a button that copies the selected sample.
 * The chosen language is the only state, and it drives both the open tab and the copied text.
 * Panels and button build their text with the same function and base URL, so what is copied
 * matches what is on screen.
 */
import { useState } from "react";
import { buildQuickstartSample, QUICKSTART_LANGUAGES, type QuickstartLanguage } from "../../common/startup-quickstart.ts";
import { CopyPill } from "../account/new-api-key.tsx";
import { HighlightedCode } from "../chat/markdown/code-block.tsx";
import { CodeHighlightContext } from "../chat/markdown/code-highlight.tsx";
import { Tab, TabList, TabPanel, Tabs } from "../ui/index.ts";
import "../chat/markdown/markdown.css";

/** A first API request in the selected programming language. */
export function QuickstartSample({ baseUrl, compact = false }: { baseUrl: string; compact?: boolean }) {
  // The tabs report a plain string, which is cast back to the language type below. That holds
  // because the tab values come from the same language list.
  const [language, setLanguage] = useState<QuickstartLanguage>("curl");
  // React leaves out an attribute whose value is undefined, so styles can test for the mere
  // presence of data-compact.
  return (
    <Tabs
      value={language}
      onValueChange={(next) => setLanguage(next as QuickstartLanguage)}
      className="startups-code"
      data-compact={compact ? "" : undefined}
    >
      <div className="flex items-center justify-between gap-2 p-1.5">
        <TabList aria-label="Sample language">
          {QUICKSTART_LANGUAGES.map(({ id, label }) => (
            <Tab key={id} value={id}>
              {label}
            </Tab>
          ))}
        </TabList>
        <CopyPill text={buildQuickstartSample(language, baseUrl)} label="Copy sample" />
      </div>
      <CodeHighlightContext value={true}>
        {QUICKSTART_LANGUAGES.map(({ id, grammar }) => (
          <TabPanel key={id} value={id} asChild>
            <pre>
              <HighlightedCode code={buildQuickstartSample(id, baseUrl)} language={grammar} />
            </pre>
          </TabPanel>
        ))}
      </CodeHighlightContext>
    </Tabs>
  );
}
