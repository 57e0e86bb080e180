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
import type { ComposerSeed, FilesSeed } from "./kind-composer.tsx";
import { KindPickerDialog } from "./kind-picker.tsx";
import { type KindPicker, kindOfFormat } from "./kinds.ts";
import { goOnWithLeftTask } from "./new-task-draft.ts";
import { TaskTopBar } from "./task-top-bar.tsx";
import "./home.css";

/** Where every task begins. `prompt` and `format` are what a link to the home asks for. */
export function StudioHome({ prompt, format }: { prompt?: string; format?: string }) {
  const kind = format === undefined ? undefined : kindOfFormat(format);
  return kind ? <ToKindPage kind={kind.id} prompt={prompt} /> : <HomeFront prompt={prompt} format={format} />;
}

/** A link that names what to make is meant for that kind's page, and so is its text. */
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
  const [files, setFiles] = useState<FilesSeed>();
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
                <LocalFileDropZone onFiles={(files) => setFiles((before) => ({ files, nonce: (before?.nonce ?? 0) + 1 }))} />
              </div>
            </>
          )}
        </div>
        <HomeComposer formatId={format} seed={seed} filesSeed={files} />
      </div>
    </div>
  );
}

/** What the message box begins with: a link's text, else what the person typed before they signed in or in a window that is gone. */
export function useHomeSeed(prompt: string | undefined): ComposerSeed {
  const { history } = useRouter();
  const [seed, setSeed] = useState<ComposerSeed>({ text: "", nonce: 0 });
  useEffect(() => {
    const text = prompt ?? takePendingHomePrompt()?.text;
    if (!text) {
      // Who comes from another page begins something new.
      if (history.canGoBack()) return;
      void goOnWithLeftTask().then((page) => page && page !== window.location.pathname && history.replace(page));
      return;
    }
    setSeed(({ nonce }) => ({ text, nonce: nonce + 1 }));
    // The address no longer asks for it: coming back to the home doesn't write it again.
    const { pathname, searchParams } = new URL(window.location.href);
    searchParams.delete("prompt");
    if (prompt) history.replace(searchParams.size ? `${pathname}?${searchParams}` : pathname);
  }, [prompt, history]);
  return seed;
}
