/*
 * Leads a new person through two panels that lie side by side: a form for the name and picture,
 * and an introduction. Moving between them only changes `step`, which slides the panels and makes
 * the hidden one inert, so typed values survive going back. Nothing is sent to the server until
 * the last button runs `finish`, which saves the name, picture and preferred model in turn and
 * only then marks the onboarding as complete. `AvatarButton` hands over the prepared picture and
 * keeps the preview to itself.
 */
import { type DragEvent, useEffect, useId, useRef, useState } from "react";
import { invalidateAvatar, prepareAvatarImage } from "../foundation/avatars.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { SiteLogo } from "../foundation/look/site-logo.tsx";
import { saveSelectedAgentId } from "../foundation/selected-model.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import {
  ArrowRight,
  addToast,
  Button,
  Camera,
  Field,
  type Icon,
  Plug,
  SingleFileInput,
  Sparkles,
  Spinner,
  TextInput,
  Users,
} from "../ui/index.ts";

/**
 * Drives the progress bar and the test for the last step, but adds no panel by itself. The panels
 * are written out in the markup, and the form's submit handler goes to step 1 directly, so a
 * further step needs changes in both places.
 */
export const ONBOARDING_STEP_COUNT = 2;

/**
 * The array's order is the order of appearance. `title` is also the React key, so titles must
 * differ. `tone` holds complete class names, because Tailwind finds classes by scanning the source
 * text.
 */
export const ONBOARDING_CARDS: { title: string; text: string; icon: Icon; tone: string }[] = [
  {
    title: "Build apps or just chat",
    text: "Create full web apps, or keep it simple with agent-only conversations. Your call.",
    icon: Sparkles,
    tone: "bg-warn-tint text-warn",
  },
  {
    title: "Collaborate in real time",
    text: "Share a workspace with teammates and work on it together, live.",
    icon: Users,
    tone: "bg-live-tint text-live",
  },
  {
    title: "AI meets your tools",
    text: "Have AI review a Google Doc, summarize Slack threads, triage Jira tickets, and more.",
    icon: Plug,
    tone: "bg-good-tint text-good",
  },
];

