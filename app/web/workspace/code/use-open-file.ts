import { useEffect, useRef, useState } from "react";

type Given = {
  filesRoot: string;
  /** The listed files. */
  names: readonly string[];
  chatId: number | null;
  isAgentActive: boolean;
  /** The file that the agent is writing. */
  streamingActiveFile: string | null;
};

/** Returns the open file: the one that the person chose, otherwise the one that the agent is writing, otherwise the first. */
export function useOpenFile({ filesRoot, names, chatId, isAgentActive, streamingActiveFile }: Given) {
  const [open, setOpen] = useState<{ filesRoot: string; chatId: number | null; name: string } | null>(null);
  const picked = useRef(false);
  const agentFile = useRef<string | null>(null);
  const here = open?.filesRoot === filesRoot ? open : null;
  const listed = here !== null && names.includes(here.name);
  // A missing file counts as deleted only in the chat where it was opened. Other chats may not have it.
  const current = here && (listed || here.chatId === chatId) ? here.name : null;
  const show = (name: string | null) => setOpen(name === null ? null : { filesRoot, chatId, name });

  useEffect(() => {
    picked.current = false;
  }, [filesRoot, chatId]);
  useEffect(() => {
    agentFile.current = null;
  }, [chatId]);
  useEffect(() => {
    if (!isAgentActive) return;
    picked.current = false;
    agentFile.current = null;
  }, [isAgentActive]);
  useEffect(() => {
    if (streamingActiveFile) agentFile.current = streamingActiveFile;
    const wanted = agentFile.current;
    if (wanted && !picked.current && names.includes(wanted)) show(wanted);
  }, [isAgentActive, names, chatId, filesRoot, streamingActiveFile]);
  const first = names[0];
  useEffect(() => {
    if (current === null && first !== undefined) show(first);
    else if (current !== null && listed && here?.chatId !== chatId) show(current);
  }, [current, first, listed, chatId, filesRoot]);

  return {
    openFile: current,
    /** The open file was deleted by someone else. */
    isGone: current !== null && !listed,
    /** Opens a file for the person, also after they created, renamed or deleted one. Their choice stays until the agent's next turn. */
    pick(name: string | null) {
      if (name !== current) picked.current = true;
      show(name);
    },
  };
}
