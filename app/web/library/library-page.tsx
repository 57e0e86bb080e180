/*
 * Shows the person's outputs as a grid or a list, with search, tabs for the type and a menu for
 * the owner. `useOutputs` supplies the entries, `useList` narrows them and holds the filter state,
 * and `LongList` draws what was found. Cards and rows don't change an output themselves: they ask
 * the page to open a dialog, which gets the entry. An empty library offers links that start a new
 * output.
 */
import { Link, type LinkProps } from "@tanstack/react-router";
import { useCallback, useEffect, useMemo, useState } from "react";
import type { OutputEntry } from "../../../server-api/index.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { isConnectionError } from "../foundation/errors.ts";
import { outputFormatIcon } from "../foundation/output-format-icons.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { defineSetting, oneOf, useSetting } from "../foundation/setting.ts";
import { useList } from "../foundation/use-list.ts";
import { newOutputLabel, outputFormatStart, useOutputFormats } from "../foundation/use-output-formats.ts";
import { useRefetchOnFocus } from "../foundation/use-refetch-on-focus.ts";
import { outputKey, useOutputs } from "../studio/outputs.ts";
import { PageBody, PageHead, PageSearch } from "../studio/page-head.tsx";
import {
  addToast,
  Button,
  ChevronDown,
  EmptyState,
  Library,
  LongList,
  Menu,
  MenuRadioGroup,
  Skeleton,
  Tab,
  TabList,
  TabPanel,
  Tabs,
  User,
  Users,
  ViewToggle,
} from "../ui/index.ts";
import { RemoveOutputDialog, RenameOutputDialog } from "./output-dialogs.tsx";
import { OutputCard, OutputRow } from "./output-entry.tsx";
import { libraryList, outputTypes } from "./output-kinds.ts";

const viewSetting = defineSetting("outputs-view", oneOf("grid", "list"));
/**
 * The values are those of the list's owner filter, where "all" matches everything. The order is
 * that of the menu, and the first entry is the fallback for an unknown value.
 */
const OWNERS = [
  { value: "all", label: "Yours and shared", Sign: Users },
  { value: "mine", label: "Created by you", Sign: User },
  { value: "shared", label: "Shared with you", Sign: Users },
] as const;
/**
 * One shared array, because a new `[]` on each render would change the dependencies of the memos
 * here and in `useList`, which would then sort and search again each time.
 */
const NONE: never[] = [];
/** Shows the same refresh error at most once in this time: the list reloads on each window focus. */
const REFRESH_TOAST_MS = 60_000;

