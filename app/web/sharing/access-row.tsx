import { type ReactNode, useLayoutEffect, useRef } from "react";
import type { Dependent } from "../../../server-api/index.ts";
import { formatList } from "../../common/format-list.ts";
import { Button, Checkbox, focusIfLost, IconButton, X } from "../ui/index.ts";
import type { Removal } from "./use-removal.ts";

/** Confirm and cancel buttons in place of the row's usual controls. */
export function InlineConfirm({
  label,
  busy,
  busyLabel,
  onConfirm,
  onCancel,
}: {
  label: string;
  busy: boolean;
  busyLabel?: string;
  onConfirm: () => void;
  onCancel: () => void;
}) {
  return (
    <div className="share-arrives flex flex-none items-center gap-1">
      <Button variant="danger" busy={busy} onClick={onConfirm}>
        {busy ? (busyLabel ?? `${label}…`) : label}
      </Button>
      <IconButton label="Cancel" disabled={busy} onClick={onCancel}>
        <X />
      </IconButton>
    </div>
  );
}

/** People who would also lose access, each with a checkbox to keep it. */
function KeepAccessChecklist({
  dependents,
  keepSet,
  onKeepSetChange,
}: {
  dependents: Dependent[];
  keepSet: ReadonlySet<string>;
  onKeepSetChange: (next: ReadonlySet<string>) => void;
}) {
  return (
    <ul className="-mx-2">
      {dependents.map(({ profile: { id, name, username } }) => (
        <li key={id} className={`rounded-control px-2 py-1 ${keepSet.has(id) ? "bg-ink/5" : ""}`}>
          <Checkbox
            checked={keepSet.has(id)}
            onCheckedChange={(checked) => {
              const next = new Set(keepSet);
              if (checked) next.add(id);
              else next.delete(id);
              onKeepSetChange(next);
            }}
            label={
              <>
                {name} <span className="ml-1 text-small text-ink-soft">{username ?? id}</span>
              </>
            }
          />
        </li>
      ))}
    </ul>
  );
}

/** Apps that would stop working for everyone, given the people whose access is kept. */
function AppsThatStop({ removal: { apps, dependents, keepSet } }: { removal: Removal }) {
  const leaving = dependents.filter(({ profile }) => !keepSet.has(profile.id));
  const stopping = new Set([...apps, ...leaving.flatMap((person) => person.apps ?? [])]);
  if (!stopping.size) return null;
  const names = formatList([...stopping].map((title) => `“${title}”`));
  return (
    <p className="mt-2 ml-11 text-small text-bad">
      {names} {stopping.size > 1 ? "stop" : "stops"} working until somebody else connects what{" "}
      {leaving.length ? "these people" : "this person"} connected.
    </p>
  );
}

const DANGER = '[data-variant="danger"], [data-danger]';

/** Keeps keyboard focus in place: on the control that replaced the last one, or on the next row if this one was removed. */
function useFocusRestoration(isAsking: boolean) {
  const row = useRef<HTMLLIElement>(null);
  const wasAsking = useRef(isAsking);
  useLayoutEffect(() => {
    if (wasAsking.current === isAsking) return;
    wasAsking.current = isAsking;
    focusIfLost(() => row.current?.querySelector<HTMLElement>(DANGER));
  }, [isAsking]);
  useLayoutEffect(() => {
    const own = row.current!;
    return () => {
      const dialog = own.closest("[role=dialog]");
      const list = own.parentElement!;
      const place = [...list.children].indexOf(own);
      focusIfLost(() => {
        const next = list.isConnected ? (list.children[place] ?? list.lastElementChild) : null;
        return next?.querySelector<HTMLElement>(DANGER) ?? dialog?.querySelector("input");
      });
    };
  }, []);
  return row;
}

/** A person or a link with its actions. While it is being removed, the row lists who else is affected. */
export function AccessRow({
  picture,
  title,
  detail,
  touched,
  removal,
  confirming,
  question,
  onConfirm,
  onCancel,
  onKeep,
  children,
}: {
  picture: ReactNode;
  title: ReactNode;
  detail: ReactNode;
  touched?: boolean;
  /** Set while this row is being removed. */
  removal?: Removal | null;
  confirming?: boolean;
  /** A question that names the people who would also lose access. */
  question?: string;
  onConfirm?: () => void;
  onCancel?: () => void;
  onKeep?: (next: ReadonlySet<string>) => void;
  children?: ReactNode;
}) {
  const row = useFocusRestoration(Boolean(removal));
  return (
    <li
      ref={row}
      data-own-escape={removal ? "" : undefined}
      onKeyDown={(event) => removal && !confirming && event.key === "Escape" && onCancel?.()}
      className={`group -mx-3 rounded-card px-3 py-2 ${removal ? "bg-bad-tint" : touched ? "share-touched" : ""}`}
    >
      <div className="flex min-h-8 items-center gap-3">
        {picture}
        <div className="min-w-0 flex-1">
          <div className="truncate font-medium">{title}</div>
          <div className="truncate text-small text-ink-soft">{detail}</div>
        </div>
        {removal ? (
          <InlineConfirm
            label={removal.kind === "remove" ? "Remove" : "Revoke"}
            busy={removal.previewing || confirming === true}
            busyLabel={removal.previewing ? "Checking…" : undefined}
            onConfirm={() => onConfirm?.()}
            onCancel={() => onCancel?.()}
          />
        ) : (
          children
        )}
      </div>
      {removal && <AppsThatStop removal={removal} />}
      {removal && removal.dependents.length > 0 && (
        <div className="mt-2 ml-11 grid gap-1 border-line border-t pt-2">
          <p className="text-small text-ink-soft">{question}</p>
          <KeepAccessChecklist
            dependents={removal.dependents}
            keepSet={removal.keepSet}
            onKeepSetChange={(next) => onKeep?.(next)}
          />
        </div>
      )}
    </li>
  );
}

/** As in "1 other person loses" and "2 people lose". */
export const peopleLose = (count: number, other = "") => `${count} ${other}${count === 1 ? "person loses" : "people lose"}`;
