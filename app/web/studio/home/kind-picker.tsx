/*
 * Lets the user choose a kind from a panel of tiles and then opens that kind's page. The `picker`
 * value selects a title and a list of groups, and each group filters STUDIO_KINDS, so tiles keep
 * the order of that list. A click on a tile calls onClose and then navigates, while Escape and the
 * close button just call onClose. The parent owns whether the panel is open; nothing here hides
 * it.
 */
import { useNavigate } from "@tanstack/react-router";
import { useEffect, useId } from "react";
import { IconButton, X } from "../../ui/index.ts";
import { KIND_THUMBNAILS } from "./kind-drawings.tsx";
import { KIND_PICKERS, type KindPicker, STUDIO_KINDS, type StudioKind } from "./kinds.ts";

/**
 * Takes the id and not the kind object. An id without a drawing gives an empty span, not an error.
 */
export function KindThumbnail({ kind }: { kind: string }) {
  return <span className="kind-thumbnail">{KIND_THUMBNAILS[kind]}</span>;
}

/**
 * Defined outside the component so that its identity stays the same. React calls a ref function
 * again whenever it is a new one, so an inline version would pull the focus back to the panel on
 * each render. On unmount it gets null, hence the optional call.
 */
const focusOnce = (element: HTMLElement | null) => element?.focus({ preventScroll: true });

/** Shows all kinds of one category in place of the home page's cards. */
export function KindPickerDialog({ picker, onClose }: { picker: KindPicker; onClose: () => void }) {
  const { title, groups } = KIND_PICKERS[picker];
  // Generated so that the panel's label can't clash with another id in the page.
  const heading = useId();
  const navigate = useNavigate();
  // Subscribes again whenever onClose changes, so the listener never calls an outdated one. A
  // parent that passes a new function on each render causes a new subscription each time, which
  // works but is needless.
  useEffect(() => {
    // An Escape that another handler has already consumed with preventDefault is ignored, so one
    // key press doesn't also close the panel.
    const press = (event: KeyboardEvent) => event.key === "Escape" && !event.defaultPrevented && onClose();
    window.addEventListener("keydown", press);
    return () => window.removeEventListener("keydown", press);
  }, [onClose]);
  // Kinds with their own route are opened directly, which skips the redirect on the
  // `/studio/$kind` page. `void` marks the promise of the navigation as deliberately not awaited.
  function pick({ id, route }: StudioKind) {
    onClose();
    void (route ? navigate({ to: route }) : navigate({ to: "/studio/$kind", params: { kind: id } }));
  }
  // tabIndex -1 lets the section take the focus from focusOnce without becoming a tab stop. A
  // group with an empty label gets neither a heading nor an aria-label.
  return (
    <section ref={focusOnce} role="dialog" tabIndex={-1} aria-labelledby={heading} className="kind-picker">
      <header className="flex items-center justify-between">
        <h2 id={heading} className="text-title">
          {title}
        </h2>
        <IconButton label="Close" onClick={onClose}>
          <X />
        </IconButton>
      </header>
      {groups.map(({ group, label }) => (
        <section key={group} aria-label={label || undefined} className="mt-3">
          {label && <h3 className="pb-2 font-medium text-ink-soft">{label}</h3>}
          <div className="grid grid-cols-2 gap-2.5 sm:grid-cols-4">
            {STUDIO_KINDS.filter((kind) => kind.group === group).map((kind) => (
              <KindPickerTile key={kind.id} kind={kind} onPick={() => pick(kind)} />
            ))}
          </div>
        </section>
      ))}
    </section>
  );
}

/**
 * The drawing is hidden from assistive technology, so the label below it is what names the button.
 */
function KindPickerTile({ kind, onPick }: { kind: StudioKind; onPick: () => void }) {
  return (
    <button type="button" className="kind-tile" onClick={onPick}>
      <KindThumbnail kind={kind.id} />
      <span className="block truncate px-2.5 py-2 font-medium">{kind.label}</span>
    </button>
  );
}
