import { shallowReactive } from 'vue'
import { DEFAULT_OUTGOING, isIncomingId, type OutgoingId } from './catalog-choice'

/** The account setting "ringtone". */
export type RingtoneChoice =
  | { kind: 'catalog'; id: string }
  /** The user's own file, which lies in the account's storage chat. */
  | { kind: 'file'; fileId: string; chatId: string; name: string }

export interface RingtoneState {
  choice: RingtoneChoice | undefined
  ringback: OutgoingId
  /**
   * "pending" while the own file has not reached this device, and "broken" if it cannot be played. The
   * default melody rings meanwhile.
   */
  status: 'catalog' | 'ready' | 'pending' | 'broken'
  /** The own file, decoded. It rings instead of the built-in melody. */
  sound: AudioBuffer | undefined
}

/** What rings on this device. Only the ringtone library changes it. */
export const ringtoneState = shallowReactive<RingtoneState>({
  choice: undefined,
  ringback: DEFAULT_OUTGOING,
  status: 'catalog',
  sound: undefined,
})

/** Reads the setting, which another device may have written. Returns undefined if it is malformed. */
export function readRingtoneChoice(value: unknown): RingtoneChoice | undefined {
  const { kind, id, fileId, chatId, name }: Record<string, unknown> = Object(value)
  if (kind === 'catalog' && isIncomingId(id)) return { kind, id }
  if (kind !== 'file' || typeof fileId !== 'string' || typeof chatId !== 'string') return undefined
  return { kind, fileId, chatId, name: typeof name === 'string' ? name : '' }
}
