import { shortId } from '@/base/values'
import type { ChatDatabase } from '@/storage/database'
import { relayTimeNow } from '@/storage/messages/relay-clock'
import type { KeyRotationDebt } from '@/storage/schema'
import { SharedRuns } from '@/base/shared-runs'
import type { KeyRotationStates, RotationState } from './key-rotation-states'

// A removed member still has the chat's keys, so the chat needs a new one. This "rotation debt" is
// recorded on the chat's row and settled by the remover's device.

// ── The debt on the chat's row ──

export const removalDebtReason = (did: string) => ({ code: 'removal', target: did })

/** The reason for replacing a key that a removed member was given. */
export const HELD_BY_REMOVED = 'held by a removed member'

/**
 * Records that the chat needs a new key. The time is capped at now, or no later epoch could settle
 * a debt dated in the future. "Now" is the relays' time, by which removals and epochs are dated: capped by a slow
 * clock of our own, each would get the time of its arrival, and an epoch that came first would not settle the debt.
 */
export const recordKeyRotationDebt = (
  db: ChatDatabase,
  chatId: string,
  reason: Omit<KeyRotationDebt, 'at' | 'by'>,
  atMs: number,
  by?: string,
): Promise<void> =>
  db.transaction('rw', db.chats, async () => {
    const chat = await db.chats.get(chatId)
    if (!chat)
      return console.warn(
        `[keyRotationDebt] Исключение без записи чата ${shortId(chatId)}: долг эпохи некуда положить`,
      )
    const at = Math.min(atMs, relayTimeNow())
    if (chat.keyRotationDebt && chat.keyRotationDebt.at > at) return
    await db.chats.update(chatId, { keyRotationDebt: { ...reason, at, ...(by && { by }) } })
  })

export const noteKeyEpochAt = async (
  db: ChatDatabase,
  chatId: string,
  atMs: number,
): Promise<void> => {
  if (!(atMs > 0)) return
  await db.transaction('rw', db.chats, async () => {
    const chat = await db.chats.get(chatId)
    if (!chat) return
    // Keep an epoch that follows a removal later than it, even if both times were capped to the
    // same instant.
    const latest = Math.max(relayTimeNow(), (chat.keyRotationDebt?.at ?? 0) + 1)
    const at = Math.min(atMs, latest)
    if (!(chat.keyEpochAt! >= at)) await db.chats.update(chatId, { keyEpochAt: at })
  })
}

export async function clearKeyRotationDebt(db: ChatDatabase, chatId: string): Promise<void> {
  await db.chats.update(chatId, { keyRotationDebt: undefined } as object)
}

export const debtReasonText = ({ code, target, reason }: Partial<KeyRotationDebt>): string =>
  code === 'removal' ? `исключён ${target || 'участник'}` : reason || 'повод не назван'

// ── Which device rotates ──

export interface KeyRotationFacts {
  debt?: KeyRotationDebt | undefined
  /** When the newest epoch was created (ms). */
  epochAt?: number | undefined
  /** Whether the debt is for a key that a removed member was given, and she is a member again. */
  isHolderBack?: boolean
  encrypted: boolean
  /** Whether the current identity has an active seat. */
  mayRotate: boolean
  myDid?: string | undefined
}

export function rotationDebtState(facts: KeyRotationFacts): RotationState {
  const { debt, epochAt = 0, isHolderBack, encrypted, mayRotate, myDid } = facts
  if (!debt || !encrypted || isHolderBack || epochAt > debt.at) return 'rotated'
  return mayRotate && debt.by === myDid ? 'due' : 'pending-admin'
}

// ── Settling the debt ──

export type KeyRotationSettler = (chatId: string) => Promise<RotationState>

export interface KeyRotationSettlerDeps {
  facts(chatId: string): Promise<KeyRotationFacts>
  rotate(chatId: string, code: string): Promise<unknown>
  clear(chatId: string): Promise<unknown>
  /** Whether the chat's history is still syncing, in which case the new key may yet arrive. */
  isCatchingUp?(chatId: string): boolean
}

/**
 * How long the remover's other devices wait before rotating. If two rotated at once, one epoch
 * would fall outside the key chain.
 */
export const REMOVER_HEAD_START_MS = 10_000

/**
 * Returns a function that rotates a chat's key if that is due. Runs for the same chat never
 * overlap.
 */
export function createKeyRotationSettler(
  deps: KeyRotationSettlerDeps,
  states: KeyRotationStates,
): KeyRotationSettler {
  const settling = new SharedRuns(settle)
  const waiting = new Set<string>()
  return (chatId) => settling.run(chatId)

  async function settle(chatId: string): Promise<RotationState> {
    let known = await deps.facts(chatId)
    let state = rotationDebtState(known)
    const isWaiting = state === 'due' && waitForRemover(chatId, known.debt!)
    if (state === 'due' && !isWaiting) {
      await deps
        .rotate(chatId, known.debt?.reason ?? known.debt?.code ?? '')
        .catch((error: unknown) =>
          console.warn(
            `[keyRotationDebt] Чат ${shortId(chatId)} ждёт новой эпохи: исключение прошло, ключ не повёрнут (${debtReasonText(known.debt!)}):`,
            error,
          ),
        )
      known = await deps.facts(chatId)
      state = rotationDebtState(known)
    }
    const { debt, mayRotate } = known
    if (state === 'pending-admin')
      console.log(
        `[keyRotationDebt] Ключ чата ${shortId(chatId)} повернёт другой узел (${mayRotate ? 'исключал не мы — крутит исключивший' : 'у нас нет права'}): ${debtReasonText(debt!)}`,
      )
    if (state === 'rotated' && debt) await deps.clear(chatId)
    // The screen shows "due" as a failed rotation, and this one has not been tried yet.
    states.publishKeyRotationState(chatId, isWaiting ? 'pending-admin' : state, debt)
    return state
  }

  /**
   * Gives the device that made the removal time to deliver its key: schedules another check and returns
   * true, or returns false once the time is up.
   */
  function waitForRemover(chatId: string, { receivedAt }: KeyRotationDebt): boolean {
    if (receivedAt === undefined) return false
    const since = deps.isCatchingUp?.(chatId) ? Date.now() : receivedAt
    const left = since + REMOVER_HEAD_START_MS - Date.now()
    if (left <= 0) return false
    if (waiting.has(chatId)) return true
    waiting.add(chatId)
    setTimeout(() => {
      waiting.delete(chatId)
      settling.run(chatId).catch((error: unknown) => {
        console.warn(`[keyRotationDebt] Чат ${shortId(chatId)}: шаг по долгу не удался:`, error)
      })
    }, left)
    return true
  }
}
