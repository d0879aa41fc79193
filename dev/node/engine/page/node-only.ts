import { watchEffect } from 'vue'
import { chatState } from '@/chat/chat-state'
import type { ChatRef, CommandName, CommandParams, ViewName } from '@/client/contract/types'
import type { Frame } from '../../frame'

// Views and commands that the page's own client leaves to a node. The engine's services do the work.

type Watcher = (params: ChatRef, onState: (state: object) => void) => () => void

export const NODE_VIEWS: { [Name in ViewName]?: Watcher } = {
  activity: ({ chat }, onState) =>
    watchEffect(() => {
      const activities = chatState().activityService.getActivities(chat)
      onState({
        busy: activities.map(({ senderDid, senderName, activity }) => ({
          id: senderDid,
          name: senderName,
          kind: activity,
        })),
      })
    }),
}

export const NODE_COMMANDS: {
  [Name in CommandName]?: (params: CommandParams[Name]) => Frame | Promise<Frame>
} = {
  /** The hidden browser never loses the focus, so it takes over the one of the user's page. */
  'device.front'({ on }) {
    document.hasFocus = () => on
    dispatchEvent(new Event(on ? 'focus' : 'blur'))
    return {}
  },
}
