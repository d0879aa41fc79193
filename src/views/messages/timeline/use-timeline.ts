import {
  computed,
  type ComputedRef,
  getCurrentScope,
  onScopeDispose,
  type Ref,
  shallowRef,
  watch,
} from 'vue'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { useChatStore } from '@/stores/chat'
import { hasUnsentChange, screenState } from '@/stores/screen-state'
import { loadedMessages } from '@/stores/chat/loaded-messages'
import { type FoldedCalls, foldCallRows } from '../calls/fold-calls'
import type { MessageListProps } from '../component-types'
import { unreadDividerIndex } from '../rules/initial-position'
import { displayRows, type OwnIds } from '../rules/timeline-slots'
import { useWindowFiles } from './use-window-files'
import { useFrameAligned } from './scrolling/use-frame-aligned'

/** State shared by the composables of one timeline. */
export interface Timeline {
  /** Fixed for the timeline's lifetime. */
  chatId: string
  inputs: Readonly<Omit<MessageListProps, 'unreadCount'>>
  store: ReturnType<typeof useChatStore>
  /** The scroll container. Its `scrollTop` is 0 at the newest row and negative above it. */
  scroller: Readonly<Ref<HTMLElement | null>>
  /** The element whose children are exactly the slots of the drawn rows. */
  content: Readonly<Ref<HTMLElement | null>>
  /** The height of the pinned bar, which covers the top of the viewport. */
  topInset: Readonly<Ref<number>>

  /** All loaded messages. `rows` is the subset that the timeline shows. */
  list: ComputedRef<readonly MessageRow[]>
  rows: ComputedRef<readonly MessageRow[]>
  /** The calls, each of which is one of the `rows`. */
  calls: ComputedRef<Omit<FoldedCalls, 'rows'>>
  /** Returns the index of a message in `rows`, or -1. */
  indexOf: (messageId: string | undefined) => number
  ownIds: ComputedRef<OwnIds>
  hasOlder: ComputedRef<boolean>
  hasNewer: ComputedRef<boolean>
  /** The index of the row below the "New messages" divider, or -1. */
  dividerIndex: ComputedRef<number>

  /** Whether the initial scroll position has been applied. */
  placementDone: Readonly<Ref<boolean>>
  finishPlacement: () => void
  /** Whether the user has scrolled. */
  personScrolled: Readonly<Ref<boolean>>
  notePersonScroll: () => void
  /**
   * Resolves when the condition holds or after `limit` ms. Never resolves once the timeline has
   * unmounted.
   */
  waitUntil: (holds: () => boolean, limit?: number) => Promise<void>
  /** Resolves when `list` has caught up with the store, which waits for files and for frames. */
  untilCurrent: () => Promise<void>
}

const NO_ROWS: readonly MessageRow[] = []

export function useTimeline(
  inputs: Timeline['inputs'],
  elements: Pick<Timeline, 'scroller' | 'content' | 'topInset'>,
): Timeline {
  const { chatId } = inputs
  const { readCursors } = screenState()
  const loaded = computed(() => loadedMessages(chatId))
  const nothing = { items: NO_ROWS, bounds: undefined }
  const { drawable, deletedFileIds } = useWindowFiles(chatId, loaded, nothing)
  const shown = useFrameAligned(drawable, elements.scroller)
  const list = computed(() => shown.value.items)
  const store = useChatStore()
  const waitUntil = useWaits()
  const calls = computed<FoldedCalls>((before) =>
    foldCallRows(
      displayRows(list.value, inputs.showDeleted, deletedFileIds.value, hasUnsentChange),
      shown.value.bounds?.callsBeyond,
      before,
    ),
  )
  const rows = computed(() => calls.value.rows)
  const indices = computed(() => new Map(rows.value.map(({ id }, index) => [id, index])))
  const ownIds = computed(() => new Set([inputs.currentUserId, inputs.currentUserDid]))
  const placementDone = shallowRef(false)
  const personScrolled = shallowRef(false)
  return {
    chatId,
    inputs,
    store,
    ...elements,
    list,
    rows,
    calls,
    indexOf: (messageId = '') => indices.value.get(messageId) ?? -1,
    ownIds,
    hasOlder: computed(() => shown.value.bounds?.olderBeyond ?? false),
    hasNewer: computed(() => shown.value.bounds?.newerBeyond ?? false),
    dividerIndex: computed(() =>
      unreadDividerIndex(
        rows.value,
        readCursors.getOpenSnapshot(chatId),
        ownIds.value,
        Boolean(store.rowOf(chatId)?.leftAt),
      ),
    ),
    placementDone,
    finishPlacement: () => void (placementDone.value = true),
    personScrolled,
    notePersonScroll: () => void (personScrolled.value = true),
    waitUntil,
    untilCurrent: () => waitUntil(() => shown.value === loaded.value),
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
