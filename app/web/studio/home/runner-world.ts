/** The rules of the small jumping game. Lengths are pixels of the page, times milliseconds. */

/** High enough for the player at the top of a jump. */
export const CANVAS_HEIGHT = 124;
export const GROUND = 112;
export const PLAYER = 22;
export const PLAYER_LEFT = 52;

const GRAVITY = 0.0022;
const JUMP = -0.62;
const TOP_SPEED = 0.62;
const ACCELERATION = 0.000012;
/** After a pause, as when the page was hidden, the world goes on from where it was. */
const LONGEST_STEP = 32;

export type World = {
  /** How high the player is: 0 on the ground, negative above it. */
  y: number;
  vy: number;
  blocks: { x: number; w: number; h: number }[];
  speed: number;
  distance: number;
  /** How far it is to the next block's appearance. */
  next: number;
};
export const newWorld = (): World => ({ y: 0, vy: 0, blocks: [], speed: 0.28, distance: 0, next: 400 });
export const scoreOf = ({ distance }: World) => Math.floor(distance / 10);

/** Only from the ground. */
export function jump(world: World): void {
  if (world.y === 0) world.vy = JUMP;
}

/** Lets time pass. Answers whether the player goes on; false when they ran into a block. */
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

  // A little less than what is drawn, so that a near miss is one.
  const feet = GROUND + world.y - 3;
  return !world.blocks.some(({ x, w, h }) => x < PLAYER_LEFT + PLAYER - 5 && x + w > PLAYER_LEFT + 5 && feet > GROUND - h);
}
