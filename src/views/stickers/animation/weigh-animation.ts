import { groupBy } from '@/base/group-by'
import { isRecord } from '@/protocol/encoding'

type Fields = Record<string, unknown>

/** Points of outlines that cost as much as one more shape. */
const POINTS_PER_SHAPE = 100
/** Dashes that cost as much as one more shape. */
const DASHES_PER_SHAPE = 10
const MAX_DASHES = 2_000
/** Colours of a gradient that cost as much as one more shape. */
const COLOURS_PER_SHAPE = 10
/** Points that cost as much as one more shape if they are calculated in the page. */
const MADE_POINTS_PER_SHAPE = 10

const STYLES = new Set<unknown>(['fl', 'st', 'gf', 'gs'])
const OUTLINES = new Set<unknown>(['sh', 'rc', 'el', 'sr'])

/**
 * Estimates what drawing one frame costs: the number of layers, shapes and star points, where
 * everything that is copied or drawn repeatedly counts each time. A few hundred bytes of nested
 * copies would keep the page busy for hours. Returns Infinity if a composition contains itself.
 *
 * Also replaces strokes with very many dashes by solid ones.
 */
export function weighAnimation(animation: Fields): number {
  const assets = firstBy('id', listOf(animation['assets']))
  const weights = new Map<Fields, number>()

  /** Runs once for each object. One that is reached again from within itself is endless. */
  function once(key: Fields, weigh: () => number): number {
    const known = weights.get(key)
    if (known !== undefined) return known
    weights.set(key, Infinity)
    const weight = weigh()
    weights.set(key, weight)
    return weight
  }

  const weighLayers = (owner: Fields): number =>
    once(owner, () => {
      const layers = listOf(owner['layers'])
      const byIndex = firstBy('ind', layers)
      // Layers need no index if no other layer refers to them.
      byIndex.delete(undefined)
      // Several layers can have the index that a child names as its parent's, and the player moves the
      // child with each of them. It accepts the index as a number or as a string.
      const parents = groupBy(layers, ({ ind }) => Number(ind ?? NaN))
      parents.delete(NaN)
      const ancestors = new Map<Fields, number>()
      const countAncestors = (layer: Fields): number => {
        const known = ancestors.get(layer)
        if (known !== undefined) return known
        ancestors.set(layer, Infinity)
        const count = (parents.get(Number(layer['parent'] ?? NaN)) ?? []).reduce(
          (sum, parent) => sum + 1 + countAncestors(parent),
          0,
        )
        ancestors.set(layer, count)
        return count
      }
      const weighLayer = (layer: Fields, index: number): number =>
        once(layer, () => {
          let weight = 1 + countAncestors(layer) / POINTS_PER_SHAPE
          weight += weighShapes(listOf(layer['shapes'])).drawn
          for (const mask of listOf(layer['masksProperties']))
            weight += 1 + outlineOf(mask['pt']).cost
          const composition = assets.get(layer['refId'])
          if (composition) weight += weighLayers(composition)
          const text = layer['t']
          // Each animator moves each letter.
          if (isRecord(text))
            weight += countLetters(text) * (letterWeight() + listOf(text['a']).length)
          // A layer that cuts out another one is drawn once more for it.
          const matte = layer['tt'] ? (byIndex.get(layer['tp']) ?? layers[index - 1]) : undefined
          if (matte) weight += weighLayer(matte, layers.indexOf(matte))
          return weight
        })
      return layers.reduce((sum, layer, index) => sum + weighLayer(layer, index), 0)
    })

  let heaviestLetter: number | undefined
  function letterWeight(): number {
    if (heaviestLetter !== undefined) return heaviestLetter
    heaviestLetter = Infinity
    const weights = listOf(animation['chars']).map(({ data }) => {
      if (!isRecord(data)) return 0
      const composition = assets.get(data['refId'])
      return (
        weighShapes(listOf(data['shapes'])).drawn + (composition ? weighLayers(composition) : 0)
      )
    })
    return (heaviestLetter = weights.reduce((most, weight) => Math.max(most, weight), 1))
  }

  return weighLayers(animation)
}

interface Shapes {
  /** The cost of the outlines, which each fill and stroke draws again. */
  outlines: number
  points: number
  length: number
  drawn: number
}

