/**
 * Returns in how many columns the given number of tiles is largest. The tiles fill the area, and are
 * measured by the square that fits in them.
 */
export function columnsFor(tiles: number, width: number, height: number): number {
  let best = 1
  let bestSide = 0
  for (let columns = 1; columns <= tiles; columns++) {
    const side = Math.min(width / columns, height / Math.ceil(tiles / columns))
    if (side <= bestSide) continue
    best = columns
    bestSide = side
  }
  return best
}
