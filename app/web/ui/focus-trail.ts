/**
 * Where the focus has been, the latest last. What takes it for a while, such as a dialog, gives it back to the last of these
 * that is still there: whatever opened the dialog may be gone, as an item of a menu is.
 */
let trail: HTMLElement[] = [];

/** Begins to follow the focus, for as long as there is a page. */
export function followFocus(): () => void {
  const follow = ({ target }: FocusEvent) => {
    if (target instanceof HTMLElement) trail = [...trail.filter((element) => element.isConnected && element !== target), target];
  };
  document.addEventListener("focusin", follow);
  return () => document.removeEventListener("focusin", follow);
}

/** What has the focus now, such as a dialog, gives it to this element when it closes; where nothing has it, it comes at once. */
export function focusNext(element: HTMLElement): void {
  trail = [...trail.filter((other) => other !== element), element];
  focusIfLost(() => element);
}

/** For `onCloseAutoFocus` of what has no control of its own to go back to. */
export function returnFocus(event: Event): void {
  event.preventDefault();
  // Whatever opened meanwhile, such as another page, has taken it already.
  if (document.activeElement !== document.body) return;
  for (const element of trail.toReversed()) {
    element.focus({ preventScroll: true });
    if (document.activeElement === element) return;
  }
}

/** For what takes the place of a control that had the focus: gives it on, unless somebody has it again. */
export function focusIfLost(find: () => HTMLElement | null | undefined): void {
  // A dialog first takes the focus of what has gone from it for itself.
  setTimeout(() => {
    if (document.activeElement?.matches("body, [role=dialog]")) find()?.focus({ preventScroll: true });
  });
}
