/*
 * Shows the person's accounts and the services on offer, either as lists or, when the address
 * names a `connector`, as the detail of one service. `ConnectorsPage` calls the hooks for data and
 * controls once and passes the results down, so lists, detail and dialog work on the same state. A
 * click either changes the address through `show` or goes to `controls`, which connects,
 * reconnects or sets the target that `TargetDialog` displays. One search text filters accounts,
 * directory and services alike.
 */
import { useNavigate, useSearch } from "@tanstack/react-router";
import { type ReactNode, useEffect, useMemo, useRef } from "react";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { defineSetting, oneOf, useSetting } from "../foundation/setting.ts";
import { useList } from "../foundation/use-list.ts";
import { PageBody, PageHead, PageSearch } from "../studio/page-head.tsx";
import { Button, Count, EmptyState, Notice, Plug, Skeleton, ViewToggle } from "../ui/index.ts";
import { ConnectorAccountDialog } from "./account-dialog.tsx";
import { AccountCard, ConnectorCard, DirectoryEntry, FeaturedCard, type View } from "./cards.tsx";
import { ConnectorDetail } from "./connector-detail.tsx";
import {
  accountListOf,
  connectorList,
  connectorOf,
  type DirectoryItem,
  directoryAction,
  directoryKey,
  directoryList,
  directoryOf,
  findConnector,
} from "./directory.ts";
import { type ConnectorControls, useConnectorControls, useConnectors } from "./use-connectors.ts";

/**
 * The values have to match `View`, because the setting is passed to the cards as their `view`.
 */
const viewSetting = defineSetting("gatekeepers-view", oneOf("grid", "list"));

/** The page of `/gatekeepers`: the person's accounts at external services, and the services that can be connected. */
export function ConnectorsPage() {
  useDocumentTitle("Connectors");
  const { authenticatedApi: api } = useAuthenticatedApi();
  // Kept in the address, not in state, so the browser's Back button leads from a detail to the
  // lists. Undefined means the lists.
  const { connector: shownId } = useSearch({ from: "/gatekeepers" });
  const navigate = useNavigate();
  // Called without an argument, it clears the parameter and so returns to the lists.
  const show = (connector?: string) => void navigate({ to: "/gatekeepers", search: { connector } });
  const known = useConnectors(api);
  const controls = useConnectorControls(api);
  // Memoized, so that `useList` gets the same array until the vendors change.
  const items = useMemo(() => directoryOf(known.vendors), [known.vendors]);
  const directory = useList(directoryList, items);
  const { search, setSearch } = directory;
  const [view, setView] = useSetting(viewSetting);
  const page = useRef<HTMLDivElement>(null);
  // Lists and detail share one scroll container, so a detail opened from far down the lists would
  // otherwise start scrolled down. Going back to the lists leaves the position alone.
  useEffect(() => {
    if (shownId) page.current?.scrollTo(0, 0);
  }, [shownId]);
  const accountList = useMemo(() => accountListOf(known.connectors), [known.connectors]);
  // Filtered here and not in `Lists`, because the "Manage connectors" button in the head depends
  // on it as well.
  const connected = accountList.find(known.accounts, search);

  // The button scrolls to the section with the id `connected-plugins`, which `Lists` renders only
  // if `connected` has entries; the same condition disables the button. `TargetDialog` stands
  // outside the choice between lists and detail, since both can open it.
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Connectors">
        {!shownId && (
          <>
            <Button
              variant="quiet"
              disabled={!connected.length}
              onClick={() => document.getElementById("connected-plugins")?.scrollIntoView({ behavior: "smooth" })}
            >
              Manage connectors
            </Button>
            <PageSearch label="Search connectors" placeholder="Search" value={search} onChange={setSearch} />
            <ViewToggle view={view} onChange={setView} />
          </>
        )}
      </PageHead>
      <PageBody ref={page}>
        {shownId ? (
          <Detail id={shownId} known={known} controls={controls} onBack={() => show()} />
        ) : (
          <Lists known={known} controls={controls} directory={directory} view={view} connected={connected} show={show} />
        )}
      </PageBody>
      <TargetDialog known={known} controls={controls} />
    </div>
  );
}

/**
 * What the two hooks of `ConnectorsPage` return. Children take it as props, because calling the
 * hooks again could give them a separate state.
 */
type Shared = { known: ReturnType<typeof useConnectors>; controls: ConnectorControls };

