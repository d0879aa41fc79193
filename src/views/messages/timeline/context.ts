import {
  computed,
  type ComputedRef,
  getCurrentScope,
  onScopeDispose,
  type Ref,
  shallowRef,
  watch,
} from 'vue'
import { chatState } from '@/chat/state'
import type { MessageRow } from '@/chat/lists/list'
import { useChatStore } from '@/stores/chat'
import type { MessageListInputs } from '../contracts'
import { unreadDividerIndex } from '../rules/opening'
import { displayRows, type OwnIds } from '../rules/rows'

/** What the parts of one timeline share. Each of them takes what those made before it give. */
export interface Timeline {
  /** A timeline shows one chat as long as it lives. */
  chatId: string
  inputs: Readonly<Omit<MessageListInputs, 'unreadCount'>>
  store: ReturnType<typeof useChatStore>
  /** Its scroll offset is 0 at the newest row, and negative above. */
  scroller: Readonly<Ref<HTMLElement | null>>
  /** Holds the slots of all rows, and nothing else. */
  content: Readonly<Ref<HTMLElement | null>>

  /** All that the window holds; `rows` are those that are drawn. */
  list: ComputedRef<readonly MessageRow[]>
  rows: ComputedRef<readonly MessageRow[]>
  ownIds: ComputedRef<OwnIds>
  hasOlder: ComputedRef<boolean>
  hasNewer: ComputedRef<boolean>
  /** The row under the line "New messages", or -1. */
  dividerIndex: ComputedRef<number>

  /** The chat has opened where it had to. */
  placementDone: Ref<boolean>
  /** The person has moved the view. */
  personScrolled: Ref<boolean>
  /** Settles when something holds, or after so long (ms); never once the timeline is gone. */
  waitUntil: (holds: () => boolean, limit?: number) => Promise<void>
}

const NO_ROWS: readonly MessageRow[] = []

export function useTimeline(
  inputs: Timeline['inputs'],
  { scroller, content }: Pick<Timeline, 'scroller' | 'content'>,
): Timeline {
  const { chatId } = inputs
  const { messageListRegistry: lists, readCursors } = chatState()
  const known = () => {
    lists.trackVersions(chatId)
    return lists.get(chatId)
  }
  const list = computed(() => known()?.items ?? NO_ROWS)
  const rows = computed(() => displayRows(list.value, inputs.showDeleted))
  const ownIds = computed(() => new Set([inputs.currentUserId, inputs.currentUserDid]))
  return {
    chatId,
    inputs,
    store: useChatStore(),
    scroller,
    content,
    list,
    rows,
    ownIds,
    hasOlder: computed(() => known()?.bounds?.olderBeyond ?? false),
    hasNewer: computed(() => known()?.bounds?.newerBeyond ?? false),
    dividerIndex: computed(() =>
      unreadDividerIndex(rows.value, readCursors.getOpenSnapshot(chatId), ownIds.value),
    ),
    placementDone: shallowRef(false),
    personScrolled: shallowRef(false),
    waitUntil: useWaits(),
  }
}

function useWaits(): Timeline['waitUntil'] {
  const scope = getCurrentScope()!
  return (holds, limit) =>
    new Promise((resolve) => {
      if (!scope.active) return
      scope.run(() => {
        const end = () => {
          clearTimeout(timer)
          stop()
          resolve()
        }
        const timer = limit === undefined ? undefined : setTimeout(end, limit)
        const stop = watch(holds, (now) => now && end(), { flush: 'post' })
        onScopeDispose(() => clearTimeout(timer))
        if (holds()) end()
      })
    })
}
