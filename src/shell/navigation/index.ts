import { computed, shallowRef } from 'vue'
import type { Router } from 'vue-router'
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
const rechecks = new Set<(chatId: string) => void>()
const leavings = new Set<() => void>()

const navigation = { current: computed(() => current.value) }

/** What the page shows, always as the address has it. Screens read it here. */
export const useNavigation = () => navigation

/** The main screen's way to show the list of chats, where that lies in a menu. */
export const setOpenListHandler = (open?: () => unknown): void => void (openList = open)
export const setExitHandler = (leave?: () => unknown): void => void (exit = leave)

/** Hears of a chat that was opened from outside: its timeline may be out of date. */
export const onChatRecheck = (listener: (chatId: string) => void) => added(rechecks, listener)
/** Hears when a page takes the main screen's place. */
export const onLeavePages = (listener: () => void) => added(leavings, listener)

/** Lets the location follow the address from now on. */
export function followRouter(followed: Router): void {
  router = followed
  current.value = readLocation(followed.currentRoute.value)
  followed.afterEach((route, _, failure) => {
    // A navigation that failed has changed no address.
    if (failure) return
    const located = readLocation(route)
    if (JSON.stringify(located) !== JSON.stringify(current.value)) setLocation(located, 'address')
  })
}

/** Applies an event: address first, then the location, then those who wait for it. */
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
  if (next.recheck && screen.kind === 'chat') for (const listener of rechecks) listener(screen.chat)
  return next
}

async function changeAddress({ history, located }: NavTransition): Promise<void> {
  if (!router || history === 'none') return
  const hasPrevious = Boolean(router.options.history.state.back)
  if (history === 'back' && hasPrevious) return router.back()
  const address = routeOf(located)
  await (history === 'push' ? router.push(address) : router.replace(address))
}

function setLocation(located: NavLocation, cause: string): void {
  const previous = current.value
  current.value = located
  if (isShellScreen(previous.screen) && !isShellScreen(located.screen))
    for (const listener of leavings) listener()
  log(cause, previous, describeScreen(located.screen))
}

const log = (cause: string, from: NavLocation, to: string): void =>
  console.info(`[Навигация] ${cause}: ${describeScreen(from.screen)} → ${to}`)

function added<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
