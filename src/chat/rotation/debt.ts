import { omitNullish } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
import type { KeyRotationDebt } from '@/storage/schema'
import { SharedRuns } from '@/base/shared-runs'

// Whoever was removed still holds the chat's keys. The chat owes a new one, and the remover's device
// makes it.

// ── What the chat's row knows ──

export const removalDebtReason = (did: string) => ({ code: 'removal', target: did })

/** No event from another clock may lie in the future: nothing would ever come after it. */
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
        `[keyRotationDebt] Исключение без записи чата ${shortName(chatId)}: долг эпохи некуда положить`,
      )
    const at = Math.min(atMs, Date.now())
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
    // An epoch that follows a removal stays after it, though both were cut to the same moment.
    const latest = Math.max(Date.now(), (chat.keyRotationDebt?.at ?? 0) + 1)
    const at = Math.min(atMs, latest)
    if (!(chat.keyEpochAt! >= at)) await db.chats.update(chatId, { keyEpochAt: at })
  })
}

export async function clearKeyRotationDebt(db: ChatDatabase, chatId: string): Promise<void> {
  await db.chats.update(chatId, { keyRotationDebt: undefined } as object)
}

const shortName = (chatId: string): string => chatId.slice(-12)

export const debtReasonText = ({ code, target, reason }: Partial<KeyRotationDebt>): string =>
  code === 'removal' ? `исключён ${target || 'участник'}` : reason || 'повод не назван'

// ── Whose turn it is ──

/** "due": this device makes the new key. "pending-admin": another one does. */
export type RotationState = 'rotated' | 'due' | 'pending-admin'

export interface KeyRotationFacts {
  debt?: KeyRotationDebt | undefined
  /** When the newest epoch was made (ms). */
  epochAt?: number | undefined
  encrypted: boolean
  /** The current identity holds an active seat. */
  mayRotate: boolean
  myDid?: string | undefined
}

export function rotationDebtState(facts: KeyRotationFacts): RotationState {
  const { debt, epochAt = 0, encrypted, mayRotate, myDid } = facts
  if (!debt || !encrypted || epochAt > debt.at) return 'rotated'
  return mayRotate && debt.by === myDid ? 'due' : 'pending-admin'
}

/** What screens are told of a chat that still owes a key. */
export interface KeyRotationState {
  state: Exclude<RotationState, 'rotated'>
  cause?: string
  causeTarget?: string
  reason?: string
}

export class KeyRotationStates {
  readonly #states = new Map<string, KeyRotationState>()
  readonly #listeners = new Set<(chatId: string) => void>()

  get = (chatId: string): KeyRotationState | undefined => this.#states.get(chatId)

  onChanged(listener: (chatId: string) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  publish(chatId: string, state: RotationState, debt?: KeyRotationDebt): void {
    if (state === 'rotated') {
      if (this.#states.delete(chatId)) this.#tell(chatId)
      return
    }
    const { code: cause, target: causeTarget, reason } = debt ?? {}
    const next = { state, ...omitNullish({ cause, causeTarget, reason }) }
    if (JSON.stringify(next) === JSON.stringify(this.#states.get(chatId))) return
    this.#states.set(chatId, next)
    this.#tell(chatId)
  }

  #tell(chatId: string): void {
    for (const listener of this.#listeners) listener(chatId)
  }
}

const pageStates = new KeyRotationStates()

export const publishKeyRotationState = (
  chatId: string,
  state: RotationState,
  debt?: KeyRotationDebt,
): void => pageStates.publish(chatId, state, debt)
export const keyRotationStateOf = (chatId: string): KeyRotationState | undefined =>
  pageStates.get(chatId)
export const onKeyRotationState = (listener: (chatId: string) => void): (() => void) =>
  pageStates.onChanged(listener)

// ── Settling ──

export interface KeyRotationDuties {
  facts(chatId: string): Promise<KeyRotationFacts>
  rotate(chatId: string, code: string): Promise<unknown>
  clear(chatId: string): Promise<unknown>
  /** Whether more of the chat's history is on its way, perhaps with the new key. */
  isCatchingUp?(chatId: string): boolean
}

/** The remover's other devices wait so long: of two new epochs, one would lie outside the key chain. */
export const REMOVER_HEAD_START_MS = 10_000

/** Answers a function that does what is due in a chat, once at a time. */
export function createKeyRotationSettler(
  duties: KeyRotationDuties,
  states = pageStates,
): (chatId: string) => Promise<RotationState> {
  const settling = new SharedRuns(settle)
  const waiting = new Set<string>()
  return (chatId) => settling.run(chatId)

  async function settle(chatId: string): Promise<RotationState> {
    let known = await duties.facts(chatId)
    let state = rotationDebtState(known)
    if (state === 'due' && !leavesToRemover(chatId, known.debt!)) {
      await duties
        .rotate(chatId, known.debt?.code ?? '')
        .catch((error: unknown) =>
          console.warn(
            `[keyRotationDebt] Чат ${shortName(chatId)} ждёт новой эпохи: исключение прошло, ключ не повёрнут (${debtReasonText(known.debt!)}):`,
            error,
          ),
        )
      known = await duties.facts(chatId)
      state = rotationDebtState(known)
    }
    const { debt, mayRotate } = known
    if (state === 'pending-admin')
      console.log(
        `[keyRotationDebt] Ключ чата ${shortName(chatId)} повернёт другой узел (${mayRotate ? 'исключал не мы — крутит исключивший' : 'у нас нет права'}): ${debtReasonText(debt!)}`,
      )
    if (state === 'rotated' && debt) await duties.clear(chatId)
    states.publish(chatId, state, debt)
    return state
  }

  /** Whether the device that made the removal may still be at it, or its key may still arrive. */
  function leavesToRemover(chatId: string, { receivedAt }: KeyRotationDebt): boolean {
    if (receivedAt === undefined) return false
    const since = duties.isCatchingUp?.(chatId) ? Date.now() : receivedAt
    const left = since + REMOVER_HEAD_START_MS - Date.now()
    if (left <= 0) return false
    if (waiting.has(chatId)) return true
    waiting.add(chatId)
    setTimeout(() => {
      waiting.delete(chatId)
      settling.run(chatId).catch((error: unknown) => {
        console.warn(`[keyRotationDebt] Чат ${shortName(chatId)}: шаг по долгу не удался:`, error)
      })
    }, left)
    return true
  }
}

let pageSettler: ((chatId: string) => unknown) | undefined

/** The page's settler, for rooms that cannot reach the service which rotates keys. */
export function setKeyRotationSettler(settle?: (chatId: string) => unknown): void {
  pageSettler = settle
}

/** Nobody waits for it: it sends, and whoever asks may stand in the middle of receiving. */
export function settleKeyRotation(chatId: string): void {
  pageSettler?.(chatId)
}
