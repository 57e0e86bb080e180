/*
 * Runs and paints the jumping game around the page's headline. One animation loop lasts as long as
 * the component: each frame it advances a mutable world held in a ref, copies score and status
 * into React state for the label, and redraws the canvas. Button, pointer and keys share one
 * handler, which begins a new round if none is running and then jumps.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { CANVAS_HEIGHT, GROUND, jump, newWorld, PLAYER, PLAYER_LEFT, scoreOf, step, type World } from "./runner-world.ts";

type Status = "idle" | "running" | "over";
const LABELS: Record<Status, (score: number) => string> = {
  idle: () => "VELMO RUN - CLICK TO START",
  running: (score) => `SCORE ${score}`,
  over: (score) => `GAME OVER - SCORE ${score} - CLICK TO RETRY`,
};

/** Small jumping game on the page for new games, around the page's headline. */
export function RunnerGame({ children }: { children: ReactNode }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const world = useRef(newWorld());
  // Kept in a ref because the frame callback is created once and would only ever see the first
  // render's `status`.
  const running = useRef(false);
  const [status, setStatus] = useState<Status>("idle");
  const [score, setScore] = useState(0);

  function play() {
    if (!running.current) {
      world.current = newWorld();
      running.current = true;
      setScore(0);
      setStatus("running");
    }
    // A new world stands on the ground, so the click that starts a round also makes the first
    // jump. In mid-air the call changes nothing.
    jump(world.current);
  }

  useEffect(() => {
    const player = new Image();
    player.src = "/brand/velmo-icon.svg";
    let before = performance.now();
    let frame = requestAnimationFrame(function next(now) {
      // Requested before the early return, so a missing canvas doesn't end the loop. `frame` then
      // holds the pending id, which the cleanup cancels.
      frame = requestAnimationFrame(next);
      const element = canvas.current;
      if (!element) return;
      if (running.current) {
        running.current = step(world.current, now - before, element.clientWidth);
        setScore(scoreOf(world.current));
        if (!running.current) setStatus("over");
      }
      // Also updated while idle, so the first step of a round covers one frame and not the whole
      // wait.
      before = now;
      draw(element, world.current, player);
    });
    return () => cancelAnimationFrame(frame);
  }, []);

  const label = LABELS[status](score);
  return (
    <>
      <button
        type="button"
        onClick={play}
        className="mb-6 self-center font-mono text-small font-bold tracking-wider text-ink-soft"
      >
        {label}
      </button>
      {/* Not announced while running: screen readers would read every change of the score. */}
      <span role="status" className="sr-only">
        {status === "running" ? "" : label}
      </span>
      {children}
      <span className="flex-1" />
      <canvas
        ref={canvas}
        role="img"
        tabIndex={0}
        aria-label="Velmo Run, a small jumping game. Click or press Space to jump."
        className="w-full flex-none rounded-control text-ink"
        style={{ height: CANVAS_HEIGHT }}
        onPointerDown={play}
        onKeyDown={(event) => {
          if (event.key !== " " && event.key !== "ArrowUp") return;
          event.preventDefault();
          play();
        }}
      />
    </>
  );
}

function draw(canvas: HTMLCanvasElement, { y, blocks, distance }: World, player: HTMLImageElement) {
  const context = canvas.getContext("2d");
  if (!context) return;
  const ratio = window.devicePixelRatio;
  const width = Math.round(canvas.clientWidth * ratio);
  const height = Math.round(CANVAS_HEIGHT * ratio);
  // Assigning a canvas size clears the canvas and is slow, even if the size is the same.
  if (canvas.width !== width) canvas.width = width;
  if (canvas.height !== height) canvas.height = height;
  // Lets the code below draw in CSS px: at ratio 2, x = 52 lands on pixel 104. It replaces the
  // previous transform, so the scale doesn't build up over frames.
  context.setTransform(ratio, 0, 0, ratio, 0, 0);
  context.clearRect(0, 0, canvas.clientWidth, CANVAS_HEIGHT);

  const { color } = getComputedStyle(canvas);
  context.fillStyle = color;
  context.strokeStyle = color;
  const line = (from: number, at: number) => {
    context.beginPath();
    context.moveTo(from, at);
    context.lineTo(canvas.clientWidth, at);
    context.stroke();
  };
  context.globalAlpha = 0.35;
  context.setLineDash([]);
  line(0, GROUND + 0.5);
  context.setLineDash([3, 9]);
  // The dash pattern repeats every 3 + 9 = 12 px, so the remainder is enough to scroll without a
  // jump: distance 30 starts the line at -6.
  line(-(distance % 12), GROUND + 6.5);
  context.globalAlpha = 0.8;
  for (const { x, w, h } of blocks) context.fillRect(x, GROUND - h, w, h);
  context.globalAlpha = 1;
  // `complete` is also true after a failed load, and drawing a broken image throws. The width
  // check prevents that.
  if (player.complete && player.naturalWidth) {
    context.drawImage(player, PLAYER_LEFT, GROUND - PLAYER + y, PLAYER, PLAYER);
  }
}
