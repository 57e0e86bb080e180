import { Navigate } from "@tanstack/react-router";
import { useCallback, useState } from "react";
import type { AiConfig, Model } from "../../../../server-api/index.ts";
import { askToConfirm } from "../../foundation/dialogs.tsx";
import { useDocumentTitle } from "../../foundation/document-title.ts";
import { defineList } from "../../foundation/list.ts";
import { defineQuery, useQuery } from "../../foundation/query-cache.ts";
import { aiConfig, modelList } from "../../foundation/selected-model.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { useList } from "../../foundation/use-list.ts";
import { PageBody, PageHead, PageSearch } from "../../studio/page-head.tsx";
import {
  addToast,
  Brain,
  Button,
  Ellipsis,
  EmptyState,
  IconButton,
  Menu,
  MenuItem,
  MenuSeparator,
  Pill,
  Plus,
  Skeleton,
  Sparkle,
  Trash2,
} from "../../ui/index.ts";
import { AddModelDialog } from "./add-model-dialog.tsx";
import { isBuiltIn, isGateway } from "./model-form.ts";

const quickModel = defineQuery((api: AccountStub): PromiseLike<string | null> => api.getQuickModel(), {
  what: "the quick model",
  freshFor: 0,
});
const models = defineList({ words: ({ name, id }: Model) => [name, id] });
const NONE: never[] = [];

/** The page of `/providers`: the AI models that the person's workspaces may use. */
export function ProvidersPage() {
  useDocumentTitle("AI Providers");
  const { authenticatedApi: api } = useAuthenticatedApi();
  const answers = [useQuery(modelList, api), useQuery(aiConfig, api), useQuery(quickModel, api)] as const;
  const [{ value: known }, { value: config }, { value: quick }] = answers;
  const { found, search, setSearch } = useList(models, known ?? NONE);
  const [adding, setAdding] = useState(false);
  const reload = useCallback(
    async () => void (await Promise.all([modelList, aiConfig, quickModel].map((answer) => answer.load(api, [])))),
    [api],
  );
  if (config?.hosted) return <Navigate to="/" replace />;
  const isKnown = known !== undefined && config !== undefined && quick !== undefined;
  const hasModels = isKnown && known.length > 0;
  return (
    <div className="flex h-full flex-col">
      <PageHead title="AI providers">
        {hasModels && <PageSearch label="Search providers" placeholder="Search providers…" value={search} onChange={setSearch} />}
        <Button variant="primary" disabled={!isKnown} onClick={() => setAdding(true)}>
          <Plus />
          Add provider
        </Button>
      </PageHead>
      <PageBody about="Configure the AI models available to your workspaces." className="relative">
        {!isKnown && answers.some(({ failed }) => failed) ? (
          <EmptyState
            icon={<Brain />}
            title="Something went wrong loading your providers."
            actionLabel="Try again"
            onAction={() => void reload()}
          />
        ) : !isKnown ? (
          <div role="status" aria-label="Loading your providers" className="grid gap-2">
            <Skeleton className="h-15" />
            <Skeleton className="h-15" />
            <Skeleton className="h-15" />
          </div>
        ) : (
          <>
            <Mode config={config} models={known} quick={quick} />
            {found.length > 0 ? (
              <ul
                aria-label="AI models"
                className="ui-card grid gap-px overflow-hidden bg-line bg-clip-padding @[680px]:grid-cols-2"
              >
                {found.map((model) => (
                  <ModelRow key={model.id} model={model} config={config} isQuick={model.id === quick} onChanged={reload} />
                ))}
                {found.length % 2 === 1 && <li aria-hidden="true" className="hidden bg-surface @[680px]:block" />}
              </ul>
            ) : hasModels ? (
              <EmptyState icon={<Brain />} title="No providers found" />
            ) : (
              <EmptyState
                icon={<Brain />}
                title="No AI providers yet"
                description="Add a provider to start building workspaces with AI."
                actionLabel="Add your first provider"
                onAction={() => setAdding(true)}
              />
            )}
          </>
        )}
      </PageBody>
      {adding && config && <AddModelDialog config={config} onClose={() => setAdding(false)} onAdded={reload} />}
    </div>
  );
}

