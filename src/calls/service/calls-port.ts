import type { CallsPort } from '@/chat/ports'
import { PENDING_EVENTS_MAX, PENDING_EVENTS_TTL_MS } from './call-timing'

type Task = (calls: CallsPort) => void

/**
 * Stands in for the call service until it has loaded, and keeps the newest events for it. Loading
 * begins at once, and again with the next event if it failed.
 */
export function createCallsPort(load: () => Promise<CallsPort>): CallsPort {
  let calls: CallsPort | undefined
  let isLoading = false
  let waiting: { at: number; task: Task }[] = []

  function whenLoaded(task: Task): void {
    if (calls) return task(calls)
    waiting = [...waiting.slice(1 - PENDING_EVENTS_MAX), { at: Date.now(), task }]
    if (!isLoading) void start()
  }

  async function start(): Promise<void> {
    isLoading = true
    try {
      calls = await load()
      const oldest = Date.now() - PENDING_EVENTS_TTL_MS
      for (const { at, task } of waiting.splice(0)) if (at >= oldest) run(task, calls)
    } catch (error) {
      console.error('[CallService] Calls did not load:', error)
    } finally {
      isLoading = false
    }
  }

  void start()
  return {
    handleEvent(chatId, event, arrival) {
      // Old events concern only calls that the service has seen.
      if (calls || arrival.arrival === 'live')
        whenLoaded((loaded) => loaded.handleEvent(chatId, event, arrival))
    },
    queryCall: (chatId) => whenLoaded((loaded) => loaded.queryCall(chatId)),
  }
}

function run(task: Task, calls: CallsPort): void {
  try {
    task(calls)
  } catch (error) {
    console.error('[CallService] Отложенное событие звонка не разобралось:', error)
  }
}
