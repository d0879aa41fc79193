import { Listeners } from '@/base/listeners'
import { omitNullish, shortId } from '@/base/values'
import type { ChatDatabase } from '@/storage/database'
import type { KeyRotationDebt } from '@/storage/schema'
import { SharedRuns } from '@/base/shared-runs'

// A removed member still has the chat's keys, so the chat needs a new one. This "rotation debt" is
// recorded on the chat's row and settled by the remover's device.

// ── The debt on the chat's row ──

export const removalDebtReason = (did: string) => ({ code: 'removal', target: did })

/**
 * Records that the chat needs a new key. The time is capped at now, or no later epoch could settle
 * a debt dated in the future.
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
    // Keep an epoch that follows a removal later than it, even if both times were capped to the
    // same instant.
    const latest = Math.max(Date.now(), (chat.keyRotationDebt?.at ?? 0) + 1)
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

/** "due": this device must rotate the key. "pending-admin": another device must. */
export type RotationState = 'rotated' | 'due' | 'pending-admin'

export interface KeyRotationFacts {
  debt?: KeyRotationDebt | undefined
  /** When the newest epoch was created (ms). */
  epochAt?: number | undefined
  encrypted: boolean
  /** Whether the current identity has an active seat. */
  mayRotate: boolean
  myDid?: string | undefined
}

export function rotationDebtState(facts: KeyRotationFacts): RotationState {
  const { debt, epochAt = 0, encrypted, mayRotate, myDid } = facts
  if (!debt || !encrypted || epochAt > debt.at) return 'rotated'
  return mayRotate && debt.by === myDid ? 'due' : 'pending-admin'
}

/** What the UI shows for a chat whose key rotation is still outstanding. */
export interface KeyRotationState {
  state: Exclude<RotationState, 'rotated'>
  cause?: string
  causeTarget?: string
  reason?: string
}

export class KeyRotationStates {
  readonly #states = new Map<string, KeyRotationState>()
  readonly #listeners = new Listeners<[chatId: string]>('[KeyRotation] A state listener failed:')

  get = (chatId: string): KeyRotationState | undefined => this.#states.get(chatId)

  onChanged(listener: (chatId: string) => void): () => void {
    return this.#listeners.add(listener)
  }

  publish(chatId: string, state: RotationState, debt?: KeyRotationDebt): void {
    if (state === 'rotated') {
      if (this.#states.delete(chatId)) this.#notify(chatId)
      return
    }
    const { code: cause, target: causeTarget, reason } = debt ?? {}
    const next = { state, ...omitNullish({ cause, causeTarget, reason }) }
    if (JSON.stringify(next) === JSON.stringify(this.#states.get(chatId))) return
    this.#states.set(chatId, next)
    this.#notify(chatId)
  }

  #notify(chatId: string): void {
    this.#listeners.emit(chatId)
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
  states = pageStates,
): KeyRotationSettler {
  const settling = new SharedRuns(settle)
  const waiting = new Set<string>()
  return (chatId) => settling.run(chatId)

  async function settle(chatId: string): Promise<RotationState> {
    let known = await deps.facts(chatId)
    let state = rotationDebtState(known)
    if (state === 'due' && !shouldWaitForRemover(chatId, known.debt!)) {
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
    states.publish(chatId, state, debt)
    return state
  }

  /**
   * Whether to keep waiting for the device that made the removal to deliver its key. If so,
   * schedules another check.
   */
  function shouldWaitForRemover(chatId: string, { receivedAt }: KeyRotationDebt): boolean {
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

let pageSettler: ((chatId: string) => unknown) | undefined

/** Registers the page's settler, for modules that cannot import the chat service. */
export function setKeyRotationSettler(settle?: (chatId: string) => unknown): void {
  pageSettler = settle
}

/**
 * Starts settling a chat's rotation debt. Not awaited, because it sends events and the caller may
 * be in the middle of receiving.
 */
export function settleKeyRotation(chatId: string): void {
  pageSettler?.(chatId)
}
