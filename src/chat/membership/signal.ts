type MembershipListener = (chatId: string) => void

const listeners = new Set<MembershipListener>()

/** Tells of each chat whose membership changed; the answer stops that. */
export function onMembershipChanged(listener: MembershipListener): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function emitMembershipChanged(chatId: string): void {
  for (const listener of listeners) {
    try {
      listener(chatId)
    } catch (error) {
      console.error('[membershipSignal] listener failed:', error)
    }
  }
}

/** Asks again at each change of the chat's membership, and once more at the end of the time. */
export async function untilMembership<Answer>(
  check: () => Promise<Answer | null>,
  timeoutMs: number,
  chatId?: string,
): Promise<Answer | null> {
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
      const answer = await check()
      if (answer !== null || isLast) return answer
      if (!mustAsk) await new Promise<void>((resolve) => (wake = resolve))
    }
  } finally {
    stop()
    clearTimeout(timer)
  }
}