function TargetDialog({ known: { accounts, connectors }, controls }: Shared) {
  const { target } = controls;
  // If the account disappears from the list while its dialog is open, `account`, `wanted` and
  // `connector` all become undefined, and the dialog goes away.
  const account = target?.kind === "manage" ? accounts.find(({ id }) => id === target.accountId) : undefined;
  const wanted = target?.kind === "connect" ? target.connectorId : account?.vendorId;
  // An account can outlast the offer of its service. The connector is then derived from the
  // account itself, so that it can still be managed.
  const connector = connectors.find(({ id }) => id === wanted) ?? (account && connectorOf(account));
  // The key changes with the account or service, so the dialog's state from one target isn't
  // carried over to the next.
  return (
    connector && (
      <ConnectorAccountDialog key={account?.id ?? wanted} connector={connector} account={account} controls={controls} />
    )
  );
}

function Detail({ id, known, controls, onBack }: Shared & { id: string; onBack: () => void }) {
  // The accounts are passed too, so a service that is known only through one of them still has a
  // detail.
  const connector = findConnector(id, known.connectors, known.accounts);
  if (connector) {
    // `includes` compares by identity: `offered` is true only if `findConnector` returned the very
    // object from `known.connectors`, not one derived from an account.
    return (
      <ConnectorDetail
        connector={connector}
        offered={known.connectors.includes(connector)}
        accounts={known.accounts.filter(({ vendorId }) => vendorId === id)}
        onBack={onBack}
        onConnect={() => controls.open({ kind: "connect", connectorId: id })}
        onManage={(accountId) => controls.open({ kind: "manage", accountId })}
      />
    );
  }
  // The order matters: a failure is reported first, and only a completed load may claim that the
  // connector isn't available. Until then it counts as loading.
  const [title, description] = known.failed
    ? ["Couldn't load this connector", "Check your connection and try refreshing the page."]
    : known.complete
      ? ["Connector not available", "It may be switched off for this workspace."]
      : ["Loading connector...", ""];
  return (
    <EmptyState
      gone={known.complete}
      icon={<Plug />}
      title={title!}
      description={description}
      actionLabel="All connectors"
      onAction={onBack}
    />
  );
}

