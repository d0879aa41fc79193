import { computed, shallowRef } from 'vue'
import type { RouteLocationRaw, Router } from 'vue-router'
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

const NAV_JOURNAL_LINES = 200

type JournalSink = (line: string) => void

const current = shallowRef<NavLocation>({ screen: { kind: 'list' }, extra: {}, hash: '' })
/** The screen that the current one replaced. */
let cameFrom = current.value.screen
let router: Router | undefined
let openList: (() => unknown) | undefined
let exit: (() => unknown) | undefined
const journal: string[] = []
let journalSink: JournalSink | undefined
const rechecks = new Listeners<[chatId: string]>('[Навигация] A recheck listener failed:')
const leavings = new Listeners('[Навигация] A leave listener failed:')

const navigation = {
  current: computed(() => current.value),
  /** The open settings section. Undefined while the settings are closed. */
  settingsSection: computed(() => {
    const { screen } = current.value
    return screen.kind === 'settings' ? screen.section : undefined
  }),
}

/** Gives screens the current location, which is kept in sync with the URL. */
export const useNavigation = () => navigation

/** Whether the current chat has just come back into view from behind the settings or a page. */
export function isChatUncovered(): boolean {
  const { screen } = current.value
  const wasCovered = cameFrom.kind === 'settings' || cameFrom.kind === 'page'
  return wasCovered && screen.kind === 'chat' && 'chat' in cameFrom && cameFrom.chat === screen.chat
}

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
  let isGoingBack = false
  followed.options.history.listen((_to, _from, { delta }) => (isGoingBack = delta < 0))
  followed.afterEach((route, _, failure) => {
    const wasGoingBack = isGoingBack
    isGoingBack = false
    // A failed navigation does not change the URL.
    if (failure) return
    const located = readLocation(route)
    if (JSON.stringify(located) === JSON.stringify(current.value)) return
    setLocation(located, 'address')
    // The settings are reached from the chat list, which the browser's Back must lead to like ours.
    if (wasGoingBack && cameFrom.kind === 'settings' && isChatUncovered()) openList?.()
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
  if (leadsToPreviousScreen(next)) {
    // The router updates the location.
    router?.back()
    return next
  }
  await changeAddress(next)
  setLocation(next.located, event.type === 'open-chat' ? `open-chat(${event.from})` : event.type)
  if (next.openList) openList?.()
  const { screen } = next.located
  if (next.recheck && screen.kind === 'chat') rechecks.emit(screen.chat)
  return next
}

/** Whether to go back to the previous screen, of which the current location does not tell. */
function leadsToPreviousScreen({ history }: NavTransition): boolean {
  if (history !== 'back' && history !== 'return') return false
  const back = previousAddress()
  const previous = back && readLocation(router!.resolve(back)).screen.kind
  // A chat that was opened from search results leads back to them. Settings and searches that were opened
  // from an invite lead back to it, as its chat cannot be opened yet.
  return previous === (history === 'back' ? 'search' : 'join')
}

function previousAddress(): string | undefined {
  const { back, current: here } = router?.options.history.state ?? {}
  // An entry that was repeated for an overlay is not a previous screen.
  return typeof back === 'string' && back !== here ? back : undefined
}

async function changeAddress({ history, located }: NavTransition): Promise<void> {
  if (!router || history === 'none') return
  if (history === 'back' && previousAddress()) return router.back()
  const address = routeOf(located)
  if (history === 'return') return returnTo(address)
  await (history === 'push' ? router.push(address) : router.replace(address))
}

/**
 * Goes back if the previous history entry is the address, and replaces the current entry otherwise.
 * So the browser's Back does not lead to what was just closed.
 */
export async function returnTo(address: RouteLocationRaw): Promise<void> {
  if (router?.options.history.state.back === router?.resolve(address).fullPath) router?.back()
  else await router?.replace(address)
}

function setLocation(located: NavLocation, cause: string): void {
  const previous = current.value
  if (JSON.stringify(located) !== JSON.stringify(previous)) {
    cameFrom = previous.screen
    current.value = located
  }
  if (isShellScreen(previous.screen) && !isShellScreen(located.screen)) leavings.emit()
  log(cause, previous, describeScreen(located.screen))
}

/** Sets the callback for navigation log lines. It first receives the lines kept so far. */
export function setJournalSink(sink?: JournalSink): void {
  journalSink = sink
  journal.forEach(handToSink)
}

function log(cause: string, from: NavLocation, to: string): void {
  const line = `[Навигация] ${cause}: ${describeScreen(from.screen)} → ${to}`
  if (journal.push(line) > NAV_JOURNAL_LINES) journal.shift()
  console.info(line)
  handToSink(line)
}

/** Passes a line to the sink, such as the log of a local node. Does nothing without one. */
export function handToSink(line: string): void {
  try {
    journalSink?.(line)
  } catch (error) {
    console.warn('[Навигация] The journal sink failed:', error)
  }
}
