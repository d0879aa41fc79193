import { shallowRef } from 'vue'
import type { CallService } from './types'

const current = shallowRef<CallService | null>(null)

/**
 * Returns the call service of this page, reactively. It is null until the chat service has started,
 * and stays null if a local node runs the calls.
 */
export const callService = (): CallService | null => current.value

export function setCallService(service: CallService | null): void {
  current.value = service
}
