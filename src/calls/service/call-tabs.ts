import { createTabChannel, type TabChannel } from '@/platform/tabs/tab-channel'
import type { CallEventArrival } from '@/chat/ports'
import type { IncomingCallEvent } from '@/protocol/events/calls'
import type { KeptChoices } from './types'

/** What the tabs of one browser tell each other about calls. */
export type CallTabMessage =
  /**
   * The user has just started a call in the sender, or answered the call with this id. `at` is when, in
   * milliseconds, with a random fraction that decides between two tabs.
   */
  | { kind: 'begun'; chatId: string; cid?: string | undefined; at: number }
  /**
   * The sender is in this call. With `takeover`, it continues it in the place of the tab that was in
   * it until now. `kept` holds the user's microphone and camera choices.
   */
  | {
      kind: 'taken'
      chatId: string
      cid: string
      startedAt: number
      takeover?: true
      kept?: KeptChoices
      isUnanswered?: boolean
      redialTo?: readonly string[] | undefined
    }
  /** The sender wants to know at once whether another tab is in a call in this chat. */
  | { kind: 'query'; chatId: string }
  /** The sender has left the call. */
  | { kind: 'idle'; chatId: string; cid: string }
  /** The user has declined the call. */
  | { kind: 'declined'; chatId: string; cid: string }
  /** An event that some of the tabs may have missed. The history brings each one to a single tab. */
  | { kind: 'synced'; chatId: string; event: IncomingCallEvent; arrival: CallEventArrival }

export type CallTabs = TabChannel<CallTabMessage>

/** Connects the calls of this browser's tabs. */
export function createCallTabs(name = 'kiv.calls.tabs'): CallTabs {
  const tabs = createTabChannel<CallTabMessage | undefined>(name, '[CallService] Tab message:')
  return {
    ...tabs,
    subscribe: (listener) => tabs.subscribe((message) => message?.kind && listener(message)),
  }
}
