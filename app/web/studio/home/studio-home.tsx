import { useNavigate, useRouter } from "@tanstack/react-router";
import { useCallback, useEffect, useRef, useState } from "react";
import { savePendingHomePrompt, takePendingHomePrompt } from "../../foundation/pending-prompt.ts";
import { Hammer, Shapes } from "../../ui/index.ts";
import {
  BuildCardArt,
  CreateCardArt,
  CreateVideoCard,
  LocalFileDropZone,
  StudioBrandMark,
  StudioHomeCard,
} from "./home-cards.tsx";
import { HomeComposer } from "./home-composer.tsx";
import type { ComposerSeed } from "./kind-composer.tsx";
import { KindPickerDialog } from "./kind-picker.tsx";
import { type KindPicker, kindOfFormat } from "./kinds.ts";
import { restoreLeftDraft } from "./new-task-draft.ts";
import { TaskTopBar } from "./task-top-bar.tsx";
import "./home.css";

/** Home page of the desktop studio. `prompt` and `format` come from the URL. */
export function StudioHome({ prompt, format }: { prompt?: string; format?: string }) {
  const kind = format === undefined ? undefined : kindOfFormat(format);
  return kind ? <ToKindPage kind={kind.id} prompt={prompt} /> : <HomeFront prompt={prompt} format={format} />;
}

/** Redirects links with an output format to the page of its kind, together with the prompt. */
function ToKindPage({ kind, prompt }: { kind: string; prompt?: string }) {
  const navigate = useNavigate();
  useEffect(() => {
    if (prompt) savePendingHomePrompt(prompt);
    void navigate({ to: "/studio/$kind", params: { kind }, replace: true });
  }, [kind, prompt, navigate]);
  return null;
}

function HomeFront({ prompt, format }: { prompt?: string; format?: string }) {
  const seed = useHomeSeed(prompt);
  const [picker, setPicker] = useState<KindPicker | null>(null);
  const lastPicker = useRef<KindPicker>(null);
  const openPicker = (next: KindPicker) => {
    lastPicker.current = next;
    setPicker(next);
  };
  const closePicker = useCallback(() => setPicker(null), []);
  const [files, setFiles] = useState<readonly File[]>();
  return (
    <div className="flex h-full flex-col">
      <TaskTopBar />
      <div className="home-scroll">
        <div className="home-front">
          {picker ? (
            <KindPickerDialog picker={picker} onClose={closePicker} />
          ) : (
            <>
              <div className="mb-8 flex items-center justify-between gap-4">
                <StudioBrandMark />
                <CreateVideoCard />
              </div>
              <div className="home-cards">
                <StudioHomeCard
                  icon={<Hammer />}
                  title="Build"
                  subtitle="Websites, apps, and games"
                  art={<BuildCardArt />}
                  autoFocus={lastPicker.current === "build"}
                  onClick={() => openPicker("build")}
                />
                <StudioHomeCard
                  icon={<Shapes />}
                  title="Create"
                  subtitle="Slides, images, and videos"
                  art={<CreateCardArt />}
                  autoFocus={lastPicker.current === "create"}
                  onClick={() => openPicker("create")}
                />
                <LocalFileDropZone onFiles={setFiles} />
              </div>
            </>
          )}
        </div>
        <HomeComposer formatId={format} seed={seed} files={files} />
      </div>
    </div>
  );
}

/**
 * Returns the initial text of the message box: the prompt from the URL, otherwise the text typed before signing in or in a closed window.
 */
export function useHomeSeed(prompt: string | undefined): ComposerSeed {
  const { history } = useRouter();
  const [seed, setSeed] = useState<ComposerSeed>({ text: "", nonce: 0 });
  useEffect(() => {
    const text = prompt ?? takePendingHomePrompt()?.text;
    if (!text) {
      // Only restore a draft in a new window, not after navigating from another page.
      if (history.canGoBack()) return;
      void restoreLeftDraft().then((page) => page && page !== window.location.pathname && history.replace(page));
      return;
    }
    setSeed(({ nonce }) => ({ text, nonce: nonce + 1 }));
    // Remove the prompt from the URL, so that returning to the home page doesn't insert it again.
    const { pathname, searchParams } = new URL(window.location.href);
    searchParams.delete("prompt");
    if (prompt) history.replace(searchParams.size ? `${pathname}?${searchParams}` : pathname);
  }, [prompt, history]);
  return seed;
}
