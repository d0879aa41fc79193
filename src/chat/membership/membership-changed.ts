import { Listeners } from '@/base/listeners'

type MembershipListener = (chatId: string) => void

const listeners = new Listeners<[chatId: string]>('[membershipSignal] listener failed:')

/**
 * Calls the listener with the id of each chat whose membership changes. Returns a function that
 * unsubscribes.
 */
export function onMembershipChanged(listener: MembershipListener): () => void {
  return listeners.add(listener)
}

export function emitMembershipChanged(chatId: string): void {
  listeners.emit(chatId)
}

/**
 * Runs `check` now and after each membership change until it returns non-null, with one last try on
 * timeout.
 */
export async function untilMembership<Result>(
  check: () => Promise<Result | null>,
  timeoutMs: number,
  chatId?: string,
): Promise<Result | null> {
  let isOver = false
  let mustAsk = true
  let wake = (): void => {}
  const askAgain = () => {
    mustAsk = true
    wake()
  }
  const stop = onMembershipChanged((changed) => {
    if (chatId === undefined || changed === chatId) askAgain()
  })
  const timer = setTimeout(() => {
    isOver = true
    askAgain()
  }, timeoutMs)
  try {
    for (;;) {
      const isLast = isOver
      mustAsk = false
      const result = await check()
      if (result !== null || isLast) return result
      if (!mustAsk) await new Promise<void>((resolve) => (wake = resolve))
    }
  } finally {
    stop()
    clearTimeout(timer)
  }
}
