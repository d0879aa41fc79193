import { nodeFacade } from '@/client/node/current-node'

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
  const client = nodeFacade()
  if (!client) return
  const fingers = `касаний ${points.length}: ${points.join(' ')}`
  const line = `[Жест] ${what}: ${fingers}; свои ${own.length}: ${own.join(',') || 'нет'}`
  void client.command('log.note', { line }, { origin: 'auto' }).then((answer) => {
    if (!answer.ok && answer.code !== 'unsupported')
      console.warn('[Жест] строка не легла в журнал узла:', answer.code)
  })
}
