import { definePorts, REQUIRED } from '@/base/ports'
import { callService } from '@/calls/service/page-service'
import type { CallOverview, CallPhase, CallView, JoinOptions } from '@/calls/service/types'

export { callService }

/**
 * The calls of this device, wherever they run: in this page or in a local node. What it returns is
 * reactive. Each command rejects with an error that says what failed.
 */
export interface Calls {
  /** Whether a call can fail after its command has succeeded. Its view then says why. */
  readonly canFailLater: boolean
  viewFor(chatId: string): CallView
  /** Changes only with the phase of this chat's call, so that a long list of chats can read it. */
  phaseOf(chatId: string): CallPhase
  overview(): CallOverview

  start(chatId: string): Promise<void>
  accept(chatId: string, options?: JoinOptions): Promise<void>
  decline(chatId: string): Promise<void>
  leave(chatId: string): Promise<void>
  setMuted(chatId: string, on: boolean): Promise<void>
}

export const callStorePorts = definePorts<{ calls: Calls }>('call store', { calls: REQUIRED })

export const calls = (): Calls => callStorePorts.get().calls
