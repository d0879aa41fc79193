import { Listeners } from '@/base/listeners'

/** Connects the tabs in which this browser shows the app. */
export interface TabChannel<Message> {
  /** Sends a message to the other tabs. */
  announce(message: Message): void
  /** Calls the listener with the messages of other tabs. Returns a function that removes it. */
  subscribe(listener: (message: Message) => void): () => void
  /** Closes the channel until it is used again. */
  reset(): void
}

/** Creates a channel that opens on first use. Without broadcast channels, it does nothing. */
export function createTabChannel<Message>(name: string, errorLabel: string): TabChannel<Message> {
  const listeners = new Listeners<[Message]>(errorLabel)
  let channel: BroadcastChannel | undefined

  function open(): BroadcastChannel | undefined {
    if (channel || !globalThis.BroadcastChannel) return channel
    channel = new BroadcastChannel(name)
    channel.onmessage = ({ data }: MessageEvent<Message>) => listeners.emit(data)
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
