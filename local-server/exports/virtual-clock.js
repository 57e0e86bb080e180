// Runs before an app that is recorded as a video. The page's clock is stopped and advances only by `velmoStep`, so each frame shows its
// exact time, however long rendering takes.
(() => {
  const RealDate = Date;
  const begun = RealDate.now();
  let now = 0;
  globalThis.Date = new Proxy(RealDate, {
    construct: (target, values, made) => Reflect.construct(target, values.length ? values : [begun + now], made),
    apply: () => new RealDate(begun + now).toString(),
    get: (target, name) => (name === "now" ? () => begun + now : Reflect.get(target, name)),
  });
  performance.now = () => now;

  let last = 0;
  const timers = new Map();
  const frames = new Map();
  const wait =
    (isRepeated) =>
    (work, time = 0, ...values) => {
      const every = Math.max(1, Number(time) || 0);
      timers.set(++last, { at: now + every, every: isRepeated ? every : 0, work, values });
      return last;
    };
  globalThis.setTimeout = wait(false);
  globalThis.setInterval = wait(true);
  globalThis.clearTimeout = globalThis.clearInterval = (id) => void timers.delete(id);
  globalThis.requestAnimationFrame = (work) => {
    frames.set(++last, work);
    return last;
  };
  globalThis.cancelAnimationFrame = (id) => void frames.delete(id);

  const { port1, port2 } = new MessageChannel();
  /** Lets pending promises and events run. */
  const turn = () =>
    new Promise((resolve) => {
      port1.onmessage = resolve;
      port2.postMessage(null);
    });
  const run = async (work, ...values) => {
    try {
      if (typeof work === "function") work(...values);
    } catch (error) {
      reportError(error);
    }
    await turn();
  };

  const animations = new WeakMap();
  function showAnimations() {
    for (const animation of document.getAnimations()) {
      if (!animations.has(animation)) animations.set(animation, now);
      const time = now - animations.get(animation);
      animation.pause();
      // Finish explicitly, so that the `finish` event is fired.
      if (time >= (animation.effect?.getComputedTiming().endTime ?? Number.POSITIVE_INFINITY)) animation.finish();
      else animation.currentTime = time;
    }
  }

  globalThis.velmoStep = async (milliseconds) => {
    const until = now + milliseconds;
    for (;;) {
      const [next] = [...timers].filter(([, { at }]) => at <= until).sort(([, one], [, other]) => one.at - other.at);
      if (!next) break;
      const [id, timer] = next;
      now = timer.at;
      if (timer.every) timer.at += timer.every;
      else timers.delete(id);
      await run(timer.work, ...timer.values);
    }
    now = until;
    const due = [...frames.values()];
    frames.clear();
    for (const work of due) await run(work, now);
    showAnimations();
  };
})();
