import { combineStops } from '@/base/combine-stops'
import { watch } from 'vue'
import { Listeners } from '@/base/listeners'

// The chat list is an Ionic side menu: next to the chat in wide windows, and over it in narrow
// ones.

/** The width from which Ionic's split pane shows the chat list as a column. */
export const WIDE_WINDOW = '(min-width: 992px)'

export const isWideWindow = (): boolean => matchMedia(WIDE_WINDOW).matches

/** Whether the menu is opened by the user or automatically by the app. */
export type MenuOpener = 'person' | 'app'

/** Ionic's menu element, plus a property that is missing from its types. */
type SideMenu = HTMLIonMenuElement & { isAnimating?: boolean }

/** Incremented whenever a menu is opened, so that a close in progress can detect it and abort. */
let openings = 0
const appOpeningListeners = new Listeners('[Menus] An opening listener failed:')

export const sideMenus = (): SideMenu[] => [
  ...(globalThis.document?.querySelectorAll<SideMenu>('ion-menu') ?? []),
]

const visiblePages = (): Element[] => [
  ...(globalThis.document?.querySelectorAll('#ion-view-container-root > :not(.ion-page-hidden)') ??
    []),
]

/** Returns the menu of the topmost page, or else the first one in the document. */
export function findPageMenu(menuId?: string): SideMenu | undefined {
  if (!globalThis.document) return undefined
  const selector = menuId ? `ion-menu[menu-id="${CSS.escape(menuId)}"]` : 'ion-menu'
  const page = visiblePages().at(-1) ?? document
  return page.querySelector<SideMenu>(selector) ?? document.querySelector(selector) ?? undefined
}

export async function openSideMenu(opener: MenuOpener = 'person', menuId?: string): Promise<void> {
  const menu = findPageMenu(menuId)
  if (!menu || menu.disabled) return
  openings++
  await menu.open().catch(() => false)
  if (opener === 'app') appOpeningListeners.emit()
}

/** Closes all open menus. Aborts if a menu is opened in the meantime. */
export async function closeOpenMenus(): Promise<void> {
  const begun = openings
  // Skip hidden menus: closing a menu also takes focus away from elements outside it.
  for (const menu of sideMenus().filter(isShown)) {
    if (begun !== openings) return
    if ((await closed(menu)) || !isShown(menu) || (await isOpen(menu))) continue
    // A menu refuses to close while it is animating.
    await movementEnd(menu)
    if (begun !== openings) return
    await closed(menu)
  }
}

const isShown = ({ classList }: SideMenu): boolean => classList.contains('show-menu')
const closed = (menu: SideMenu): Promise<boolean> => menu.close().catch(() => false)
const isOpen = (menu: SideMenu): Promise<boolean> => menu.isOpen().catch(() => false)

const movementEnd = (menu: SideMenu): Promise<void> =>
  new Promise((resolve) => {
    const over = new AbortController()
    const end = (): void => {
      over.abort()
      resolve()
    }
    for (const event of ['ionDidOpen', 'ionDidClose'])
      menu.addEventListener(event, end, { signal: over.signal })
  })

export const isSideMenuOpen = async (): Promise<boolean> =>
  (await Promise.all(sideMenus().map(isOpen))).includes(true)

/** Waits until no menu is animating, for at most `frames` frames. */
export async function settleSideMenus(frames = 40): Promise<void> {
  for (let frame = 0; frame < frames && sideMenus().some((menu) => menu.isAnimating); frame++)
    await new Promise(requestAnimationFrame)
}

/** Calls the listener whenever the app, rather than the user, has opened a menu. */
export function onAppMenuOpened(listener: () => void): () => void {
  return appOpeningListeners.add(listener)
}

// ── Opening and closing the chat list automatically ──

/** Whether the chat list has loaded and has something to show. */
export const chatListKnown = (facts: {
  snapshotSeen: boolean
  hasIdentity: boolean
  chats: number
}): boolean => facts.snapshotSeen && facts.hasIdentity && facts.chats > 0

/**
 * Opens the chat list once it has loaded, unless a chat was selected first. Returns a stop
 * function.
 */
export function openListOnceAtStart(options: {
  known: () => boolean
  chosen: () => boolean
  open: () => unknown
}): () => void {
  const { known, chosen, open } = options
  let isOver = false
  const stop = watch(
    [known, chosen],
    ([isKnown, isChosen]) => {
      if (!isKnown || isOver) return
      isOver = true
      if (!isChosen) void open()
    },
    { immediate: true },
  )
  if (isOver) stop()
  return stop
}

const CLOSING_TRIES = 5

/** Closes the chat list when a chat is selected, or when the app opens it over a selected chat. */
export function closeListWhenChosen(options: {
  chosen: () => string
  close: () => Promise<void>
  isOpen?: () => Promise<boolean>
  settle?: () => Promise<void>
  onOpened: (listener: () => void) => () => void
}): () => void {
  const { chosen, onOpened } = options
  const closeChosen = (): void => {
    if (chosen()) void closeList(options)
  }
  return combineStops(watch(chosen, closeChosen, { immediate: true }), onOpened(closeChosen))
}

async function closeList({
  close,
  isOpen: isStillOpen,
  settle,
}: Pick<Parameters<typeof closeListWhenChosen>[0], 'close' | 'isOpen' | 'settle'>): Promise<void> {
  try {
    for (let attempt = 0; attempt < CLOSING_TRIES; attempt++) {
      await close()
      if (!isStillOpen) return
      await settle?.()
      if (!(await isStillOpen())) return
    }
  } catch (error) {
    console.warn('[Список чатов] ящик не закрылся: человек закроет сам', error)
  }
}
