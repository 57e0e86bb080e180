/*
 * Shows whether the server can be reached. One ping per session moves the state from "connecting"
 * to "connected" or "lost", and the state selects the text in the status line.
 */
import type { RpcStub } from "capnweb";
import { useEffect, useState } from "react";
import type { PublicApi } from "../../../server-api/index.ts";

/** The first page: the brand, and whether the server answers. */
export function Welcome({ session }: { session: RpcStub<PublicApi> }) {
  const [state, setState] = useState<"connecting" | "connected" | "lost">("connecting");
  useEffect(() => {
    // The ping tells only about the start. This callback also notices a session that breaks after
    // the ping was answered.
    session.onRpcBroken(() => setState("lost"));
    session.ping().then(
      () => setState("connected"),
      () => setState("lost"),
    );
  }, [session]);
  const words = { connecting: "Connecting…", connected: "Connected to the built-in server", lost: "The server does not answer." };
  return (
    <main className="grid h-full place-content-center justify-items-center gap-4">
      <h1 className="font-[family-name:--font-display] text-[length:--text-display]">
        <strong>velmo</strong> studio
      </h1>
      <p role="status" className="text-ink-soft">
        {words[state]}
      </p>
    </main>
  );
}
