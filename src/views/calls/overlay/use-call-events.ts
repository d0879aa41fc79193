import { watchEffect } from 'vue'
import { localUser } from '@/account/current-user'
import { callSounds } from '@/calls/call-sounds'
import { translate } from '@/locales'
import { nativePlatform } from '@/platform/native/native-platform'
import {
  noticeSoundAllowed,
  personAllowsNotices,
  shouldNotify,
  showMessageNotification,
} from '@/platform/notifications'
import { RING_EXPIRY_MS } from '@/protocol/events/calls'
import { showOutcome } from '@/shell/dialogs/toast'
import { offerNotice } from '@/shell/notices/other-tabs'
import { isPersonBlocked } from '@/stores/blocked-list'
import { callService } from '@/stores/calls'
import { useChatStore } from '@/stores/chat'
import { isMutedNow } from '@/stores/mute-clock'
import { useDisplayName } from '../../people/display-name'
import { type AnnouncedCall, isAnnounced, watchCallNotifications, watchNodeCalls } from './ringing'

/** Plays a sound, notifies the user or shows a toast when their calls begin, end or fail. */
export function useCallEvents(titleOf: (chatId: string) => string | undefined): void {
  const store = useChatStore()
  const { displayName } = useDisplayName()

  async function notify({
    chatId,
    cid,
    from,
    fromName,
    isCallerUnknown,
  }: AnnouncedCall): Promise<void> {
    const settings = localUser()?.settings
    if (!shouldNotify() || !personAllowsNotices(settings) || isPersonBlocked(from)) return
    const isMuted = isMutedNow(store.rowOf(chatId)?.mutedUntil)
    const senderName = isCallerUnknown ? '' : displayName(from, chatId, fromName || from.slice(-8))
    const notice = {
      chatId,
      chatName: titleOf(chatId) || translate('call.incoming'),
      senderName,
      preview: translate('call.incoming'),
    }
    if (cid) {
      // A tab that the user looks at shows the call itself. It may turn out later who the caller is.
      if (await offerNotice({ ...notice, key: `${cid} ${senderName && from}` }, false)) return
      const call = callService()?.observedCall(chatId)
      if (call?.cid !== cid || call.ongoing) return
    }
    const withSound = !isMuted && noticeSoundAllowed(settings)
    const ringsUntil = Date.now() + RING_EXPIRY_MS
    await showMessageNotification({ ...notice, messageId: cid, withSound, ringsUntil })
  }

  watchEffect((onCleanup) => {
    const calls = callService()
    if (!calls) return
    const stops = [
      calls.onIncoming(notify),
      calls.onDeclined((_, reason) => {
        if (reason === 'declined' || reason === 'busy') callSounds.playDeclinedTone()
      }),
      calls.onUnanswered(() => {
        callSounds.stopRingback()
        callSounds.playCallEndTone()
      }),
      calls.onReconnecting(callSounds.playReconnectKnock),
      calls.onPeerReturned(callSounds.playPeerReturnedTone),
      calls.onFull(() => showOutcome('warning', translate('call.full'))),
      calls.onMicrophoneLost(() => showOutcome('warning', translate('call.microphone_lost'))),
      calls.onUnreached((_, trouble) =>
        showOutcome('warning', translate(`call.trouble.${trouble}_hint`)),
      ),
    ]
    onCleanup(() => {
      for (const stop of stops) stop()
    })
  })

  // A phone's own shell notifies the user of the calls in its node.
  if (!nativePlatform.notifications) watchNodeCalls(notify)
  watchCallNotifications()

  // The overlay loads with the first call, which has rung by then.
  const calls = callService()
  for (const view of calls?.overview().incoming ?? []) {
    // A call without a heartbeat yet is announced by the event when that arrives.
    const hasRung = isAnnounced(view) && view.live !== false
    const call = hasRung && calls?.observedCall(view.chatId)
    if (call) void notify(call)
  }
}
