/**
 * Runs `work` at most once per animation frame, however often `ask` is called. A timer runs it in hidden pages, which get no animation
 * frames.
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

/**
 * Resolves after the current state of the page was painted. That is certain only when the next frame begins, so this waits for two frames.
 */
export function nextPaint(): Promise<void> {
  return new Promise((resolve) => oncePerFrame(() => oncePerFrame(() => setTimeout(resolve)).ask()).ask());
}
