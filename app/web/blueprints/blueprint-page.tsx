import { useNavigate, useParams } from "@tanstack/react-router";
import type { RpcStub } from "capnweb";
import { useEffect, useState } from "react";
import type { AdminApi, Blueprint, BlueprintOrigin } from "../../../server-api/index.ts";
import { useMaybeAuthModal } from "../account/auth-modal.tsx";
import { defineAnswer, useAnswer } from "../foundation/answers.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { errorMessageOr, isConnectionError } from "../foundation/errors.ts";
import { openWorkspace, type WorkspaceStub } from "../foundation/open-workspace.ts";
import { useRpcStub } from "../foundation/session/rpc-context.tsx";
import type { AccountStub, RootStub } from "../foundation/session/rpc-session.ts";
import { useSessionAuth } from "../foundation/session/session-context.tsx";
import { useMaybeStudio } from "../studio/studio-context.tsx";
import { StudioTopBar } from "../studio/top-bar.tsx";
import {
  addToast,
  Button,
  ConfirmDialog,
  EmptyState,
  LayoutTemplate,
  Notice,
  Pill,
  Sparkles,
  Spinner,
  Star,
  Trash2,
} from "../ui/index.ts";
import { RequiredConnections } from "./required-connections.tsx";

const blueprintOf = defineAnswer((root: RootStub, id: string): PromiseLike<Blueprint | null> => root.getBlueprint(id), {
  what: "a blueprint",
  freshFor: 0,
  everybodys: true,
});
/** Null for a template of somebody else. */
const originOf = defineAnswer((api: AccountStub, id: string): PromiseLike<BlueprintOrigin | null> => api.getOwnBlueprint(id), {
  what: "blueprint user state",
  freshFor: 0,
});

/** Whether this template is featured, for the people who may change that; null for everybody else. */
function useFeatured(api: AccountStub | null, id: string) {
  const [admin, setAdmin] = useState<RpcStub<AdminApi> | null>(null);
  const [featured, setFeatured] = useState<boolean | null>(null);
  const [busy, setBusy] = useState(false);
  useEffect(() => {
    let current = true;
    let opened: RpcStub<AdminApi> | null = null;
    async function open(api: AccountStub) {
      opened = await api.getAdminApi();
      const state = current && opened ? await opened.isBlueprintFeatured(id) : null;
      if (!current) return opened?.[Symbol.dispose]();
      // A stub is callable, and React would call it.
      setAdmin(() => opened);
      setFeatured(state);
    }
    if (api) open(api).catch((error) => console.error("Failed to load admin featured state:", error));
    return () => {
      current = false;
      opened?.[Symbol.dispose]();
      setFeatured(null);
    };
  }, [api, id]);

  async function toggle() {
    if (!admin || featured === null) return;
    setBusy(true);
    try {
      await admin.setBlueprintFeatured(id, !featured);
      setFeatured(!featured);
    } catch (error) {
      console.error("Failed to update featured status:", error);
      addToast({ title: `Failed to ${featured ? "unfeature" : "feature"} template`, variant: "error" });
    } finally {
      setBusy(false);
    }
  }
  return { featured, busy, toggle };
}

/** The page of `/blueprint/$id`: a template, for anybody with the link, and the button that starts an app from it. */
export function BlueprintPage() {
  const { id } = useParams({ from: "/blueprint/$id" });
  // Signed out, it stands by itself.
  const inStudio = useMaybeStudio() !== null;
  return (
    <div className="flex h-full flex-col">
      {inStudio && <StudioTopBar left={<span className="font-semibold">Template</span>} right={<span />} />}
      <div className="min-h-0 flex-1 overflow-y-auto">
        <Template key={id} id={id} />
      </div>
    </div>
  );
}

