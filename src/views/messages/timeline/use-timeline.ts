import {
  computed,
  type ComputedRef,
  getCurrentScope,
  onScopeDispose,
  type Ref,
  shallowRef,
  watch,
} from 'vue'
import { chatState } from '@/chat/chat-state'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { useChatStore } from '@/stores/chat'
import type { MessageListProps } from '../component-types'
import { unreadDividerIndex } from '../rules/initial-position'
import { displayRows, type OwnIds } from '../rules/timeline-slots'

/** State shared by the composables of one timeline. */
export interface Timeline {
  /** Fixed for the timeline's lifetime. */
  chatId: string
  inputs: Readonly<Omit<MessageListProps, 'unreadCount'>>
  store: ReturnType<typeof useChatStore>
  /** The scroll container. Its `scrollTop` is 0 at the newest row and negative above it. */
  scroller: Readonly<Ref<HTMLElement | null>>
  /** The element whose children are exactly the row slots. */
  content: Readonly<Ref<HTMLElement | null>>

  /** All loaded messages. `rows` is the subset that is rendered. */
  list: ComputedRef<readonly MessageRow[]>
  rows: ComputedRef<readonly MessageRow[]>
  ownIds: ComputedRef<OwnIds>
  hasOlder: ComputedRef<boolean>
  hasNewer: ComputedRef<boolean>
  /** The index of the row below the "New messages" divider, or -1. */
  dividerIndex: ComputedRef<number>

  /** Whether the initial scroll position has been applied. */
  placementDone: Ref<boolean>
  /** Whether the user has scrolled. */
  personScrolled: Ref<boolean>
  /**
   * Resolves when the condition holds or after `limit` ms. Never resolves once the timeline has
   * unmounted.
   */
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
