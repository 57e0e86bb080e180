/*
 * Starts the local engine through the desktop bridge and shows the current folder in the file
 * browser. The folder comes from the shared folder state and, until that has one, from a single
 * query after the start. Before the browser appears, the tab passes through messages for no
 * desktop app, a failure, loading and no folder.
 */
import { useEffect, useState } from "react";
import { ENGINE_START_MESSAGES, getLocalBridge } from "../engine/engine-client.ts";
import { baseName } from "../engine/paths.ts";
import { filesVersionOf, useLocalFolderState } from "../engine/use-local-folder-state.ts";
import { Button, Folder } from "../ui/index.ts";
import { failureText } from "./files-bridge.ts";
import { LocalFileBrowser } from "./local-file-browser.tsx";

/**
 * Same messages as elsewhere, except that `auth` is worded for files. The later key wins over the
 * spread one.
 */
const FILE_START_MESSAGES: Readonly<Record<string, string>> = {
  ...ENGINE_START_MESSAGES,
  auth: "Sign in to Velmo to see the files on this computer.",
};

/** Files of the current folder: the folder of the last opened task, or one that the person has chosen since. */
export function LocalFilesTab() {
  const [bridge] = useState(getLocalBridge);
  const state = useLocalFolderState();
  const [first, setFirst] = useState<string | null>(null);
  // The shared state goes first, so a folder chosen later replaces the one read at the start.
  const folder = state?.folder?.dir ?? first;
  // Needed besides `first`, since null there can mean either that the question is still open or
  // that there is no folder.
  const [known, setKnown] = useState(false);
  const [error, setError] = useState<string | null>(null);
  useEffect(() => {
    if (!bridge) return;
    // Turned off by the cleanup, so that an answer arriving after unmounting changes no state.
    let current = true;
    const begin = async () => {
      const started = await bridge.start();
      // A refused start is thrown to share the handler of rejected calls. A reason without its own
      // message gets the one for `failed`.
      if (!started.ok) throw new Error(FILE_START_MESSAGES[started.reason] ?? FILE_START_MESSAGES.failed);
      const folders = await bridge.folders();
      if (!current) return;
      setFirst(folders.current);
      setKnown(true);
    };
    begin().catch((error) => current && setError(failureText(error, FILE_START_MESSAGES.failed!)));
    return () => {
      current = false;
    };
  }, [bridge]);
  async function pick() {
    try {
      // The result is not used: a newly chosen folder reaches this tab through the shared state.
      await bridge?.pickFolder();
    } catch (error) {
      setError(failureText(error, "The folder could not be opened."));
    }
  }

  if (!bridge) return <p className="p-4 text-ink-soft">Files on this computer are part of the Velmo desktop app.</p>;
  if (error) return <p className="p-4 text-ink-soft">{error}</p>;
  if (!known) return <p className="p-4 text-ink-soft">Opening the folder…</p>;
  const change = (
    <Button size="small" title="Choose the folder Velmo Code works in" onClick={() => void pick()}>
      Change folder…
    </Button>
  );
  if (!folder) {
    return (
      <div className="grid h-full place-content-center justify-items-center gap-4 p-6 text-ink-soft">
        No folder is open yet.
        {change}
      </div>
    );
  }
  // The key makes a different folder mount a new browser, so the query, open files and errors of
  // the previous one don't carry over.
  return (
    <div className="flex h-full flex-col">
      <header className="flex h-11 flex-none items-center gap-2 border-b border-line px-3">
        <Folder className="flex-none text-ink-soft" />
        <span className="min-w-0 flex-1 truncate font-medium" title={folder}>
          {baseName(folder)}
        </span>
        {change}
      </header>
      <div className="min-h-0 flex-1">
        <LocalFileBrowser key={folder} folder={folder} refreshKey={filesVersionOf(state)} />
      </div>
    </div>
  );
}