function Template({ id }: { id: string }) {
  const root = useRpcStub();
  const { authenticatedApi, isLoading } = useSessionAuth();
  const signIn = useMaybeAuthModal();
  const navigate = useNavigate();
  const { value: blueprint, failed, error: failure, reload } = useAnswer(blueprintOf, root, id);
  const { value: origin } = useAnswer(originOf, authenticatedApi, id);
  const [error, setError] = useState("");
  const [creating, setCreating] = useState(false);
  const [deleting, setDeleting] = useState(false);
  const { featured, busy: featuring, toggle } = useFeatured(authenticatedApi, id);
  useDocumentTitle(blueprint?.metadata.title);

  async function create() {
    if (!authenticatedApi) return signIn?.openAuth("login");
    setCreating(true);
    setError("");
    const workspace = authenticatedApi.newBrimloFromBlueprint(id) as unknown as WorkspaceStub;
    try {
      const made = await workspace.getMetadata();
      // The whole studio is loaded, so that every list knows the new workspace.
      window.location.assign(`/workspace/${made.id}`);
    } catch (failure) {
      setError(errorMessageOr(failure, "Failed to create app from blueprint."));
      setCreating(false);
    } finally {
      workspace[Symbol.dispose]();
    }
  }
  async function remove() {
    if (!authenticatedApi || !origin) return;
    const { source } = origin;
    const workspace = source.type === "workspace" ? openWorkspace(authenticatedApi, source.workspaceId) : null;
    try {
      await (workspace ? workspace.deleteBlueprint(id) : authenticatedApi.deleteOrphanedBlueprint(id));
    } catch (failure) {
      console.error("Failed to delete blueprint:", failure);
      addToast({ title: "Failed to delete template", variant: "error" });
      return;
    } finally {
      workspace?.[Symbol.dispose]();
    }
    addToast({ title: "Template deleted", variant: "success" });
    void navigate({ to: "/" });
  }

  const toExplore = { actionLabel: "Back to Explore", onAction: () => void navigate({ to: "/explore" }) };
  if (blueprint === null) {
    return (
      <EmptyState
        {...toExplore}
        className="h-full"
        gone
        icon={<LayoutTemplate />}
        title="Blueprint not found"
        description="This blueprint may have been removed or the link may be incorrect."
      />
    );
  }
  if (!blueprint) {
    // After a lost connection the next session asks again.
    if (failed && !isConnectionError(failure))
      return (
        <EmptyState
          className="h-full"
          icon={<LayoutTemplate />}
          title="Couldn’t load blueprint"
          description={errorMessageOr(failure, "Failed to load blueprint.")}
          actionLabel="Try again"
          onAction={reload}
        >
          <Button onClick={toExplore.onAction}>{toExplore.actionLabel}</Button>
        </EmptyState>
      );
    return (
      <div role="status" className="flex h-full items-center justify-center gap-2 text-ink-soft">
        <Spinner />
        Loading blueprint...
      </div>
    );
  }
  const { title, description, author, version, lastUpdated, bindings } = blueprint.metadata;
  return (
    <article className="mx-auto grid w-full max-w-170 grid-cols-[minmax(0,1fr)] gap-5 px-6 py-8">
      <header className="grid gap-2">
        {featured && (
          <Pill className="justify-self-start">
            <Star className="fill-current" />
            Featured
          </Pill>
        )}
        <h1 className="text-title [overflow-wrap:anywhere]">{title}</h1>
        {description && <p className="whitespace-pre-line text-read text-ink-soft">{description}</p>}
        <p className="text-small text-ink-soft">
          By {author.name} • v{version} • Updated {lastUpdated.toLocaleDateString()}
        </p>
      </header>
      <div className="flex flex-wrap gap-2">
        <Button variant="primary" busy={creating} disabled={isLoading} onClick={create}>
          {creating ? "Creating..." : authenticatedApi ? "Create App" : "Log in to create an app"}
        </Button>
        {featured !== null && (
          <Button variant="quiet" busy={featuring} onClick={toggle}>
            {!featuring && <Sparkles className={featured ? "fill-current" : ""} />}
            {featured ? "Unfeature template" : "Feature template"}
          </Button>
        )}
        {origin && (
          <Button variant="quiet" onClick={() => setDeleting(true)}>
            <Trash2 />
            Delete blueprint
          </Button>
        )}
      </div>
      {error && <Notice tone="bad">{error}</Notice>}
      {blueprint.screenshotUrl && (
        <img
          src={blueprint.screenshotUrl}
          alt={`Screenshot of ${title}`}
          className="aspect-video w-full rounded-card border border-line object-cover"
        />
      )}
      <RequiredConnections bindings={bindings} />
      <ConfirmDialog
        open={deleting}
        onOpenChange={setDeleting}
        role="alertdialog"
        danger
        title="Delete blueprint"
        description={`Delete “${title}”? This blueprint link will stop working, but apps already created from it won’t be affected.`}
        confirmLabel="Delete"
        onConfirm={remove}
      />
    </article>
  );
}
