import type { AdminUser } from "../../../server-api/index.ts";
import { formatTokenCount } from "../../common/amounts.ts";
import { Button } from "../ui/index.ts";
import { methodLabel, paymentLines, renewalLine, type Tone } from "./format-billing.ts";

const COLORS: Record<Tone, string> = { good: "text-good", warn: "text-warn", bad: "text-bad", soft: "text-ink-soft" };

type Props = { users: readonly AdminUser[]; onChange: (user: AdminUser) => void };

/** One page of the user list. */
export function UserTable({ users, onChange }: Props) {
  return (
    <table className="admin-table">
      <colgroup>
        <col className="w-[120px]" />
        <col />
        <col className="w-[208px]" />
        <col className="w-[84px]" />
        <col className="w-[160px]" />
        <col className="w-28" />
        <col className="w-16" />
        <col className="w-24" />
      </colgroup>
      <thead>
        <tr>
          <th>User</th>
          <th>Email</th>
          <th colSpan={2}>Plan</th>
          <th>Payment</th>
          <th>Sign-in</th>
          <th>Verified</th>
          <th>AI tokens</th>
        </tr>
      </thead>
      <tbody>
        {users.map((user) => (
          <UserRow key={user.id ?? user.username} user={user} onChange={onChange} />
        ))}
      </tbody>
    </table>
  );
}

function UserRow({ user, onChange }: { user: AdminUser; onChange: Props["onChange"] }) {
  const { username, email, plan, loadFailed, signInMethod, emailVerified, dailyAiRequests, dailyAiLimit } = user;
  const renewal = renewalLine(user);
  const payments = paymentLines(user);
  const method = methodLabel(signInMethod);
  return (
    <tr>
      <th scope="row" className="truncate font-semibold!" title={username}>
        {username}
      </th>
      <td className="truncate text-ink-soft" title={email}>
        {email || "—"}
      </td>
      <td>
        {loadFailed ? <span className="text-warn">Couldn't load</span> : <strong className="font-semibold">{plan}</strong>}
        <span className="block truncate text-small leading-4 text-ink-soft" title={renewal ?? undefined}>
          {renewal}
        </span>
      </td>
      <td>
        {/* Older servers return no id and find accounts by e-mail address only. */}
        <Button
          size="small"
          aria-label={`Change plan for ${username}`}
          disabled={!user.id && !email}
          onClick={() => onChange(user)}
        >
          Change
        </Button>
      </td>
      <td>
        {payments.length
          ? payments.map(({ text, tone, title }, index) => (
              <span key={text} title={title} className={`block ${index ? "text-small leading-4" : ""} ${COLORS[tone]}`}>
                {text}
              </span>
            ))
          : "—"}
      </td>
      <td className="text-ink-soft">{method[0]!.toUpperCase() + method.slice(1)}</td>
      <td className={emailVerified ? "text-good" : "text-warn"}>{emailVerified ? "Yes" : "No"}</td>
      <td className="tabular-nums">
        {formatTokenCount(dailyAiRequests)}
        {dailyAiLimit > 0 && <span className="text-ink-soft"> / {formatTokenCount(dailyAiLimit)}</span>}
      </td>
    </tr>
  );
}
