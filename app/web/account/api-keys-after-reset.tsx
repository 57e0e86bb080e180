import { type ReactNode, useState } from "react";
import type { AccountStub, RootStub } from "../foundation/session/rpc-session.ts";
import { Button, Notice } from "../ui/index.ts";
import { useFormSubmit } from "./use-form-submit.ts";

type OnToken = (token: string) => void | Promise<void>;

async function withAccount<Result>(root: RootStub, token: string, work: (account: AccountStub) => PromiseLike<Result>) {
  const account = (await root.authenticate(token)) as unknown as AccountStub;
  try {
    return await work(account);
  } finally {
    account[Symbol.dispose]();
  }
}

/**
 * Last step of a password reset. API keys don't depend on the password, so they still work. Returns a function to call with the new session
 * token, which calls `onSuccess`, and the step to show if the account has keys, or if that is unknown.
 */
export function useApiKeyStep(root: RootStub, onSuccess: OnToken): [finishReset: OnToken, step: ReactNode] {
  const [step, setStep] = useState<{ token: string; title: string } | null>(null);
  async function finishReset(next: string) {
    // The password is changed already. A failure here must not look as if it weren't.
    const hasKeys = await withAccount(root, next, (account) => account.hasApiKeys()).catch(() => null);
    if (hasKeys === false) await onSuccess(next);
    else setStep({ token: next, title: hasKeys ? "Your API keys still work" : "If you have API keys, they still work" });
  }
  return [finishReset, step && <ApiKeyStep root={root} {...step} onSuccess={onSuccess} />];
}

type StepProps = { root: RootStub; token: string; title: string; onSuccess: OnToken };

function ApiKeyStep({ root, token, title, onSuccess }: StepProps) {
  const task = useFormSubmit();
  const revoke = () =>
    task.run("Could not revoke the keys", async () => {
      await withAccount(root, token, (account) => account.revokeAllApiKeys());
      await onSuccess(token);
      return undefined;
    });
  const keep = () =>
    task.run("Could not sign in", async () => {
      await onSuccess(token);
      return undefined;
    });
  return (
    <div className="grid gap-3.5">
      <h2 className="text-title">Password changed</h2>
      <Notice
        title={title}
        action={
          <Button size="small" variant="danger" busy={task.busy} onClick={revoke}>
            Revoke them
          </Button>
        }
      >
        Revoke them if someone else may know one. Programs that use them then stop working.
      </Notice>
      {task.error && <Notice tone="bad">{task.error}</Notice>}
      <Button variant="primary" size="large" disabled={task.busy} onClick={keep}>
        Continue
      </Button>
    </div>
  );
}
