import { onWatcherCleanup, type Ref, watch } from 'vue'
import { callSounds } from '@/calls/call-sounds'
import type { CallView, ObservedCall } from '@/calls/service/types'
import { closeMessageNotifications } from '@/platform/notifications'
import { isPersonBlocked } from '@/stores/blocked-list'
import { calls, callService } from '@/stores/calls'
import { useChatStore } from '@/stores/chat'
import { isMutedNow } from '@/stores/mute-clock'

/** How often a tab that could not ring, such as one that was never touched, tries again. */
const RETRY_MS = 2000

/**
 * Whether a call is being announced, rather than already running. If the user blocks the caller, it stops
 * ringing at once, and disappears with the caller's next heartbeat.
 */
export const isAnnounced = ({ phase, joinable, caller }: CallView): boolean =>
  phase === 'ringing_in' && !joinable && !isPersonBlocked(caller?.did)

/**
 * Returns the chat whose call rings. A call is silent in a muted chat, until its caller's first heartbeat,
 * and once the user has answered or declined it.
 */
export const ringingChatOf = (
  incoming: readonly CallView[],
  isMuted: (chatId: string) => boolean,
  reaction?: Pick<CallView, 'cid'>,
): string | undefined =>
  incoming.find(
    (call) =>
      isAnnounced(call) &&
      call.live !== false &&
      !isMuted(call.chatId) &&
      !(reaction && reaction.cid === call.cid),
  )?.chatId

/** Plays the ringtone while a call rings, until the returned function is called. */
export function watchRinging(
  reaction: Readonly<Ref<Pick<CallView, 'cid'> | undefined>>,
): () => void {
  const store = useChatStore()
  const isMuted = (chatId: string) => isMutedNow(store.rowOf(chatId)?.mutedUntil)
  const stop = watch(
    () => ringingChatOf(calls().overview().incoming, isMuted, reaction.value) !== undefined,
    (rings) => {
      if (!rings) return
      callSounds.startRinging()
      const retry = setInterval(callSounds.startRinging, RETRY_MS)
      onWatcherCleanup(() => {
        clearInterval(retry)
        callSounds.stopRinging()
      })
    },
    { immediate: true },
  )
  return () => stop()
}

/** A call that begins to ring. A local node does not tell the call's id. */
export type AnnouncedCall = Pick<
  ObservedCall,
  'chatId' | 'from' | 'fromName' | 'isCallerUnknown'
> & { cid?: string }

/** Reports the calls that begin to ring in a local node, which has no events for them. */
export function watchNodeCalls(onIncoming: (call: AnnouncedCall) => void): void {
  watch(
    () =>
      callService()
        ? []
        : calls()
            .overview()
            .incoming.filter((call) => isAnnounced(call) && call.live !== false),
    (ringing, before = []) => {
      for (const { chatId, caller } of ringing) {
        const known = before.find((call) => call.chatId === chatId)
        // It may turn out later who the caller is.
        if (known && (known.caller || !caller)) continue
        const { did: from = '', name: fromName = '' } = caller ?? {}
        onIncoming({ chatId, from, fromName, isCallerUnknown: !caller })
      }
    },
    { immediate: true },
  )
}

/** Removes the notifications of calls that are no longer announced. */
export function watchCallNotifications(): void {
  watch(
    () => calls().overview().incoming.filter(isAnnounced),
    (announced, before) => {
      for (const { cid } of before)
        if (cid && !announced.some((call) => call.cid === cid))
          void closeMessageNotifications([cid])
    },
  )
}
