import { Listeners } from '@/base/listeners'

// One tab of a browser plays at a time. Whatever starts with sound pauses the other tabs.

const listeners = new Listeners<[]>('[Sound] Another tab plays:')
let channel: BroadcastChannel | undefined

/** Opens the channel between the tabs. There is none in a browser without broadcast channels. */
function openChannel(): BroadcastChannel | undefined {
  if (channel || !globalThis.BroadcastChannel) return channel
  channel = new BroadcastChannel('kiv.sound')
  channel.onmessage = () => listeners.emit()
  return channel
}

export const pauseOtherTabs = (): void => openChannel()?.postMessage('playing')

/** Calls `pause` once another tab starts to play. Returns a function that ends this. */
export function onOtherTabPlaying(pause: () => void): () => void {
  openChannel()
  return listeners.add(pause)
}
