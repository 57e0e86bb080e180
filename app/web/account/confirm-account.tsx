import { Button } from "../ui/index.ts";

type Props = { username: string; busy?: boolean; onConfirm: () => void };

/** Asks before an e-mailed link confirms an address: another person may have created the account with it, and knows its password. */
export function ConfirmAccount({ username, busy = false, onConfirm }: Props) {
  return (
    <>
      <p className="text-read text-ink-soft">
        {username ? `The account “${username}”` : "An account"} was created with your email address. Confirm only if that was you.
        Otherwise close this page.
      </p>
      <Button variant="primary" busy={busy} onClick={onConfirm}>
        Confirm email
      </Button>
    </>
  );
}
