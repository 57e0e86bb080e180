/**
 * Runs the work once at the next frame, however often it is asked for; a page out of sight draws no frames and does it soon
 * after.
 */
export function oncePerFrame(work: () => void): { ask: () => void; cancel: () => void } {
  let frame = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const cancel = () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    frame = 0;
    timer = undefined;
  };
  const run = () => {
    cancel();
    work();
  };
  return {
    ask() {
      if (timer !== undefined) return;
      frame = requestAnimationFrame(run);
      timer = setTimeout(run, 250);
    },
    cancel,
  };
}

/** Waits until the page has shown what it has now: the frame that draws it is on screen when the one after it begins. */
export function nextPaint(): Promise<void> {
  return new Promise((resolve) => oncePerFrame(() => oncePerFrame(() => setTimeout(resolve)).ask()).ask());
}
