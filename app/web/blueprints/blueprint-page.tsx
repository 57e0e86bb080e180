/*
 * Loads one template by the id in the route and shows it with its actions, signed in or not.
 * Control passes from the page frame through `LoadedTemplate`, which settles loading, absence and
 * failure, to `Template`, which needs a loaded blueprint. `Template` owns the library state, the
 * featured state and one error text, and hands them to the start area and the menu, so that both
 * act on the same data and report in the same place. Actions that need an account open the sign-in
 * dialog instead when there is none.
 */
import { Link, useCanGoBack, useNavigate, useParams, useRouter } from "@tanstack/react-router";
import { useState } from "react";
import type { Blueprint } from "../../../server-api/index.ts";
import { useMaybeAuthModal } from "../account/auth-modal.tsx";
import { openWindow } from "../foundation/desktop.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { errorMessageOr, isConnectionError } from "../foundation/errors.ts";
import { exportFileName, notifySaved, saveGeneratedFile } from "../foundation/file-transfers.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { useRpcStub } from "../foundation/session/rpc-context.tsx";
import type { AccountStub, RootStub } from "../foundation/session/rpc-session.ts";
import { useSessionAuth } from "../foundation/session/session-context.tsx";
import { WebTopHeader } from "../public-pages/web-top-header.tsx";
import { PageBody, PageHead } from "../studio/page-head.tsx";
import { useMaybeStudio } from "../studio/studio-context.tsx";
import {
  ArrowLeft,
  Button,
  Dialog,
  Download,
  Ellipsis,
  EmptyState,
  ExternalLink,
  IconButton,
  LayoutTemplate,
  Menu,
  MenuItem,
  MenuSeparator,
  Notice,
  Pill,
  Plus,
  Sparkles,
  Spinner,
  Star,
  Tooltip,
  Trash2,
  X,
} from "../ui/index.ts";
import { DeleteTemplateDialog } from "./delete-template-dialog.tsx";
import { SignInToStart, StartApp } from "./start-app.tsx";
import { type TemplateState, useFeatured, useTemplateState } from "./template-state.ts";

/**
 * Takes the root stub and not an account's, so that it also works while signed out. A null result
 * means that there is no such template, which the page tells apart from a failure.
 */
const blueprintOf = defineQuery((root: RootStub, id: string): PromiseLike<Blueprint | null> => root.getBlueprint(id), {
  what: "a blueprint",
  freshFor: 0,
  everybodys: true,
});

/** The page of `/blueprint/$id`: one template and its actions. Visible without an account. */
export function BlueprintPage() {
  const { id } = useParams({ from: "/blueprint/$id" });
  const inStudio = useMaybeStudio() !== null;
  // Defined only while signed out.
  const modal = useMaybeAuthModal();
  // The `key` remounts everything below when the route moves to another template. Without it, an
  // error text or an open dialog of the previous template would stay on the page.
  return (
    <div className="flex h-full flex-col">
      {modal && (
        <WebTopHeader>
          <Button onClick={() => modal.openAuth("login")}>Sign in</Button>
        </WebTopHeader>
      )}
      {inStudio && <PageHead title="Template" />}
      <PageBody className="px-0 pb-0">
        <LoadedTemplate key={id} id={id} />
      </PageBody>
    </div>
  );
}

/**
 * Tells four outcomes apart: a blueprint, null for one that doesn't exist, a failure, and
 * undefined while nothing is known yet.
 */
function LoadedTemplate({ id }: { id: string }) {
  const root = useRpcStub();
  const navigate = useNavigate();
  const { value: blueprint, failed, error, reload } = useQuery(blueprintOf, root, id);
  useDocumentTitle(blueprint?.metadata.title);
  // Comes before the check for failure, so a template that is already there stays visible if a
  // later reload fails.
  if (blueprint) return <Template blueprint={blueprint} />;
  const toExplore = { actionLabel: "Back to Explore", onAction: () => void navigate({ to: "/explore" }) };
  // Strictly null: undefined only means that there is no answer yet and must not be shown as "not
  // found".
  if (blueprint === null) {
    return (
      <EmptyState
        {...toExplore}
        gone
        icon={<LayoutTemplate />}
        title="Blueprint not found"
        description="This blueprint may have been removed or the link may be incorrect."
      />
    );
  }
  // After a lost connection, the next session loads the template again.
  if (failed && !isConnectionError(error)) {
    return (
      <EmptyState
        icon={<LayoutTemplate />}
        title="Couldn’t load blueprint"
        description={errorMessageOr(error, "Failed to load blueprint.")}
        actionLabel="Try again"
        onAction={reload}
      >
        <Button onClick={toExplore.onAction}>{toExplore.actionLabel}</Button>
      </EmptyState>
    );
  }
  // Reached while the query runs, and also after a connection error, which the condition above
  // lets through.
  return (
    <div role="status" className="flex h-full items-center justify-center gap-2 text-ink-soft">
      <Spinner />
      Loading blueprint...
    </div>
  );
}

