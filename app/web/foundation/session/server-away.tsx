import { useState } from "react";
import { Button } from "../../ui/index.ts";
import { connection } from "./connection.ts";

/** In place of a page whose person is known to nobody while the server is away. They are still signed in. */
export function ServerAway({ sentence }: { sentence: string }) {
  const [trying, setTrying] = useState(false);
  async function tryAgain() {
    setTrying(true);
    await connection.tryAgain();
    setTrying(false);
  }
  return (
    <main className="grid h-full place-content-center justify-items-center gap-4 p-6 text-center">
      <p role="alert" className="max-w-md [overflow-wrap:anywhere]">
        {sentence}
      </p>
      <Button busy={trying} onClick={() => void tryAgain()}>
        Try again
      </Button>
    </main>
  );
}
