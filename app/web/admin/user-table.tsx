/*
 * Draws one page of accounts from the `COLUMNS` array, which supplies the column widths, the head
 * and the cells, so the three stay in step. A cell function returns its own `td` or `th`, which is
 * why the rows wrap the results in keyed fragments. The table changes no account itself: the
 * button in a row hands the account to `onChange`. The widths also add up to the minimum width
 * that the surrounding panel uses.
 */
import { Fragment, type ReactNode } from "react";
import type { AdminUser } from "../../../server-api/index.ts";
import { formatTokenCount } from "../../common/amounts.ts";
import { Button } from "../ui/index.ts";
import { methodLabel, paymentLines, renewalLine, type Tone } from "./format-billing.ts";

const COLORS: Record<Tone, string> = { good: "text-good", warn: "text-warn", bad: "text-bad", soft: "text-ink-soft" };

type Props = { users: readonly AdminUser[]; onChange: (user: AdminUser) => void };
/**
 * `title` doubles as the React key, so titles must differ and only one column can have an empty
 * one.
 */
type Column = {
  title: string;
  /** In pixels. */
  width: number;
  /** Gets the remaining width of the table; `width` is its minimum. */
  grows?: true;
  /** The title also covers the next column, which has none. */
  wideTitle?: true;
  cell: (user: AdminUser, onChange: Props["onChange"]) => ReactNode;
};

/**
 * A column with `wideTitle` must be followed by the one without a title: its head spans both. The
 * widths add up to 984.
 */
const COLUMNS: readonly Column[] = [
  {
    title: "User",
    width: 120,
    // A row header rather than a plain cell, so that screen readers can name the row by its user.
    cell: ({ username }) => (
      <th scope="row" className="truncate font-semibold!" title={username}>
        {username}
      </th>
    ),
  },
  {
    title: "Email",
    width: 140,
    grows: true,
    cell: ({ email }) => (
      <td className="truncate text-ink-soft" title={email}>
        {email || "—"}
      </td>
    ),
  },
  { title: "Plan", width: 208, wideTitle: true, cell: (user) => <PlanCell user={user} /> },
  {
    title: "",
    width: 84,
    // The label includes the user name because the visible text is the same in each row.
    cell: (user, onChange) => (
      <td>
        {/* Older servers return no id and find accounts by e-mail address only. */}
        <Button
          size="small"
          aria-label={`Change plan for ${user.username}`}
          disabled={!user.id && !user.email}
          onClick={() => onChange(user)}
        >
          Change
        </Button>
      </td>
    ),
  },
  { title: "Payment", width: 160, cell: (user) => <PaymentCell user={user} /> },
  {
    title: "Sign-in",
    width: 112,
    cell: ({ signInMethod }) => {
      const method = methodLabel(signInMethod);
      // Turns "password" into "Password". The label must have at least one character, since
      // `method[0]` of an empty string is undefined.
      return <td className="text-ink-soft">{method[0]!.toUpperCase() + method.slice(1)}</td>;
    },
  },
  {
    title: "Verified",
    width: 64,
    cell: ({ emailVerified }) => <td className={emailVerified ? "text-good" : "text-warn"}>{emailVerified ? "Yes" : "No"}</td>,
  },
  {
    title: "AI tokens",
    width: 96,
    // Without a positive limit only the used amount is shown. The comparison yields false rather
    // than 0, which React would print.
    cell: ({ dailyAiRequests, dailyAiLimit }) => (
      <td className="tabular-nums">
        {formatTokenCount(dailyAiRequests)}
        {dailyAiLimit > 0 && <span className="text-ink-soft"> / {formatTokenCount(dailyAiLimit)}</span>}
      </td>
    ),
  },
];

/** In pixels, without the table's margins. */
export const USER_TABLE_MIN_WIDTH = COLUMNS.reduce((sum, { width }) => sum + width, 0);

/** One page of the user list. */
export function UserTable({ users, onChange }: Props) {
  // The growing column gets no width of its own. An empty title renders no head cell, because the
  // title before it spans two columns. Rows fall back to the user name as key when there is no id.
  return (
    <table className="admin-table">
      <colgroup>
        {COLUMNS.map(({ title, width, grows }) => (
          <col key={title} style={grows ? undefined : { width }} />
        ))}
      </colgroup>
      <thead>
        <tr>
          {COLUMNS.map(
            ({ title, wideTitle }) =>
              title && (
                <th key={title} colSpan={wideTitle && 2}>
                  {title}
                </th>
              ),
          )}
        </tr>
      </thead>
      <tbody>
        {users.map((user) => (
          <tr key={user.id ?? user.username}>
            {COLUMNS.map(({ title, cell }) => (
              <Fragment key={title}>{cell(user, onChange)}</Fragment>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

function PlanCell({ user }: { user: AdminUser }) {
  // Null when there is nothing to say about renewal: the second line is then empty and has no
  // tooltip.
  const renewal = renewalLine(user);
  return (
    <td>
      {user.loadFailed ? (
        <span className="text-warn">Couldn't load</span>
      ) : (
        <strong className="font-semibold">{user.plan}</strong>
      )}
      <span className="block truncate text-small leading-4 text-ink-soft" title={renewal ?? undefined}>
        {renewal}
      </span>
    </td>
  );
}

/**
 * The first line has normal size and later ones are smaller. The text is the key, so an account's
 * lines must differ from each other.
 */
function PaymentCell({ user }: { user: AdminUser }) {
  const payments = paymentLines(user);
  return (
    <td>
      {payments.length
        ? payments.map(({ text, tone, title }, index) => (
            <span key={text} title={title} className={`block ${index ? "text-small leading-4" : ""} ${COLORS[tone]}`}>
              {text}
            </span>
          ))
        : "—"}
    </td>
  );
}
