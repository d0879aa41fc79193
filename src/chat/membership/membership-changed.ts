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
 * The changes of one client's chats that call for further steps, which are listed in
 * `start/after-membership-change.ts`. Most of them send events, so none may run under a chat's lock.
 */
export class MembershipChanges {
  readonly #steps = new Set<(chatId: string) => Promise<void>>()
  readonly #ownSteps = new Listeners<[chatId: string]>('[ChatService] Own change not followed up:')
  readonly #keySteps = new Listeners<[chatId: string]>('[ChatService] Chat keys not checked:')
  readonly #givenKeySteps = new Listeners<[chatId: string]>('[ChatService] A key was not shared:')

  /** `steps` runs after each change that came from elsewhere. Returns a function to unsubscribe. */
  onReceived(steps: (chatId: string) => Promise<void>): () => void {
    this.#steps.add(steps)
    return () => void this.#steps.delete(steps)
  }

  /** `steps` runs after each change that we made here. Returns a function to unsubscribe. */
  onOwn(steps: (chatId: string) => void): () => void {
    return this.#ownSteps.add(steps)
  }

  /** `steps` runs whenever a chat may owe a new key. Returns a function to unsubscribe. */
  onKeyDue(steps: (chatId: string) => void): () => void {
    return this.#keySteps.add(steps)
  }

  /** `steps` runs whenever we begin to use a key that a member gave us. Returns a function to unsubscribe. */
  onKeyGiven(steps: (chatId: string) => void): () => void {
    return this.#givenKeySteps.add(steps)
  }

  /** Resolves when the events that waited for the change have been applied. */
  async followUp(chatId: string): Promise<void> {
    for (const steps of this.#steps) await steps(chatId)
  }

  followUpOwn(chatId: string): void {
    this.#ownSteps.emit(chatId)
  }

  checkKeyDue(chatId: string): void {
    this.#keySteps.emit(chatId)
  }

  noteKeyGiven(chatId: string): void {
    this.#givenKeySteps.emit(chatId)
  }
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