/** Fills, strokes and copies apply to everything before them in their group. */
function weighShapes(items: readonly Fields[]): Shapes {
  const sum: Shapes = { outlines: 0, points: 0, length: 0, drawn: 0 }
  let isStyled = false
  for (const item of items) {
    sum.drawn++
    const growth = pointGrowthOf(item)
    if (item['ty'] === 'gr') {
      const inner = weighShapes(listOf(item['it']))
      sum.outlines += inner.outlines
      sum.points += inner.points
      sum.length += inner.length
      sum.drawn += inner.drawn
    } else if (STYLES.has(item['ty'])) {
      // The shapes themselves count as one drawing, so only further ones cost more.
      if (isStyled) sum.drawn += sum.outlines
      isStyled = true
      sum.drawn += dashesOf(item, sum.length) / DASHES_PER_SHAPE
      if (isRecord(item['g'])) sum.drawn += largest(item['g']['p']) / COLOURS_PER_SHAPE
    } else if (growth) {
      const added = (sum.points * (growth - 1)) / MADE_POINTS_PER_SHAPE
      sum.outlines += added
      sum.drawn += added
      sum.points *= growth
    } else if (item['ty'] === 'rp') {
      const copies = Math.max(1, Math.ceil(largest(item['c'])))
      for (const key of ['outlines', 'points', 'length', 'drawn'] as const) sum[key] *= copies
    } else if (item['ty'] === 'tr') {
      sum.length *= Math.max(1, largest(item['s']) / 100)
    } else if (OUTLINES.has(item['ty'])) {
      const { cost, length } = outlineOf(item['ks'])
      const points = item['ty'] === 'sr' ? Math.max(0, largest(item['pt'])) : 0
      const size = ['s', 'or', 'ir'].reduce((most, key) => Math.max(most, largest(item[key])), 0)
      sum.outlines += 1 + cost + points
      sum.points += 4 + cost * POINTS_PER_SHAPE + 2 * points
      sum.drawn += cost + points
      sum.length += length + 4 * size * Math.max(1, points)
    }
  }
  return sum
}

/** By how much an item multiplies the points of the outlines before it, or 0 if it does not. */
function pointGrowthOf(item: Fields): number {
  switch (item['ty']) {
    case 'rd': // rounded corners
    case 'tm': // trimmed ends
      return 2
    case 'op': // an offset
      return 4
    case 'zz':
      return 2 + largest(item['r'])
    default:
      return 0
  }
}

/** Returns the number of dashes along outlines of the given length, and drops too many of them. */
function dashesOf(stroke: Fields, length: number): number {
  const parts = listOf(stroke['d']).filter(({ n }) => n !== 'o')
  if (!parts.length) return 0
  const pattern = parts.reduce((sum, { v }) => sum + Math.max(0, smallest(v)), 0)
  const count = (length * parts.length) / pattern
  if (count <= MAX_DASHES) return count
  delete stroke['d']
  return 0
}

/** Reads a path, which is one outline or a keyframe list of them. */
function outlineOf(path: unknown): { cost: number; length: number } {
  const outline = { cost: 0, length: 0 }
  const read = (value: unknown): void => {
    if (Array.isArray(value)) return value.forEach(read)
    if (!isRecord(value)) return
    if (!Array.isArray(value['v'])) return [value['s'], value['e']].forEach(read)
    const points = value['v'].map(numbersOf)
    const length = points.reduce((sum, [x = 0, y = 0], index) => {
      const [fromX = x, fromY = y] = points.at(index - 1) ?? []
      return sum + Math.hypot(x - fromX, y - fromY)
    }, 0)
    outline.cost = Math.max(outline.cost, points.length / POINTS_PER_SHAPE)
    outline.length = Math.max(outline.length, 2 * length)
  }
  if (isRecord(path)) read(path['k'])
  return outline
}

/** Counts the letters of a text layer, over all its keyframes. */
function countLetters(text: Fields): number {
  const document = isRecord(text['d']) ? listOf(text['d']['k']) : []
  return document.reduce(
    (sum, { s }) => sum + (isRecord(s) && typeof s['t'] === 'string' ? s['t'].length : 0),
    0,
  )
}

// ── Animated numbers ──

const largest = (property: unknown): number =>
  valuesOf(property).reduce((most, value) => Math.max(most, value), 0)
const smallest = (property: unknown): number =>
  valuesOf(property).reduce((least, value) => Math.min(least, value), Infinity)

/** Returns all values that a number takes at its keyframes. */
function valuesOf(property: unknown): number[] {
  if (!isRecord(property)) return numbersOf(property)
  const { k } = property
  const keyframes = listOf(k)
  if (!keyframes.length) return numbersOf(k)
  return keyframes.flatMap((keyframe) => {
    // Curves that swing beyond the keyframes would reach values that nobody has counted.
    for (const curve of [keyframe['i'], keyframe['o']]) {
      if (isRecord(curve))
        curve['y'] = numbersOf(curve['y']).map((y) => Math.min(1, Math.max(0, y)))
    }
    return [...numbersOf(keyframe['s']), ...numbersOf(keyframe['e'])]
  })
}

/** The player also calculates with numbers that are written as text. */
const numbersOf = (value: unknown): number[] =>
  (Array.isArray(value) ? value : [value]).map(Number).filter((each) => !Number.isNaN(each))

const listOf = (value: unknown): Fields[] => (Array.isArray(value) ? value.filter(isRecord) : [])

/** The player takes the first of several items with the same key. */
const firstBy = (key: string, items: readonly Fields[]): Map<unknown, Fields> =>
  new Map(items.toReversed().map((item) => [item[key], item]))
