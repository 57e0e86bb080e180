import { useEffect, useRef, useState } from "react";

type Given = {
  filesRoot: string;
  /** The files there are, as they are listed. */
  names: readonly string[];
  chatId: number | null;
  isAgentActive: boolean;
  /** The file that the agent is writing now. */
  streamingActiveFile: string | null;
};

/** Which file is open: the one that the person picked, else the one that the agent writes, else the first. */
export function useOpenFile({ filesRoot, names, chatId, isAgentActive, streamingActiveFile }: Given) {
  const [open, setOpen] = useState<{ filesRoot: string; chatId: number | null; name: string } | null>(null);
  const picked = useRef(false);
  const agentFile = useRef<string | null>(null);
  const here = open?.filesRoot === filesRoot ? open : null;
  const listed = here !== null && names.includes(here.name);
  // Gone with the chat that it was seen in, it is no loss; otherwise somebody has taken it away.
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
    /** Somebody else has taken the open file away. */
    isGone: current !== null && !listed,
    /** The person's own choice, also by making, naming or deleting a file: it holds until the agent's next turn. */
    pick(name: string | null) {
      if (name !== current) picked.current = true;
      show(name);
    },
  };
}