function Template({ blueprint }: { blueprint: Blueprint }) {
  const { id, metadata, screenshotUrl } = blueprint;
  const { title, description, author, version, lastUpdated } = metadata;
  // `api` is null while signed out but also while the session is still loading. `isLoading`
  // separates the two and disables the button below, so that nobody is asked to sign in too early.
  const { authenticatedApi: api, isLoading } = useSessionAuth();
  const modal = useMaybeAuthModal();
  // Inside the studio, the title bar already has the page's `h1`.
  const Heading = useMaybeStudio() ? "h2" : "h1";
  // Does nothing without the modal, which exists only while signed out.
  const signIn = () => modal?.openAuth("login");
  const state = useTemplateState(api, id);
  const feature = useFeatured(api, id);
  // Shared by the start area and the menu: a new error replaces the old one, and an empty string
  // hides the notice.
  const [error, setError] = useState("");

  // Passed down as an element, so that the start area can place these buttons next to its own for
  // both signed-in and signed-out visitors. The comparisons with null are strict: while `origin`
  // or `kept` is still undefined, a signed-in person isn't offered to add a template that may
  // already be theirs.
  const beside = (
    <>
      {/* Not for the person's own templates: they are always in the library. */}
      {(!api || (state.origin === null && state.kept === null)) && (
        <Tooltip label={api ? "Add to library" : "Log in to add to library"}>
          <Button
            data-square=""
            aria-label={api ? "Add blueprint to library" : "Log in to add blueprint to library"}
            disabled={isLoading || state.busy === "add"}
            onClick={() => (api ? void state.add(api) : signIn())}
          >
            <Plus />
          </Button>
        </Tooltip>
      )}
      <MoreActions blueprint={blueprint} api={api} state={state} feature={feature} onSignIn={signIn} onError={setError} />
    </>
  );
  // An empty `error` makes this an empty string, which React renders as nothing.
  const notice = error && (
    <Notice
      tone="bad"
      action={
        <IconButton label="Dismiss" size="small" className="-my-1" onClick={() => setError("")}>
          <X />
        </IconButton>
      }
    >
      {error}
    </Notice>
  );
  return (
    <article className="mx-auto grid w-full max-w-200 grid-cols-[minmax(0,1fr)] gap-6 px-6 pt-3 pb-10">
      <BackButton />
      <div className="grid gap-6 @min-[560px]:grid-cols-[minmax(0,1fr)_auto]">
        <header className="grid content-start gap-2">
          {feature.featured && (
            <Pill className="justify-self-start">
              <Star className="fill-current" />
              Featured
            </Pill>
          )}
          <Heading className="text-title [overflow-wrap:anywhere]">{title}</Heading>
          {description && <p className="whitespace-pre-line text-read text-ink-soft">{description}</p>}
          <p className="text-small text-ink-soft">
            By {author.name} • v{version} • Updated {lastUpdated.toLocaleDateString()}
          </p>
        </header>
        {screenshotUrl && <BlueprintScreenshot url={screenshotUrl} title={title} />}
      </div>
      {api ? (
        <StartApp
          api={api}
          blueprint={blueprint}
          isOwn={Boolean(state.origin)}
          beside={beside}
          notice={notice}
          onError={setError}
        />
      ) : (
        <SignInToStart blueprint={blueprint} beside={beside} notice={notice} busy={isLoading} onSignIn={signIn} />
      )}
    </article>
  );
}

/**
 * Goes back in the history where possible, which keeps the place the person came from. If the page
 * was opened directly by a link there is nothing to go back to, so it becomes a real link to
 * Explore.
 */
function BackButton() {
  const { history } = useRouter();
  const canGoBack = useCanGoBack();
  const look = "-ml-2.5 justify-self-start";
  if (canGoBack) {
    return (
      <Button variant="quiet" size="small" className={look} onClick={() => history.back()}>
        <ArrowLeft /> Back
      </Button>
    );
  }
  return (
    <Button variant="quiet" size="small" className={look} asChild>
      <Link to="/explore">
        <ArrowLeft /> Back
      </Link>
    </Button>
  );
}

/**
 * The dialog shows the image in its full proportions, while the button crops it to 16:9.
 */
function BlueprintScreenshot({ url, title }: { url: string; title: string }) {
  const [open, setOpen] = useState(false);
  const picture = <img src={url} alt={`Screenshot of ${title}`} className="aspect-video w-full object-cover" />;
  return (
    <>
      <button
        type="button"
        aria-label={`Open larger screenshot of ${title}`}
        className="ui-card w-full self-start overflow-hidden @min-[560px]:w-56 @min-[760px]:w-72"
        onClick={() => setOpen(true)}
      >
        {picture}
      </button>
      <Dialog open={open} onOpenChange={setOpen} size="large" title={title}>
        <img src={url} alt={`Screenshot of ${title}`} className="w-full rounded-control border border-line" />
      </Dialog>
    </>
  );
}

