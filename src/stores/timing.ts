/**
 * Measures how long a chat takes to reach the phases of its opening. An opening collects marks in
 * `running` until it is finished and then moves to `finished`, where it can still be read. Both
 * maps live as long as the module and are bounded, so openings that never finish do not pile up.
 */
const CHATS_KEPT = 8
const MARKS_KEPT = 64

export interface OpenMark {
  phase: string
  /** Milliseconds since the opening began. */
  atMs: number
}

interface ChatOpenTiming {
  startedAt: number
  marks: OpenMark[]
}

const running = new Map<string, ChatOpenTiming>()
const finished = new Map<string, ChatOpenTiming>()

export function startChatOpenTiming(chatId: string): void {
  if (chatId) keep(running, chatId, { startedAt: Date.now(), marks: [] })
}

export function markChatOpenPhase(chatId: string, phase: string): void {
  const timing = running.get(chatId)
  if (!timing || !phase || timing.marks.length >= MARKS_KEPT) return
  timing.marks.push({ phase, atMs: Math.max(0, Date.now() - timing.startedAt) })
}

export function finishChatOpenTiming(chatId: string, phase = 'ready'): void {
  const timing = running.get(chatId)
  if (!timing) return
  // Must come before the delete, because it looks the chat up in `running`.
  markChatOpenPhase(chatId, phase)
  running.delete(chatId)
  keep(finished, chatId, timing)
}

/** Returns the marks of the opening in progress, or else those of the last finished one. */
export const chatOpenMarks = (chatId: string): OpenMark[] => [
  ...((running.get(chatId) ?? finished.get(chatId))?.marks ?? []),
]

const WORDS = { ms: 'мс', total: 'всего' }

export function chatOpenSummary(chatId: string, { ms, total } = WORDS): string {
  const marks = chatOpenMarks(chatId)
  if (!marks.length) return ''
  const steps = marks.map(({ phase, atMs }) => `${phase} ${atMs} ${ms}`)
  return `${steps.join(' -> ')} (${total} ${marks.at(-1)!.atMs} ${ms})`
}

function keep(timings: Map<string, ChatOpenTiming>, chatId: string, timing: ChatOpenTiming): void {
  timings.set(chatId, timing)
  // A Map keeps insertion order, and setting a key again does not move it, so the chat added first
  // goes first.
  for (const oldest of timings.keys()) {
    if (timings.size <= CHATS_KEPT) return
    timings.delete(oldest)
  }
}
