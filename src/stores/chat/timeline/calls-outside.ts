import { once } from '@/client/contract/once'
import type { ContractClient, TimelineRow, TimelineValue } from '@/client/contract/types'
import { WINDOW_MAX } from './timeline-window'

type Part = Pick<TimelineValue, 'messages' | 'hasOlder' | 'hasNewer'>

/**
 * Returns a function that gives the known call events outside a window of a chat, for a local node, which does not
 * give them itself. Those that were in an earlier window are kept. If the start or the end of a call is missing, the
 * events around it are read once, and `onFound` is called.
 */
export function createCallFinder(
  chat: string,
  contract: Pick<ContractClient, 'watch'>,
  onFound: () => void,
) {
  const known = new Map<string, TimelineRow>()
  const searched = new Set<string>()

  function keep(rows: readonly TimelineRow[]): void {
    for (const row of rows) if (row.call) known.set(row.id, row)
  }

  async function search(around: string): Promise<void> {
    try {
      keep((await once(contract, 'timeline', { chat, limit: WINDOW_MAX, around })).messages)
      onFound()
    } catch (error) {
      console.warn('[ChatStore] Events of a call not read:', error)
    }
  }

  return ({ messages, hasOlder, hasNewer }: Part): readonly TimelineRow[] | undefined => {
    keep(messages)
    const events = [...known.values()]
    for (const { id, call } of messages) {
      if (!call || searched.has(call.cid)) continue
      const ofCall = events.filter((row) => row.call?.cid === call.cid)
      const hasStart = ofCall.some((row) => row.call?.initiator)
      const hasEnd = ofCall.some((row) => row.call?.endedTs !== undefined)
      if ((hasStart || !hasOlder) && (hasEnd || !hasNewer)) continue
      searched.add(call.cid)
      void search(id)
    }
    const shown = new Set(messages.map(({ id }) => id))
    const outside = events.filter(({ id }) => !shown.has(id))
    return outside.length ? outside : undefined
  }
}
