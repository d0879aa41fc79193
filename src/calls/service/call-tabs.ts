import { Listeners } from '@/base/listeners'
import type { KeptChoices } from './types'

/** What the tabs of one browser tell each other about calls. */
export type CallTabMessage =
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
    }
  /** The sender has left the call. */
  | { kind: 'idle'; chatId: string; cid: string }
  /** The user has declined the call. */
  | { kind: 'declined'; chatId: string; cid: string }

export interface CallTabs {
  announce(message: CallTabMessage): void
  /** Returns a function that removes the listener. */
  subscribe(listener: (message: CallTabMessage) => void): () => void
  reset(): void
}

/** Connects the tabs of this browser. Without broadcast channels, it does nothing. */
export function createCallTabs(name = 'kiv.calls.tabs'): CallTabs {
  const listeners = new Listeners<[CallTabMessage]>('[CallService] Tab message:')
  let channel: BroadcastChannel | undefined

  function open(): BroadcastChannel | undefined {
    if (channel || !globalThis.BroadcastChannel) return channel
    channel = new BroadcastChannel(name)
    channel.onmessage = ({ data }: MessageEvent<CallTabMessage | undefined>) => {
      if (data?.kind) listeners.emit(data)
    }
    return channel
  }

  return {
    announce: (message) => open()?.postMessage(message),
    subscribe(listener) {
      open()
      return listeners.add(listener)
    },
    reset() {
      channel?.close()
      channel = undefined
    },
  }
}
