// Page script: waits before a screenshot until fonts, images and animations have finished, at most `budget` ms.
async (/** @type {number} */ budget, /** @type {number} */ depth) => {
  const pause = (/** @type {number} */ ms) => new Promise((resolve) => setTimeout(resolve, ms));
  // Timeout: hidden pages may get no animation frames.
  const frame = () => Promise.race([new Promise((resolve) => requestAnimationFrame(resolve)), pause(100)]);

  // Scroll down once to trigger lazy loading and scroll animations.
  const step = innerHeight;
  const height = Math.min(depth, document.documentElement.scrollHeight);
  for (let top = step; top < height; top += step) {
    scrollTo({ top, behavior: "instant" });
    await frame();
    await pause(30);
  }
  if (depth) scrollTo({ top: 0, behavior: "instant" });

  const end = Date.now() + budget;
  const left = () => pause(Math.max(0, end - Date.now()));
  await Promise.race([document.fonts.ready.catch(() => {}), left()]);
  const isWaiting = (/** @type {HTMLImageElement} */ image) => {
    if (image.complete || !image.currentSrc) return false;
    const { top } = image.getBoundingClientRect();
    // The browser doesn't request lazy images far below the viewport.
    return image.loading !== "lazy" || top < Math.max(innerHeight, depth);
  };
  const images = [...document.images].filter(isWaiting).map((image) => image.decode().catch(() => {}));
  await Promise.race([Promise.all(images), left()]);
  const isMoving = (/** @type {Animation} */ { playState, effect }) =>
    playState === "running" && effect?.getComputedTiming().endTime !== Number.POSITIVE_INFINITY;
  while (Date.now() < end && document.getAnimations().some(isMoving)) await pause(50);
  await frame();
  await frame();
};
