import { useState } from "react";
import { Button, CloudOff, EmptyState } from "../../ui/index.ts";
import { connection } from "./connection.ts";
import { SERVER_AWAY } from "./session.ts";

/** In place of a page whose person is known to nobody while the server is away. They are still signed in. */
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
        description={sentence === SERVER_AWAY && "Velmo keeps trying. What you typed is still here."}
      >
        <Button variant="primary" busy={trying} onClick={() => void tryAgain()}>
          Try again
        </Button>
      </EmptyState>
    </main>
  );
}
