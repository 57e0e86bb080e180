import type { ChatMessage } from "../../../server-api/index.ts";
import { LiveVoiceOverlay } from "../voice/live-voice-overlay.tsx";
import { blockedReason } from "./action-rows.tsx";
import type { useSending } from "./use-sending.ts";

/** Returns everything that the agent has answered since the person's last message, including the text that is streaming. */
function liveReplyText(messages: readonly ChatMessage[], streaming: string): string {
  const asked = messages.findLastIndex(({ type, author }) => type === "message" && author.type === "user");
  const said = messages.slice(asked + 1).map((entry) => (entry.type === "message" ? entry.message : ""));
  return [...said, streaming].filter((text) => text.trim()).join("\n\n");
}

type Props = {
  messages: readonly ChatMessage[];
  /** Streamed text of the current answer. */
  streaming: string;
  working: boolean;
  sending: ReturnType<typeof useSending>;
  onClose: () => void;
};

/** Voice conversation in the chat on screen. If no chat is open, the first spoken message starts one. */
export function LiveConversation({ messages, streaming, working, sending, onClose }: Props) {
  return (
    <LiveVoiceOverlay
      replyText={liveReplyText(messages, streaming)}
      agentActive={working}
      blockedReason={blockedReason(messages)}
      send={sending.say}
      stopAgent={() => void sending.stop()}
      onClose={onClose}
    />
  );
}