/** Asks a new person for a name and picture and introduces the product. `onComplete` is called after everything is saved. */
export function OnboardingSetup({ onComplete }: { onComplete: () => void }) {
  const { authenticatedApi, currentUser, reloadUser } = useAuthenticatedApi();
  const siteName = useSiteName();
  useDocumentTitle("Setup");
  // Connects the Next button in the footer with the form, which it lies outside of. The button and
  // the Enter key therefore take the same submit path.
  const form = useId();
  const [step, setStep] = useState(0);
  const firstField = useRef<HTMLInputElement>(null);
  // Null until the person types, so the field follows `startingName` if the account's data arrives
  // later. An emptied field is an empty string, which `??` keeps, so the old name doesn't jump
  // back during editing.
  const [typedName, setName] = useState<string | null>(null);
  const [avatar, setAvatar] = useState<Uint8Array | null>(null);
  const [finishing, setFinishing] = useState(false);
  const startingName = currentUser?.name ?? "";
  const name = typedName ?? startingName;
  // Select the generated name, so that typing replaces it.
  useEffect(() => {
    if (step === 0) firstField.current?.select();
  }, [step, startingName]);

  // The server calls run one after another. If one fails, except `listModels`, the rest are
  // skipped and the person can try again; that attempt starts from the top and sends a changed
  // name and the picture once more.
  async function finish() {
    setFinishing(true);
    try {
      const chosen = name.trim();
      // An empty name leaves the current one in place, and an unchanged one isn't sent. With "Ada"
      // as the starting name, " Ada " is trimmed and skipped.
      if (chosen && chosen !== startingName) await authenticatedApi.setOwnDisplayName(chosen);
      if (avatar) {
        await authenticatedApi.setAvatar(avatar);
        // Comes after the upload, because a picture fetched again before it would still be the old
        // one.
        if (currentUser?.id) invalidateAvatar(currentUser.id);
      }
      // Failing to load the models must not block the onboarding, so this call has its own handler
      // and continues with an empty list.
      const models = await authenticatedApi.listModels().catch((error: unknown) => {
        console.error("Failed to load models during onboarding finish:", error);
        return [];
      });
      // The first model in the list becomes the preferred one. With an empty list, null is still
      // sent to the server, but the locally saved selection isn't touched.
      const preferred = models[0]?.id ?? null;
      await authenticatedApi.setPreferredModel(preferred);
      if (preferred) saveSelectedAgentId(preferred);
      await authenticatedApi.completeOnboarding();
      reloadUser();
      onComplete();
    } catch (error) {
      console.error("Failed to complete onboarding:", error);
      addToast({ title: "Something went wrong. Please try again.", variant: "error" });
      // Reset only after a failure. On success, the button stays busy, so `finish` can't be
      // started again while `onComplete` takes over.
      setFinishing(false);
    }
  }

  const last = step === ONBOARDING_STEP_COUNT - 1;
  return (
    <main className="onboarding h-full overflow-auto">
      <div className="mx-auto grid min-h-full w-full max-w-lg content-center gap-5 px-6 py-8">
        <div className="flex items-center gap-2 font-medium">
          <SiteLogo size={22} />
          {siteName}
        </div>
        <header>
          <h1 className="text-title">Let's set you up</h1>
          <p className="text-ink-soft">Just a few things before you start building</p>
        </header>
        <ol className="flex gap-1.5" aria-label={`Step ${step + 1} of ${ONBOARDING_STEP_COUNT}`}>
          {Array.from({ length: ONBOARDING_STEP_COUNT }, (_, index) => (
            <li
              // The steps never change their order.
              key={index}
              aria-current={index === step ? "step" : undefined}
              className={`h-1 rounded-full transition-[width,background] duration-200 ${
                index === step ? "w-9 bg-accent" : index < step ? "w-4 bg-accent/30" : "w-4 bg-line-strong"
              }`}
            />
          ))}
        </ol>
        <div className="ui-card overflow-hidden">
          <div
            className="flex items-stretch transition-transform duration-300 ease-out"
            style={{ transform: `translateX(-${step * 100}%)` }}
          >
            <form
              id={form}
              inert={step !== 0}
              onSubmit={(event) => {
                // Without this, the browser would submit the form itself and reload the page,
                // losing the name and picture.
                event.preventDefault();
                setStep(1);
              }}
              className="grid min-h-[420px] [@media(max-height:720px)]:min-h-0 w-full flex-none content-start gap-6 p-7"
            >
              <header>
                <h2 className="text-[16px]">Create your profile</h2>
                <p className="text-ink-soft">This is how you'll appear in conversations</p>
              </header>
              <AvatarButton onChange={setAvatar} />
              <Field label="Display name">
                <TextInput
                  value={name}
                  onChange={(event) => setName(event.currentTarget.value)}
                  placeholder="How should we call you?"
                  autoComplete="name"
                  ref={firstField}
                />
              </Field>
            </form>
            <section inert={!last} className="min-h-[420px] [@media(max-height:720px)]:min-h-0 w-full flex-none p-7">
              <OnboardingWelcomeStep active={last} siteName={siteName} />
            </section>
          </div>
        </div>
        <footer className="flex items-center justify-between">
          {step > 0 ? (
            <Button variant="quiet" disabled={finishing} onClick={() => setStep(step - 1)}>
              Back
            </Button>
          ) : (
            <span />
          )}
          {last ? (
            <Button key="finish" variant="primary" autoFocus busy={finishing} onClick={finish}>
              {finishing ? "Setting up..." : "Let's build"}
              {!finishing && <ArrowRight />}
            </Button>
          ) : (
            <Button key="next" variant="primary" type="submit" form={form}>
              Next
              <ArrowRight />
            </Button>
          )}
        </footer>
      </div>
    </main>
  );
}

/**
 * Lets the person pick a picture by click or by drop. A click is passed on to the file input
 * through `chooser`, and both ways end in `choose`.
 */
