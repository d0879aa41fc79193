import { endOf, type Outline, type Step } from './path-data'

type Point = readonly [x: number, y: number]

export interface OutlineBox {
  minX: number
  minY: number
  maxX: number
  maxY: number
}

/** Returns the smallest box that holds all outlines with their curves. */
export function outlineBoxOf(outlines: readonly Outline[]): OutlineBox {
  const box = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity }
  const cover = ([x, y]: Point): void => {
    box.minX = Math.min(box.minX, x)
    box.maxX = Math.max(box.maxX, x)
    box.minY = Math.min(box.minY, y)
    box.maxY = Math.max(box.maxY, y)
  }
  for (const { steps } of outlines) {
    let from: Point = [0, 0]
    /** The last control point and the command it belongs to, which S and T reflect. */
    let control: { of: string; at: Point } | undefined
    for (const step of steps) {
      const to = endOf(step, ...from)
      cover(to)
      const curve = curveOf(step, from, control)
      if (curve) for (const t of extremesOf(curve)) cover(pointAt(curve, t))
      if (step.command === 'A') for (const point of arcExtremes(from, step.numbers)) cover(point)
      control = curve && { of: curve.length === 4 ? 'CS' : 'QT', at: curve.at(-2)! }
      from = to
    }
  }
  return box
}

/** Returns the points of a Bézier curve: three if it is quadratic, four if it is cubic. */
function curveOf(
  { command, numbers }: Step,
  from: Point,
  control: { of: string; at: Point } | undefined,
): Point[] | undefined {
  if (!'CSQT'.includes(command)) return undefined
  const points: Point[] = [from]
  if (command === 'S' || command === 'T') {
    const [x, y] = control?.of.includes(command) ? control.at : from
    points.push([2 * from[0] - x, 2 * from[1] - y])
  }
  for (let index = 0; index < numbers.length; index += 2)
    points.push([numbers[index]!, numbers[index + 1]!])
  return points
}

/** Returns where between its ends a curve turns back along an axis. */
const extremesOf = (curve: readonly Point[]): number[] =>
  [0, 1]
    .flatMap((axis) => turnsOf(curve.map((point) => point[axis]!)))
    .filter((t) => t > 0 && t < 1)

function turnsOf([p0 = 0, p1 = 0, p2 = 0, p3]: number[]): number[] {
  if (p3 === undefined) return [(p0 - p1) / (p0 - 2 * p1 + p2)]
  const a = -p0 + 3 * p1 - 3 * p2 + p3
  const b = 2 * (p0 - 2 * p1 + p2)
  const c = p1 - p0
  if (Math.abs(a) < 1e-12) return [-c / b]
  const root = Math.sqrt(b * b - 4 * a * c)
  return [(-b + root) / (2 * a), (-b - root) / (2 * a)]
}

/** Evaluates a curve by halving it down to one point. */
function pointAt(curve: readonly Point[], t: number): Point {
  let points = curve
  while (points.length > 1)
    points = points.slice(1).map(([x, y], index) => {
      const [x0, y0] = points[index]!
      return [x0 + (x - x0) * t, y0 + (y - y0) * t]
    })
  return points[0]!
}

/** Converts an arc to its centre form, as the SVG standard describes, and finds its extremes. */
function arcExtremes([x1, y1]: Point, numbers: readonly number[]): Point[] {
  const [givenRx = 0, givenRy = 0, rotation = 0, isLarge = 0, sweep = 0, x2 = 0, y2 = 0] = numbers
  if (!givenRx || !givenRy || (x1 === x2 && y1 === y2)) return []
  const [cos, sin] = [Math.cos((rotation * Math.PI) / 180), Math.sin((rotation * Math.PI) / 180)]
  const halfX = (cos * (x1 - x2) + sin * (y1 - y2)) / 2
  const halfY = (cos * (y1 - y2) - sin * (x1 - x2)) / 2
  // Radii that do not reach the end point are scaled up.
  const reach = Math.max(1, Math.hypot(halfX / givenRx, halfY / givenRy))
  const [rx, ry] = [Math.abs(givenRx) * reach, Math.abs(givenRy) * reach]

  const square = (halfX / rx) ** 2 + (halfY / ry) ** 2
  const offset = Math.sqrt(Math.max(0, 1 / square - 1)) * (isLarge === sweep ? -1 : 1)
  const [centreX, centreY] = [(offset * rx * halfY) / ry, (-offset * ry * halfX) / rx]
  const angleOf = (x: number, y: number) => Math.atan2((y - centreY) / ry, (x - centreX) / rx)
  const from = angleOf(halfX, halfY)
  const direction = sweep ? 1 : -1
  const turnTo = (angle: number) => modulo((angle - from) * direction, 2 * Math.PI)
  const swept = turnTo(angleOf(-halfX, -halfY))

  const turns = [Math.atan2(-ry * sin, rx * cos), Math.atan2(ry * cos, rx * sin)]
  return turns
    .flatMap((angle) => [angle, angle + Math.PI])
    .filter((angle) => turnTo(angle) < swept)
    .map((angle) => {
      const [x, y] = [centreX + rx * Math.cos(angle), centreY + ry * Math.sin(angle)]
      return [cos * x - sin * y + (x1 + x2) / 2, sin * x + cos * y + (y1 + y2) / 2]
    })
}

const modulo = (value: number, by: number): number => ((value % by) + by) % by