/** The page of `/outputs`: everything that was made for the person, in all workspaces. */
export function LibraryPage() {
  useDocumentTitle("Library");
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { outputs, gathering, failed, error, reload } = useOutputs(api);
  useRefetchOnFocus(reload);
  // Tells a failed reload from a failed first load. With outputs already there, a toast reports
  // the failure; without them, the page itself shows the error and "Try again".
  const isRefresh = outputs !== undefined;
  useEffect(() => {
    // A lost connection gives no toast.
    if (failed && isRefresh && !isConnectionError(error))
      addToast({ title: "Couldn't refresh outputs", variant: "error" }, { timeout: REFRESH_TOAST_MS });
  }, [failed, isRefresh, error]);

  const entries = outputs ?? NONE;
  const formats = useOutputFormats(api);
  // The types serve as filter values and as tab labels. They depend on the entries as well as on
  // the formats that are offered.
  const types = useMemo(() => outputTypes(formats, entries), [formats, entries]);
  const list = useList(libraryList, entries);
  const { found, search, setSearch, chosen, choose, narrowed } = list;
  const [view, setView] = useSetting(viewSetting);
  // Entry and kind share one state, so at most one dialog is open and it can't be shown without
  // its entry.
  const [dialog, setDialog] = useState<{ entry: OutputEntry; kind: "rename" | "remove" } | null>(null);
  // Keeps its identity between renders, so passing it to the entries is no reason to draw them
  // again.
  const openDialog = useCallback((entry: OutputEntry, kind: "rename" | "remove") => setDialog({ entry, kind }), []);
  const close = () => setDialog(null);
  // Counted after the search, so the numbers follow the search text. A type that is missing from
  // the map counts as 0.
  const counts = list.count("type");
  const Entry = view === "list" ? OutputRow : OutputCard;

  // The order of the cases below matters. Found outputs come first, so they stay visible during a
  // reload or after a failed one. Loading and failure come before "No outputs match", which would
  // otherwise be claimed for a list that never arrived. The invitation to start is left for a
  // library that is loaded, unfiltered and empty. With one type or none there is no tab list, so
  // the panel drops its role and its label, which would refer to a missing tab.
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Library">
        <PageSearch label="Search files" placeholder="Search files" value={search} onChange={setSearch} />
        {(entries.length > 0 || types.length > 1) && (
          <OwnerFilterMenu
            value={chosen.owner ?? "all"}
            counts={list.count("owner")}
            onChange={(owner) => choose("owner", owner)}
          />
        )}
        <ViewToggle view={view} onChange={setView} />
      </PageHead>
      <Tabs value={chosen.type ?? "all"} onValueChange={(type) => choose("type", type)} className="contents">
        {types.length > 1 && (
          <TabList aria-label="Kinds of output" className="page-tabs">
            {["all", ...types].map((type) => (
              <Tab key={type} value={type} title={String(counts.get(type) ?? 0)}>
                {type === "all" ? "All" : type}
              </Tab>
            ))}
          </TabList>
        )}
        <TabPanel
          value={chosen.type ?? "all"}
          asChild
          {...(types.length <= 1 && { role: undefined, "aria-labelledby": undefined })}
        >
          <PageBody>
            {found.length > 0 ? (
              <LongList
                items={found}
                search={`${search} ${chosen.type} ${chosen.owner} ${view}`}
                step={view === "list" ? 40 : 24}
              >
                {(drawn) => (
                  <ul aria-label="Outputs" className={view === "list" ? "ui-things" : "output-grid"} data-tall="">
                    {drawn.map((entry) => (
                      <Entry key={outputKey(entry)} entry={entry} openDialog={openDialog} />
                    ))}
                  </ul>
                )}
              </LongList>
            ) : gathering ? (
              <div role="status" aria-label="Loading outputs" className="output-grid">
                {["a", "b", "c", "d"].map((key) => (
                  <Skeleton key={key} className="aspect-4/3" />
                ))}
              </div>
            ) : failed ? (
              <EmptyState
                icon={<Library />}
                title="Something went wrong loading your outputs."
                actionLabel="Try again"
                onAction={reload}
              />
            ) : narrowed ? (
              <EmptyState icon={<Library />} title="No outputs match" description="Try a different filter or search term." />
            ) : (
              <EmptyState
                icon={<Library />}
                title="No outputs yet"
                description="Anything your workspaces build will show up here."
              >
                <StartWithFormats />
              </EmptyState>
            )}
          </PageBody>
        </TabPanel>
      </Tabs>
      {dialog?.kind === "rename" && <RenameOutputDialog entry={dialog.entry} onClose={close} />}
      {dialog?.kind === "remove" && <RemoveOutputDialog entry={dialog.entry} onClose={close} />}
    </div>
  );
}

function OwnerFilterMenu({
  value,
  counts,
  onChange,
}: {
  value: string;
  /**
   * Number of outputs by owner value, with the same keys as `OWNERS`; a missing key is shown as 0.
   */
  counts: ReadonlyMap<string, number>;
  onChange: (value: string) => void;
}) {
  // The button shows the current choice. Small screens hide its text, so the button also carries
  // the label for assistive technology.
  const { Sign, label } = OWNERS.find((owner) => owner.value === value) ?? OWNERS[0];
  return (
    <Menu
      align="end"
      className="min-w-52"
      trigger={
        <Button aria-label={label}>
          <Sign />
          <span className="max-sm:hidden">{label}</span>
          <ChevronDown className="size-3.5" />
        </Button>
      }
    >
      <MenuRadioGroup
        value={value}
        onChange={onChange}
        options={OWNERS.map(({ value, label, Sign }) => ({
          value,
          label: (
            <span className="flex items-center gap-2">
              <Sign />
              <span className="flex-1">{label}</span>
              <span className="text-ink-faint tabular-nums">{counts.get(value) ?? 0}</span>
            </span>
          ),
        }))}
      />
    </Menu>
  );
}

/** Shown while the library is empty: a start link for each output format. */
function StartWithFormats() {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const formats = useOutputFormats(api);
  // The list is empty while the formats load as well as when there are none, so the heading
  // doesn't appear without links below it.
  if (!formats.length) return null;
  return (
    <section aria-labelledby="start-with" className="grid max-w-140 gap-3">
      <h3 id="start-with" className="text-small text-ink-soft">
        Start with
      </h3>
      <div className="flex flex-wrap justify-center gap-2">
        {formats.map((format) => {
          // The link depends on the format: one that requires setup opens its blueprint page,
          // another opens the start page with the format in the search parameters. The label is
          // made from the noun, such as "New Sheet" for "Sheet".
          const Sign = outputFormatIcon(format.output.icon);
          return (
            <Button key={format.blueprintId} asChild>
              <Link {...(outputFormatStart(format) as LinkProps)} title={format.description}>
                <Sign />
                {newOutputLabel(format.output)}
              </Link>
            </Button>
          );
        })}
      </div>
    </section>
  );
}
