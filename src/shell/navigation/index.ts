import { computed, shallowRef } from 'vue'
import type { Router } from 'vue-router'
import { Listeners } from '@/base/listeners'
import {
  describeScreen,
  isShellScreen,
  type NavEvent,
  type NavLocation,
  type NavTransition,
  readLocation,
  routeOf,
  transition,
} from './rules'

export { isShellScreen, type NavEvent, type NavLocation, type NavScreen } from './rules'

const current = shallowRef<NavLocation>({ screen: { kind: 'list' }, extra: {}, hash: '' })
let router: Router | undefined
let openList: (() => unknown) | undefined
let exit: (() => unknown) | undefined
const rechecks = new Listeners<[chatId: string]>('[Навигация] A recheck listener failed:')
const leavings = new Listeners('[Навигация] A leave listener failed:')

const navigation = { current: computed(() => current.value) }

/** Gives screens the current location, which is kept in sync with the URL. */
export const useNavigation = () => navigation

/** Registers the function that opens the chat list when it is hidden in a side menu. */
export const setOpenListHandler = (open?: () => unknown): void => void (openList = open)
export const setExitHandler = (leave?: () => unknown): void => void (exit = leave)

/**
 * Calls the listener when a chat is opened from outside (a notification or link), as its timeline
 * may be stale.
 */
export const onChatRecheck = (listener: (chatId: string) => void) => rechecks.add(listener)
/** Calls the listener when a standalone page replaces the main screen. */
export const onLeavePages = (listener: () => void) => leavings.add(listener)

/** Keeps the current location in sync with the router's URL from now on. */
export function followRouter(followed: Router): void {
  router = followed
  current.value = readLocation(followed.currentRoute.value)
  followed.afterEach((route, _, failure) => {
    // A failed navigation does not change the URL.
    if (failure) return
    const located = readLocation(route)
    if (JSON.stringify(located) !== JSON.stringify(current.value)) setLocation(located, 'address')
  })
}

/** Applies a navigation event: updates the URL, then the location, then notifies listeners. */
export async function navigate(event: NavEvent): Promise<NavTransition> {
  const next = transition(current.value, event)
  if (next.exit) {
    log('back', current.value, 'выход')
    exit?.()
    return next
  }
  await changeAddress(next)
  setLocation(next.located, event.type === 'open-chat' ? `open-chat(${event.from})` : event.type)
  if (next.openList) openList?.()
  const { screen } = next.located
  if (next.recheck && screen.kind === 'chat') rechecks.emit(screen.chat)
  return next
}

async function changeAddress({ history, located }: NavTransition): Promise<void> {
  if (!router || history === 'none') return
  const { back, current: here } = router.options.history.state
  // An entry that was repeated for an overlay is not a previous screen.
  const hasPrevious = Boolean(back) && back !== here
  if (history === 'back' && hasPrevious) return router.back()
  const address = routeOf(located)
  await (history === 'push' ? router.push(address) : router.replace(address))
}

function setLocation(located: NavLocation, cause: string): void {
  const previous = current.value
  current.value = located
  if (isShellScreen(previous.screen) && !isShellScreen(located.screen)) leavings.emit()
  log(cause, previous, describeScreen(located.screen))
}

const log = (cause: string, from: NavLocation, to: string): void =>
  console.info(`[Навигация] ${cause}: ${describeScreen(from.screen)} → ${to}`)