function Lists({
  known,
  controls,
  directory,
  view,
  connected,
  show,
}: Shared & {
  directory: ReturnType<typeof useList<DirectoryItem, "category", never>>;
  view: View;
  connected: Shared["known"]["accounts"];
  show: (connectorId: string) => void;
}) {
  const { accounts, vendors, connectors, complete, failed } = known;
  const { search, found } = directory;
  // No choice counts as "all", which is also the value of the first tab.
  const tab = directory.chosen.category ?? "all";
  // Taken from all vendors, not from `found`, so that the tabs don't vanish while the person
  // searches or after they choose one.
  const categories = new Set(directoryOf(vendors).map(({ resource }) => resource.category ?? ""));
  // `Map.groupBy` keeps the order of `found`: groups appear in the order of their first item.
  const groups = Map.groupBy(found, ({ resource }) => resource.category);
  const available = connectorList.find(connectors, search);
  // The first three services with a tagline, since that is the text a featured card displays. If
  // the second of five has none, these are the first, third and fourth. A search hides them, as
  // they would push the matches down.
  const featured = search ? [] : connectors.filter(({ description }) => description.tagline).slice(0, 3);
  // True only while nothing has arrived. The first vendor or account ends it, so partial results
  // replace the placeholders before the load is complete.
  const loading = !failed && !complete && !vendors.length && !accounts.length;
  const columns = view === "grid" ? "@min-[680px]:grid-cols-2" : "";

  // The directory stays visible while a category is chosen, even without matches, because its tabs
  // are the way back to "All". In the connected accounts, a last card with an odd position spans
  // the full row; an empty cell would show the line color as a block. An account without a
  // `vendorId` has no detail to show, so a click opens its dialog directly.
  return (
    <div className="grid gap-8 pb-4">
      {featured.length > 0 && (
        <div className="grid gap-3 @min-[560px]:grid-cols-3">
          {featured.map((connector) => (
            <FeaturedCard key={connector.id} connector={connector} onOpen={() => show(connector.id)} />
          ))}
        </div>
      )}
      {failed && (
        <Notice tone="bad" title="Something went wrong loading your gatekeepers.">
          Check your connection and try refreshing the page.
        </Notice>
      )}
      {loading && (
        <div role="status" className="grid gap-3">
          <span className="text-ink-soft">Loading gatekeepers...</span>
          <Skeleton className="h-15" />
          <Skeleton className="h-15" />
        </div>
      )}
      {connected.length > 0 && (
        <section id="connected-plugins" aria-label="Connected" className="scroll-mt-2">
          <SectionHead title="Connected" count={connected.length} />
          {/* The lines between the cards are 1px gaps that show the background. */}
          <div className={`ui-card grid gap-px overflow-hidden bg-line bg-clip-padding ${columns}`}>
            {connected.map((account) => (
              <div key={account.id} className="bg-surface last:odd:col-span-full">
                <AccountCard
                  account={account}
                  view={view}
                  reconnecting={controls.reconnecting === account.id}
                  onOpen={() =>
                    account.vendorId ? show(account.vendorId) : controls.open({ kind: "manage", accountId: account.id })
                  }
                  onReconnect={() => void controls.reconnect(account.id)}
                />
              </div>
            ))}
          </div>
        </section>
      )}
      {(found.length > 0 || tab !== "all") && (
        <section aria-label="Directory">
          <SectionHead title="Directory" count={found.length}>
            {categories.size > 1 && (
              <div role="tablist" aria-label="Categories" className="ui-tabs">
                {["all", ...categories].map((category) => (
                  <button
                    key={category}
                    type="button"
                    role="tab"
                    aria-selected={tab === category}
                    data-state={tab === category ? "active" : "inactive"}
                    className="ui-tab"
                    onClick={() => directory.choose("category", category)}
                  >
                    {category === "all" ? "All" : category}
                  </button>
                ))}
              </div>
            )}
          </SectionHead>
          {[...groups].map(([category, items]) => (
            <div key={category} className="grid gap-x-10 border-t border-line py-3 @min-[680px]:grid-cols-[132px_1fr]">
              <h3 className="py-3.5 text-ink-soft">{category}</h3>
              <div className={`grid gap-x-10 ${columns}`}>
                {items.map((item) => {
                  // Uses all accounts, not the filtered `connected`, so a search can't turn
                  // "Manage" into "Connect".
                  const action = directoryAction(accounts, item);
                  // A resource without an account is connected straight from here, without the
                  // detail page. The other two actions carry the account they apply to.
                  const open = () => {
                    if (action.kind === "connect") void controls.connectItem(item);
                    else if (action.kind === "reconnect") void controls.reconnect(action.account.id);
                    else controls.open({ kind: "manage", accountId: action.account.id });
                  };
                  // Doubles as the React key and as the mark that `controls.directory` holds while
                  // this item is being connected.
                  const key = directoryKey(item);
                  // Managing never makes an entry busy, since it only opens the dialog. A
                  // reconnect is tracked by account, so it marks each entry whose action is to
                  // reconnect that account, along with the account's own card.
                  return (
                    <DirectoryEntry
                      key={key}
                      item={item}
                      action={action}
                      busy={
                        action.kind === "connect"
                          ? controls.directory === key
                          : action.kind === "reconnect" && controls.reconnecting === action.account.id
                      }
                      view={view}
                      onOpen={open}
                    />
                  );
                })}
              </div>
            </div>
          ))}
        </section>
      )}
      {available.length > 0 && (
        <section aria-label="Available">
          <SectionHead title="Available" />
          <div className={`grid gap-x-10 gap-y-1 ${view === "grid" ? "@min-[560px]:grid-cols-2 @min-[860px]:grid-cols-3" : ""}`}>
            {available.map((connector) => (
              <ConnectorCard key={connector.id} connector={connector} view={view} onOpen={() => show(connector.id)} />
            ))}
          </div>
        </section>
      )}
      {!loading && !failed && !connected.length && !found.length && !available.length && (
        <EmptyState
          icon={<Plug />}
          title={search ? "No gatekeepers match" : "No gatekeepers yet"}
          description={
            search
              ? "We couldn't find anything matching your search."
              : "Connectors will appear here as they become available in your workspace."
          }
        />
      )}
    </div>
  );
}

/**
 * `count` is compared with undefined because 0 has to be shown, as for a category without matches.
 * "Available" passes none and gets no number.
 */
function SectionHead({ title, count, children }: { title: string; count?: number; children?: ReactNode }) {
  // The empty span takes up the free space and so pushes `children`, such as the tabs, to the far
  // end.
  return (
    <header className="flex min-h-8 flex-wrap items-center gap-2 pb-2">
      <h2 className="font-semibold">{title}</h2>
      {count !== undefined && <Count>{count}</Count>}
      <span className="flex-1" />
      {children}
    </header>
  );
}
