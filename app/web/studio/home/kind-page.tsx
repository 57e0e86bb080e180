/*
 * Turns the kind in the address into either a redirect or a page with a headline, example cards
 * and a composer. The route component settles the redirects first, so the page component gets a
 * kind that exists and has no route of its own. The page owns the seed, a text with a counter that
 * starts from the pending home prompt. A click on a card replaces the seed, and the composer
 * receives it as a prop. The cards keep no state and just report the click.
 */
import { Navigate, useParams } from "@tanstack/react-router";
import { useState } from "react";
import { isDesktop } from "../../foundation/desktop.ts";
import { useDocumentTitle } from "../../foundation/document-title.ts";
import { takePendingHomePrompt } from "../../foundation/pending-prompt.ts";
import { Button } from "../../ui/index.ts";
import { HomeComposer } from "./home-composer.tsx";
import type { ComposerSeed } from "./kind-composer.tsx";
import type { KindExample } from "./kind-examples.ts";
import { findStudioKind, type StudioKind } from "./kinds.ts";
import { RunnerGame } from "./runner-game.tsx";
import { TaskTopBar } from "./task-top-bar.tsx";
import "./home.css";

/** Page of the route `/studio/$kind`. Redirects if the kind has a page elsewhere or isn't available. */
export function StudioKindRoutePage() {
  const kind = findStudioKind(useParams({ from: "/studio/$kind" }).kind);
  // Comes before the check for a route, so without the desktop even a kind with its own route
  // leads home. A known kind passes its formatId along as `format` if it has one; an unknown kind
  // passes nothing. `replace` keeps the redirecting address out of the history, where Back would
  // run into it again.
  if (!kind || !isDesktop()) return <Navigate to="/" search={kind?.formatId ? { format: kind.formatId } : {}} replace />;
  if (kind.route) return <Navigate to={kind.route} replace />;
  // The key makes React build a new page when the address changes from one kind to another.
  // Otherwise the seed and the "Show all" state of the previous kind would remain.
  return <StudioKindPage key={kind.id} kind={kind} />;
}

function StudioKindPage({ kind }: { kind: StudioKind }) {
  useDocumentTitle(kind.label);
  // The initialiser is a function so that the pending prompt is taken when the state is created
  // and not on each render. The nonce makes repeated picks distinguishable: clicking the same card
  // twice gives the same text with nonce 1 and then 2.
  const [seed, setSeed] = useState<ComposerSeed>(() => ({ text: takePendingHomePrompt()?.text ?? "", nonce: 0 }));
  // Doesn't filter the list. The cards stay rendered either way, and this only switches the
  // button's label and the `data-all` attribute, so how many are visible is up to the stylesheet.
  const [showsAll, setShowsAll] = useState(false);
  const { examples, examplesLabel } = kind;
  // The game is the one kind whose headline is handed to RunnerGame as its child; other kinds show
  // it directly, followed by a spacer and a rule. With no examples the whole section is left out,
  // heading and button included.
  return (
    <div className="flex h-full flex-col">
      <TaskTopBar />
      <div className="home-scroll">
        <div className="kind-page">
          {kind.id === "game" ? (
            <RunnerGame>
              <KindHeadline kind={kind} />
            </RunnerGame>
          ) : (
            <>
              <KindHeadline kind={kind} />
              <span className="flex-1" />
              <hr className="border-line" />
            </>
          )}
          {examples.length > 0 && (
            <section aria-labelledby="kind-examples" className="pt-3 pb-5">
              <header className="flex items-center justify-between pb-2">
                <h2 id="kind-examples" className="font-medium">
                  {examplesLabel}
                </h2>
                <Button variant="quiet" size="small" className="-mr-2.5" onClick={() => setShowsAll(!showsAll)}>
                  {showsAll ? "Show less" : "Show all"}
                </Button>
              </header>
              <div className="kind-examples" data-all={showsAll ? "" : undefined}>
                {examples.map((example) => (
                  <ExampleCard
                    key={example.title}
                    example={example}
                    onPick={() => setSeed(({ nonce }) => ({ text: example.prompt, nonce: nonce + 1 }))}
                  />
                ))}
              </div>
            </section>
          )}
        </div>
        <HomeComposer kind={kind} seed={seed} />
      </div>
    </div>
  );
}

function KindHeadline({ kind: { headline, subline } }: { kind: StudioKind }) {
  return (
    <header className="mb-8 text-center text-balance">
      <h1 className="font-serif text-display font-normal tracking-[-0.025em] sm:text-[52px] [@media(max-height:700px)]:text-[34px]">
        {headline}
      </h1>
      <p className="mt-3 text-read text-ink-soft">{subline}</p>
    </header>
  );
}

/**
 * The title may be truncated, so the full prompt is available as the tooltip. The cast is needed
 * because React's style type doesn't accept custom properties such as `--hue`.
 */
function ExampleCard({ example: { title, prompt, hue }, onPick }: { example: KindExample; onPick: () => void }) {
  return (
    <button
      type="button"
      title={prompt}
      className="kind-example"
      style={{ "--hue": hue } as React.CSSProperties}
      onClick={onPick}
    >
      <span className="truncate">{title}</span>
    </button>
  );
}
