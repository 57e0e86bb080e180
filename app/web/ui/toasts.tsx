/*
 * Keeps a module-level list of toasts that code outside React can change, and renders it.
 * Additions and removals go through `change`, which replaces the array and tells the subscribers,
 * so `Toaster` renders again. Closing by time is up to each mounted row, which runs its own timer
 * and then removes its toast by id.
 */
import { useEffect, useState, useSyncExternalStore } from "react";
import { createListeners } from "../../common/listeners.ts";
import { Button, IconButton } from "./button.tsx";
import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from "./icons.ts";

export type Toast = {
  title: string;
  description?: string;
  /** URL that the toast links to. */
  url?: string;
  variant?: "info" | "success" | "warning" | "error";
  /** One follow-up action, such as "Undo". */
  action?: { label: string; onClick: () => void };
};
/**
 * `stays` is the resolved time in ms, where 0 means no timer. `id` is both the React key and the
 * handle for removal.
 */
type Shown = Toast & { id: number; stays: number };

const READING_TIME = 5_000;
let shown: readonly Shown[] = [];
let last = 0;
const { subscribe, tell } = createListeners();
/**
 * Needs a new array for every change: `useSyncExternalStore` compares snapshots by identity, so a
 * list mutated in place wouldn't render again.
 */
const change = (next: readonly Shown[]) => {
  shown = next;
  tell();
};
/**
 * An id that is already gone removes nothing, so a timer, a signal and a button may all close the
 * same toast.
 */
const remove = (id: number) => change(shown.filter((toast) => toast.id !== id));

/**
 * Defined outside the component to keep its identity, otherwise React would subscribe again on
 * every render.
 */
const followSight = (tell: () => void) => {
  document.addEventListener("visibilitychange", tell);
  return () => document.removeEventListener("visibilitychange", tell);
};

/**
 * Shows the result of an action. Replaces an existing toast with the same text. `timeout` is in ms; 0 keeps the toast until it is closed.
 * The toast closes when `signal` is aborted.
 */
export function addToast(toast: Toast, { timeout, signal }: { timeout?: number; signal?: AbortSignal } = {}): void {
  // A description of 100 characters with an action gives 5000 + 3000 + 3000 = 11000 ms. `??` lets
  // an explicit 0 through.
  const stays = timeout ?? READING_TIME + (toast.description?.length ?? 0) * 30 + (toast.action || toast.url ? 3_000 : 0);
  // Variant and action aren't compared, so the same text with another variant also replaces the
  // old toast.
  const others = shown.filter(
    (item) => item.title !== toast.title || item.description !== toast.description || item.url !== toast.url,
  );
  // A replacement gets a new id too. Its row therefore mounts afresh with a full timeout, and
  // aborting the signal of the replaced toast doesn't close it.
  const id = ++last;
  // Keeps the newest four. A fifth toast pushes out the oldest, even one with a timeout of 0.
  change([...others, { ...toast, id, stays }].slice(-4));
  signal?.addEventListener("abort", () => remove(id), { once: true });
}

const ICONS = { info: Info, success: CircleCheck, warning: TriangleAlert, error: CircleAlert };

/** Renders the toasts. Must be mounted exactly once. */
export function Toaster() {
  const toasts = useSyncExternalStore(subscribe, () => shown);
  return (
    <section aria-label="Notifications" aria-live="polite">
      <ol className="ui-toasts">
        {toasts.map((toast) => (
          <ToastRow key={toast.id} toast={toast} />
        ))}
      </ol>
    </section>
  );
}

function ToastRow({ toast }: { toast: Shown }) {
  const [held, setHeld] = useState(false);
  const unseen = useSyncExternalStore(followSight, () => document.hidden);
  useEffect(() => {
    // The timeout is paused while the pointer is over the toast or the page is hidden.
    if (held || unseen || !toast.stays) return;
    // After a pause the full time runs again, not the rest: a 5000 ms toast left by the pointer
    // stays another 5000 ms. Adding or removing other toasts keeps this object, so its timer goes
    // on.
    const timer = setTimeout(() => remove(toast.id), toast.stays);
    return () => clearTimeout(timer);
  }, [held, unseen, toast]);
  const Sign = ICONS[toast.variant ?? "info"];
  return (
    <li
      className="ui-toast"
      data-variant={toast.variant ?? "info"}
      role={toast.variant === "error" ? "alert" : undefined}
      onPointerEnter={() => setHeld(true)}
      onPointerLeave={() => setHeld(false)}
      onFocus={() => setHeld(true)}
      onBlur={() => setHeld(false)}
    >
      <Sign />
      <div className="min-w-0 flex-1 py-px [overflow-wrap:anywhere]">
        <strong className="font-medium">{toast.title}</strong>
        {toast.description && <p className="whitespace-pre-line break-words text-ink-soft">{toast.description}</p>}
        {toast.url && (
          <a href={toast.url} target="_blank" rel="noopener noreferrer" className="block text-link hover:underline">
            {toast.url.replace(/^https?:\/\//, "")}
          </a>
        )}
      </div>
      {toast.action && (
        <Button
          size="small"
          className="-my-1"
          onClick={() => {
            // Removed first, so the toast is gone even if the callback throws.
            remove(toast.id);
            toast.action?.onClick();
          }}
        >
          {toast.action.label}
        </Button>
      )}
      <IconButton label="Dismiss" size="small" className="-my-1" onClick={() => remove(toast.id)}>
        <X />
      </IconButton>
    </li>
  );
}
