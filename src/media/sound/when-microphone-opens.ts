import { whenever } from '@vueuse/core'
import { mediaPorts } from '../ports'

/**
 * Calls back when a call or a recording begins, in which other sounds would be heard. Stops with the current
 * effect scope.
 */
export function whenMicrophoneOpens(callback: () => void): void {
  const { isCallBusy, isRecording } = mediaPorts.get()
  whenever(() => isCallBusy?.(), callback)
  // This can also begin in a call.
  whenever(() => isRecording?.(), callback)
}
