// Starts the calls of this page. Loaded with `import()` once the chat service has started, or when the
// first call event arrives.

import { watch } from 'vue'
import { currentIdentity } from '@/account/current-user'
import { KeyedQueue } from '@/base/keyed-queue'
import { logError } from '@/base/errors'
import { CallAudio } from '@/calls/call-audio'
import { PageCallService } from '@/calls/service/call-service'
import { createCallDeps } from '@/calls/service/page-deps'
import { setPageCallService } from '@/calls/service/page-service'
import { readOwnStanding } from '@/chat/membership/read-own-standing'
import type { CallsPort } from '@/chat/ports'
import { sharedChatService } from '@/chat/shared-chat-service'
import { useChatStore } from '@/stores/chat'

export function startCalls(): CallsPort {
  const currentDid = () => currentIdentity()?.did ?? ''
  let did = currentDid()
  const service = new PageCallService(createCallDeps(sharedChatService, () => did))
  CallAudio.watchDevices()
  setPageCallService(service)
  // A call goes on under the DID that is in it, even while a chat of another identity is open. Under
  // the new one, it would tell the others that both belong to one person.
  function followIdentity(): void {
    const { active, incoming, reconnecting } = service.overview()
    if (did === currentDid() || active || incoming.length || reconnecting) return
    did = currentDid()
    service.leaveEverything()
  }
  watch(currentDid, followIdentity, { flush: 'sync' })
  service.onStateChanged(followIdentity)
  // The roster, which tells who has a seat, is gone as well.
  useChatStore().onChatForgotten(service.forgetChat)

  const receiving = new KeyedQueue()
  return {
    handleEvent(chatId, event, arrival) {
      const isNew = ['CO', 'CJ'].includes(event.T) && service.phaseOf(chatId) === 'idle'
      receiving
        .run(chatId, async () => {
          // Nobody is called into a channel where they may not speak.
          if (isNew && !(await readOwnStanding(sharedChatService, chatId, did)).mayPost) return
          service.handleEvent(chatId, event, arrival)
        })
        .catch(logError('[CallService] Call event not handled:'))
    },
    queryCall: (chatId) => service.queryCall(chatId),
  }
}
