import { useResizeObserver } from '@vueuse/core'
import {
  computed,
  onBeforeUnmount,
  onScopeDispose,
  type Ref,
  shallowReactive,
  shallowRef,
  watch,
} from 'vue'

/** The places that the mini player can dock into, the preferred one first. */
const DOCK_IDS = ['chat-now-playing-dock', 'chats-now-playing-dock'] as const
export type DockId = (typeof DOCK_IDS)[number]

const shown = shallowReactive(new Map<DockId, HTMLElement>())
const isChatCovered = shallowRef(false)

/** The element that a docked mini player is drawn in. Undefined while no dock is on screen. */
export const currentDock = computed(() =>
  DOCK_IDS.filter((id) => !isChatCovered.value || id !== 'chat-now-playing-dock')
    .map((id) => shown.get(id))
    .find((element) => element !== undefined),
)

/** Keeps the mini player out of the chat's dock while something lies over the whole chat. */
export function avoidChatDockWhile(isCovered: () => boolean): void {
  watch(isCovered, (is) => (isChatCovered.value = is), { immediate: true })
  onScopeDispose(() => (isChatCovered.value = false))
}

/** Offers an element to the mini player for as long as it is displayed. */
export function useDock(id: DockId, element: Ref<HTMLElement | null>): void {
  let offered: HTMLElement | undefined
  const withdraw = () => {
    // A new dock may have taken the place already.
    if (offered && shown.get(id) === offered) shown.delete(id)
    offered = undefined
  }
  // The dock is as wide as its surroundings, even while it is empty. Without a width it is hidden.
  useResizeObserver(element, ([entry]) => {
    if (!entry?.contentRect.width || !element.value) return withdraw()
    offered = element.value
    if (shown.get(id) !== offered) shown.set(id, offered)
  })
  onBeforeUnmount(withdraw)
}
