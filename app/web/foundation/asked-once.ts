import { useEffect, useState } from "react";
import type { AccountStub } from "./rpc-session.ts";

/**
 * Makes a hook for something that the server is asked for once in a session, however many screens show it: `none` until
 * the answer is there. A failure is logged, and the next screen asks again.
 */
export function askedOnce<Answer>(
  ask: (api: AccountStub) => PromiseLike<Answer>,
  none: Answer,
  failure: string,
): (api: AccountStub | null | undefined) => Answer {
  const requests = new WeakMap<AccountStub, Promise<Answer>>();
  function request(api: AccountStub): Promise<Answer> {
    const known = requests.get(api);
    if (known) return known;
    const answer = Promise.resolve(ask(api));
    requests.set(api, answer);
    answer.catch((error) => {
      console.error(failure, error);
      requests.delete(api);
    });
    return answer;
  }
  return (api) => {
    const [answer, setAnswer] = useState(none);
    useEffect(() => {
      if (!api) return;
      let current = true;
      request(api).then(
        (value) => current && setAnswer(() => value),
        () => {},
      );
      return () => {
        current = false;
      };
    }, [api]);
    return answer;
  };
}
