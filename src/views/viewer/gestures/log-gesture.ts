import { handToSink } from '@/shell/navigation'

export interface TouchSummary {
  /** Each finger's identifier and place on the screen. */
  points: string[]
  /** The identifiers of the fingers that began on the picture. */
  own: number[]
}

export const describeTouches = (
  touches: Iterable<Pick<Touch, 'identifier' | 'clientX' | 'clientY'>>,
  own: ReadonlySet<number>,
): TouchSummary => ({
  points: Array.from(
    touches,
    ({ identifier, clientX, clientY }) =>
      `${identifier}@${Math.round(clientX)},${Math.round(clientY)}`,
  ),
  own: [...own],
})

/** Writes a touch gesture into the journal of the local node, if there is one. */
export function logGesture(what: string, { points, own }: TouchSummary): void {
  const fingers = `касаний ${points.length}: ${points.join(' ')}`
  handToSink(`[Жест] ${what}: ${fingers}; свои ${own.length}: ${own.join(',') || 'нет'}`)
}