function AvatarButton({ onChange }: { onChange: (picture: Uint8Array) => void }) {
  const [preview, setPreview] = useState<string | null>(null);
  const [processing, setProcessing] = useState(false);
  const chooser = useRef<HTMLInputElement>(null);
  // The cleanup sees the preview of its own render, so it releases the old object URL when a new
  // picture replaces it and the last one on unmount. Without it, the browser would keep each
  // picture in memory until the page is unloaded.
  useEffect(() => () => URL.revokeObjectURL(preview ?? ""), [preview]);

  async function choose(file: File | undefined) {
    // A drop without files, such as dragged text, gives undefined here.
    if (!file) return;
    // The input's `accept` doesn't apply to dropped files, so the type is tested here for both
    // ways.
    if (!file.type.startsWith("image/")) return addToast({ title: "Please select an image file", variant: "error" });
    setProcessing(true);
    try {
      // If this fails, the lines after it don't run, so an earlier picture and its preview both
      // stay as they were.
      const picture = await prepareAvatarImage(file);
      onChange(picture);
      setPreview(URL.createObjectURL(new Blob([picture as BlobPart], { type: "image/jpeg" })));
    } catch (error) {
      console.error("Failed to process avatar:", error);
      addToast({ title: "Failed to process image", variant: "error" });
    } finally {
      setProcessing(false);
    }
  }
  const drop = (event: DragEvent) => {
    // Keeps the browser from opening the dropped file in place of the page. The button's
    // `onDragOver` has to prevent the default too, or no drop event would arrive. If several files
    // are dropped, the first one is used.
    event.preventDefault();
    void choose(event.dataTransfer.files[0]);
  };

  return (
    <div className="grid justify-items-center gap-2">
      <button
        type="button"
        aria-label={preview ? "Change photo" : "Add photo"}
        disabled={processing}
        onClick={() => chooser.current?.click()}
        onDragOver={(event) => event.preventDefault()}
        onDrop={drop}
        className="group relative grid size-20 place-content-center overflow-hidden rounded-full border border-line-strong border-dashed bg-sunken text-ink-soft transition-colors hover:bg-tint disabled:opacity-60"
      >
        {preview && <img src={preview} alt="Avatar preview" className="absolute inset-0 size-full object-cover" />}
        {processing ? (
          <Spinner className="relative" />
        ) : (
          <span
            className={
              preview
                ? "absolute inset-0 grid place-content-center bg-veil text-white opacity-0 transition-opacity group-hover:opacity-100 group-focus-visible:opacity-100"
                : ""
            }
          >
            <Camera className="size-5" />
          </span>
        )}
      </button>
      <span className="text-small text-ink-soft" aria-hidden="true">
        {preview ? "Change" : "Add photo"}
      </span>
      <SingleFileInput ref={chooser} accept="image/*" onFile={choose} />
    </div>
  );
}

/** Introduces the product's features. The cards appear one after another when the step becomes active. */
export function OnboardingWelcomeStep({ active, siteName }: { active: boolean; siteName: string }) {
  // Is never set back to false, so the cards stay visible when the person goes back and returns.
  const [shown, setShown] = useState(false);
  useEffect(() => {
    if (!active) return;
    // The cards start to appear 150 ms after the step becomes active, each 60 ms after the one
    // before: at about 150, 210 and 270 ms. Going back before the timer fires cancels it, and the
    // cards then wait for the next visit.
    const timer = setTimeout(() => setShown(true), 150);
    return () => clearTimeout(timer);
  }, [active]);
  return (
    <div className="grid gap-6">
      <header>
        <h2 className="text-[16px]">You're all set</h2>
        <p className="text-ink-soft">Here's a taste of what you can do with {siteName}</p>
      </header>
      <ul className="grid gap-5">
        {ONBOARDING_CARDS.map(({ title, text, icon: Sign, tone }, index) => (
          <li
            key={title}
            className={`flex gap-3.5 transition-[opacity,translate] duration-400 ease-out ${shown ? "" : "translate-y-2 opacity-0"}`}
            style={{ transitionDelay: `${index * 60}ms` }}
          >
            <span className={`grid size-9 flex-none place-content-center rounded-[10px] ${tone}`}>
              <Sign />
            </span>
            <div>
              <h3>{title}</h3>
              <p className="text-ink-soft">{text}</p>
            </div>
          </li>
        ))}
      </ul>
    </div>
  );
}
