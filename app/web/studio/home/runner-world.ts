/** Rules of the jumping game. Lengths are in px, times in ms. */

/** High enough for the player at the top of a jump. */
export const CANVAS_HEIGHT = 124;
export const GROUND = 112;
export const PLAYER = 22;
export const PLAYER_LEFT = 52;

const GRAVITY = 0.0022;
const JUMP = -0.62;
const TOP_SPEED = 0.62;
const ACCELERATION = 0.000012;
/** Maximum time per step in ms. After a pause, for example in a hidden tab, the game continues where it stopped. */
const LONGEST_STEP = 32;

export type World = {
  /** Vertical position of the player: 0 on the ground, negative above it. */
  y: number;
  vy: number;
  blocks: { x: number; w: number; h: number }[];
  speed: number;
  distance: number;
  /** Distance until the next block appears. */
  next: number;
};
export const newWorld = (): World => ({ y: 0, vy: 0, blocks: [], speed: 0.28, distance: 0, next: 400 });
export const scoreOf = ({ distance }: World) => Math.floor(distance / 10);

/** The player can only jump from the ground. */
export function jump(world: World): void {
  if (world.y === 0) world.vy = JUMP;
}

/** Advances the game by `elapsed` ms. Returns false if the player hit a block. */
export function step(world: World, elapsed: number, width: number, random = Math.random): boolean {
  const time = Math.min(elapsed, LONGEST_STEP);
  world.vy += GRAVITY * time;
  world.y = Math.min(0, world.y + world.vy * time);
  if (world.y === 0) world.vy = 0;

  const moved = world.speed * time;
  world.distance += moved;
  world.next -= moved;
  world.speed = Math.min(TOP_SPEED, world.speed + time * ACCELERATION);
  if (world.next <= 0) {
    world.blocks.push({ x: width + 10, w: 8 + 10 * random(), h: 10 + 14 * random() });
    world.next = 220 + 260 * random();
  }
  for (const block of world.blocks) block.x -= moved;
  world.blocks = world.blocks.filter(({ x, w }) => x + w > -10);

  // The hit area is slightly smaller than the drawn player, so that near misses don't count.
  const feet = GROUND + world.y - 3;
  return !world.blocks.some(({ x, w, h }) => x < PLAYER_LEFT + PLAYER - 5 && x + w > PLAYER_LEFT + 5 && feet > GROUND - h);
}