function Mode({ config, models, quick }: { config: AiConfig; models: readonly Model[]; quick: string | null }) {
  const style = "mb-3 wrap-anywhere text-ink-soft";
  if (isGateway(config)) {
    return (
      <p className={style}>
        <strong className="font-semibold text-ink">AI Gateway mode:</strong> built-in models are managed by your deployment. You
        can still add custom models with your own API tokens.
      </p>
    );
  }
  if (!models.length) return null;
  const name = models.find(({ id }) => id === quick)?.name ?? quick;
  return (
    <p className={style}>
      Quick model: {name ? <strong className="font-semibold text-ink">{name}</strong> : "none set"}. Used for fast tasks like
      generating chat titles. Click a model to set it.
    </p>
  );
}

type RowProps = { model: Model; config: AiConfig; isQuick: boolean; onChanged: () => Promise<void> };

function ModelRow({ model, config, isQuick, onChanged }: RowProps) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const [leaving, setLeaving] = useState(false);
  const { id, name } = model;
  const builtIn = isBuiltIn(model, config);
  const mayBeQuick = !config.enabled;

  async function toggle() {
    const before = quickModel.get([]).value ?? null;
    const next = isQuick ? null : id;
    try {
      await quickModel.change([], { now: () => next, send: () => api.setQuickModel(next), undo: () => before });
    } catch (error) {
      console.error("Failed to set quick model:", error);
      addToast({ title: "Failed to update default model", variant: "error" });
    }
  }
  async function remove() {
    const sure = await askToConfirm({
      title: "Delete provider",
      message: `Delete "${name}"? This cannot be undone.`,
      confirmLabel: "Delete",
    });
    if (!sure) return;
    setLeaving(true);
    try {
      await api.deleteModel(id);
      await onChanged();
    } catch (error) {
      console.error("Failed to delete model:", error);
      addToast({ title: "Failed to delete provider", variant: "error" });
    } finally {
      setLeaving(false);
    }
  }
  const Row = mayBeQuick ? "button" : "div";
  return (
    <li inert={leaving} className="group relative flex min-w-0 items-center bg-surface inert:opacity-50">
      <Row
        {...(mayBeQuick && {
          type: "button",
          "aria-pressed": isQuick,
          title: isQuick ? "Quick model. Click to clear" : "Click to set as quick model",
          onClick: () => void toggle(),
        })}
        className={`flex h-15 min-w-0 flex-1 items-center gap-3.5 px-4 text-left focus-visible:-outline-offset-2 ${mayBeQuick ? "hover:bg-tint/50" : ""} ${builtIn ? "" : "pr-14"}`}
      >
        <span
          aria-hidden="true"
          className="grid size-8 flex-none place-content-center rounded-control bg-tint text-small font-semibold text-ink-soft"
        >
          {name.charAt(0).toUpperCase()}
        </span>
        <span className="min-w-0">
          <span className="flex items-center gap-2">
            <span className="truncate font-medium">{name}</span>
            {builtIn && <Pill className="-my-1 h-4.5">built-in</Pill>}
            {isQuick && (
              <Pill className="-my-1 h-4.5">
                <Sparkle />
                quick
              </Pill>
            )}
          </span>
          <span className="block truncate font-mono text-small text-ink-soft">{id}</span>
        </span>
      </Row>
      {!builtIn && (
        <span className="absolute right-3 group-focus-within:opacity-100! group-hover:opacity-100! has-data-[state=open]:opacity-100! @[680px]:[@media(hover:hover)]:opacity-0">
          <Menu
            align="end"
            trigger={
              <IconButton label="Provider actions">
                <Ellipsis />
              </IconButton>
            }
          >
            {mayBeQuick && (
              <>
                <MenuItem icon={<Sparkle />} onSelect={() => void toggle()}>
                  {isQuick ? "Clear quick model" : "Set as quick model"}
                </MenuItem>
                <MenuSeparator />
              </>
            )}
            <MenuItem icon={<Trash2 />} danger onSelect={() => void remove()}>
              Delete provider
            </MenuItem>
          </Menu>
        </span>
      )}
    </li>
  );
}
