/*
 * Renders a task's activity as a scrolling log. `useTaskActivity` supplies the entries and the
 * output by entry id, entries about other folders' repositories are filtered out, and each
 * remaining entry becomes a card that receives only its own output. The callbacks pass through
 * `useSteady` first, so new functions from the parent don't change the cards' props.
 */
import { useRef } from "react";
import type { ActivityEntry } from "../../../../bridge/records.ts";
import { AutoScrollArea } from "../../../chat/auto-scroll.tsx";
import { samePath } from "../../../engine/paths.ts";
import { ActivityEntryCard, type EntryActions } from "./entry-card.tsx";
import { useTaskActivity } from "./use-task-activity.ts";

export type ActivityFeedProps = { sessionId: string; folder: string } & EntryActions;

/** Git status entries have no task and are sent for each folder that Velmo reads. */
const isOtherRepository = (entry: ActivityEntry, folder: string) =>
  entry.kind === "connection" && entry.target === "repo" && !samePath(entry.directory, folder);

/** Live list of the agent's steps. */
export function ActivityFeed({ sessionId, folder, ...leads }: ActivityFeedProps) {
  const { entries: all, output, available, ready } = useTaskActivity(sessionId);
  // Filtering comes before the check for an empty list, so a task with nothing but entries of
  // other repositories gets the "Nothing has happened yet" text.
  const entries = all.filter((entry) => !isOtherRepository(entry, folder));
  const { onOpenFile, onOpenOutput } = useSteady(leads);

  if (!available) return <p className="p-4 text-ink-soft">Live activity is part of the Velmo desktop app.</p>;
  // Until the hook is ready, an empty list doesn't yet mean that nothing has happened.
  if (!ready) return null;
  if (!entries.length) {
    return (
      <p className="p-4 text-ink-soft">
        Nothing has happened yet. When Velmo reads or changes files, runs commands, or connects to a server, each step appears
        here as it happens.
      </p>
    );
  }
  return (
    <AutoScrollArea className="h-full py-2" label="Agent activity" role="log">
      {entries.map((entry) => (
        <ActivityEntryCard
          key={entry.id}
          entry={entry}
          folder={folder}
          onOpenFile={onOpenFile}
          onOpenOutput={onOpenOutput}
          output={output[entry.id]}
        />
      ))}
    </AutoScrollArea>
  );
}

/** Returns callbacks with a stable identity, so that only changed cards render again. */
function useSteady(leads: EntryActions): EntryActions {
  const latest = useRef(leads);
  latest.current = leads;
  // React keeps the object of the first render. Its functions read `latest.current` when called,
  // so they still reach the callbacks of the newest render.
  return useRef<EntryActions>({
    onOpenFile: (path, changed) => latest.current.onOpenFile(path, changed),
    onOpenOutput: (id) => latest.current.onOpenOutput(id),
  }).current;
}
