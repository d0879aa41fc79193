import { Listeners } from '@/base/listeners'
import { omitNullish } from '@/base/values'
import type { KeyRotationDebt } from '@/storage/schema'

/** "due": this device must rotate the key. "pending-admin": another device must. */
export type RotationState = 'rotated' | 'due' | 'pending-admin'

/** What the UI shows for a chat whose key rotation is still outstanding. */
export interface KeyRotationState {
  state: Exclude<RotationState, 'rotated'>
  cause?: string
  causeTarget?: string
  reason?: string
}

/** The key rotations that one client's chats still owe. */
export class KeyRotationStates {
  readonly #states = new Map<string, KeyRotationState>()
  readonly #listeners = new Listeners<[chatId: string]>('[KeyRotation] A state listener failed:')

  keyRotationStateOf = (chatId: string): KeyRotationState | undefined => this.#states.get(chatId)

  onKeyRotationState(listener: (chatId: string) => void): () => void {
    return this.#listeners.add(listener)
  }

  publishKeyRotationState(chatId: string, state: RotationState, debt?: KeyRotationDebt): void {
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
