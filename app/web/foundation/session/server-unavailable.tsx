import { useState } from "react";
import { Button, CloudOff, EmptyState } from "../../ui/index.ts";
import { connection } from "./connection.ts";
import { SERVER_UNREACHABLE } from "./session.ts";

/** Page shown if the server can't be reached and the account is therefore unknown. The person stays signed in. */
export function ServerUnavailable({ sentence }: { sentence: string }) {
  const [trying, setTrying] = useState(false);
  async function tryAgain() {
    setTrying(true);
    await connection.tryAgain();
    setTrying(false);
  }
  return (
    <main className="h-full" role="alert">
      <EmptyState
        page
        icon={<CloudOff />}
        title={sentence.replace(/\.$/, "")}
        description={sentence === SERVER_UNREACHABLE && "Velmo keeps trying. What you typed is still here."}
      >
        <Button variant="primary" busy={trying} onClick={() => void tryAgain()}>
          Try again
        </Button>
      </EmptyState>
    </main>
  );
}