function MoreActions({
  blueprint: { id, metadata },
  api,
  state,
  feature,
  onSignIn,
  onError,
}: {
  blueprint: Blueprint;
  api: AccountStub | null;
  /**
   * Handed in and not read by a second `useTemplateState` here, so that the menu and the add
   * button go by the same `busy` and `kept`.
   */
  state: TemplateState;
  feature: ReturnType<typeof useFeatured>;
  onSignIn: () => void;
  /**
   * Also called with an empty string, to clear the previous error.
   */
  onError: (sentence: string) => void;
}) {
  const root = useRpcStub();
  const navigate = useNavigate();
  const [downloading, setDownloading] = useState(false);
  const [deleting, setDeleting] = useState(false);
  const { origin, kept, pinned, busy } = state;
  // Undefined for a template of somebody else, which hides "Go to workspace".
  const { source } = origin ?? {};

  // Works without an account, since it uses the root stub. The menu item is disabled meanwhile, so
  // a second download can't start from here.
  async function download() {
    setDownloading(true);
    onError("");
    try {
      const name = exportFileName(metadata.title, `-v${metadata.version}.brimlo`, "blueprint");
      // Passed as a function, so that the request is made by `saveGeneratedFile` and not before
      // it. The cast is needed because the stub's return type isn't a plain promise of a stream.
      const produce = () => root.downloadBlueprint(id) as unknown as Promise<ReadableStream<Uint8Array>>;
      const file = await saveGeneratedFile(produce, name, {
        description: "App Blueprint",
        contentType: "application/octet-stream",
        extension: ".brimlo",
      });
      // A file that wasn't saved without an error gets no message at all.
      if (file.saved) notifySaved(file);
    } catch (error) {
      console.error("Failed to download blueprint:", error);
      onError(errorMessageOr(error, "Failed to download blueprint."));
    } finally {
      // In `finally`, since otherwise the item would stay disabled after a failure.
      setDownloading(false);
    }
  }
  // Takes `api` as a parameter, so that it is known not to be null here.
  async function destroy(api: AccountStub) {
    // `state.destroy` reports failure by its result. Throwing turns that into a rejected promise
    // for the dialog's `onDelete`, and keeps the person on the page instead of leaving as if the
    // template were gone.
    if (!(await state.destroy(api))) throw new Error("The template is still there.");
    void navigate({ to: "/" });
  }

  // Own and uploaded templates are deleted, after a dialog; one that is merely kept is removed
  // from the library at once. Neither is offered while `origin` is undefined. A `featured` of null
  // hides the last entry, while false shows it as "Feature template". The dialog is rendered
  // beside the menu and not in it, so it doesn't depend on the menu staying open, and it
  // disappears if the session ends.
  return (
    <>
      <Menu
        trigger={
          <Button data-square="" aria-label="More blueprint actions">
            <Ellipsis />
          </Button>
        }
      >
        <MenuItem icon={<Download />} disabled={downloading} onSelect={download}>
          {downloading ? "Downloading..." : "Download archive"}
        </MenuItem>
        <MenuItem
          icon={<Star className={pinned ? "fill-current" : ""} />}
          disabled={busy === "pin"}
          onSelect={() => (api ? void state.togglePinned(api) : onSignIn())}
        >
          {busy === "pin" ? "Updating..." : pinned ? "Unfavorite" : "Favorite"}
        </MenuItem>
        {source?.type === "workspace" && (
          <MenuItem icon={<ExternalLink />} onSelect={() => openWindow(`/workspace/${source.workspaceId}`)}>
            Go to workspace
          </MenuItem>
        )}
        {api && (origin || (origin === null && kept)) && (
          <>
            <MenuSeparator />
            {origin || kept?.uploaded ? (
              <MenuItem icon={<Trash2 />} danger onSelect={() => setDeleting(true)}>
                Delete blueprint
              </MenuItem>
            ) : (
              <MenuItem icon={<X />} danger disabled={busy === "remove"} onSelect={() => void state.removeFromLibrary(api)}>
                {busy === "remove" ? "Removing..." : "Remove from library"}
              </MenuItem>
            )}
          </>
        )}
        {feature.featured !== null && (
          <>
            <MenuSeparator />
            <MenuItem
              icon={<Sparkles className={feature.featured ? "fill-current" : ""} />}
              disabled={feature.busy}
              onSelect={feature.toggle}
            >
              {feature.busy ? "Updating..." : feature.featured ? "Unfeature template" : "Feature template"}
            </MenuItem>
          </>
        )}
      </Menu>
      {deleting && api && (
        <DeleteTemplateDialog
          title={metadata.title}
          isOwn={Boolean(origin)}
          onClose={() => setDeleting(false)}
          onDelete={() => destroy(api)}
        />
      )}
    </>
  );
}
