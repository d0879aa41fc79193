// Starts the calls of this page. Loaded with `import()` once the chat service has started, or when the
// first call event arrives.

import { KeyedQueue } from '@/base/keyed-queue'
import { logError } from '@/base/errors'
import { CallAudio } from '@/calls/call-audio'
import { PageCallService } from '@/calls/service/call-service'
import { createCallDeps } from '@/calls/service/page-deps'
import { setCallService } from '@/calls/service/page-service'
import type { CallsPort } from '@/chat/ports'
import { sharedChatService } from '@/chat/shared-chat-service'
import { useChatStore } from '@/stores/chat'

export function startCalls(): CallsPort {
  const deps = createCallDeps(sharedChatService)
  const service = new PageCallService(deps)
  CallAudio.watchDevices()
  setCallService(service)
  // The roster, which tells who has a seat, is gone as well.
  useChatStore().onChatForgotten(service.forgetChat)
  window.addEventListener('pagehide', service.leavePage)

  const receiving = new KeyedQueue()
  return {
    handleEvent(chatId, event, arrival) {
      const isNew = ['CO', 'CJ'].includes(event.T) && service.phaseOf(chatId) === 'idle'
      receiving
        .run(chatId, async () => {
          // Nobody is called into a channel where they may not speak.
          if (isNew && !(await deps.mayPost(chatId))) service.handleAsReader(chatId, event)
          else service.handleEvent(chatId, event, arrival)
        })
        .catch(logError('[CallService] Call event not handled:'))
    },
    queryCall: (chatId) => service.queryCall(chatId),
  }
}
