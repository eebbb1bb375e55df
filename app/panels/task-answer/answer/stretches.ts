const BLOCKS_IN_A_STRETCH = 40;

/** An answer's blocks stand in stretches, so that the browser can pass over those that are far from the window. */
export function stretchesOf<Block>(blocks: Block[]): Block[][] {
  const count = Math.ceil(blocks.length / BLOCKS_IN_A_STRETCH);
  return Array.from({ length: count }, (_, n) => blocks.slice(n * BLOCKS_IN_A_STRETCH, (n + 1) * BLOCKS_IN_A_STRETCH));
}
