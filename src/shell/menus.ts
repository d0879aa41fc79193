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

/** Incremented whenever menus are opened or closed, so that what is still in progress can abort. */
let requests = 0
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
  const begun = ++requests
  if (!(await opened(menu)) && menu.isAnimating) {
    // A menu refuses to open while it is closing.
    await settleSideMenus()
    if (begun === requests) await opened(menu)
  }
  if (opener === 'app') appOpeningListeners.emit()
}

/** Closes all open menus. Aborts if a menu is opened in the meantime. */
export async function closeOpenMenus(): Promise<void> {
  const begun = ++requests
  // Skip hidden menus: closing a menu also takes focus away from elements outside it.
  for (const menu of sideMenus().filter(isShown)) {
    if (begun !== requests) return
    if ((await closed(menu)) || !isShown(menu) || (await isOpen(menu))) continue
    // A menu refuses to close while it is animating.
    await movementEnd(menu)
    if (begun !== requests) return
    await closed(menu)
  }
}

const isShown = ({ classList }: SideMenu): boolean => classList.contains('show-menu')
const opened = (menu: SideMenu): Promise<boolean> => menu.open().catch(() => false)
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
  chosen,
  close,
  isOpen: isStillOpen,
  settle,
}: Omit<Parameters<typeof closeListWhenChosen>[0], 'onOpened'>): Promise<void> {
  try {
    // Back may have opened the list again in the meantime.
    for (let attempt = 0; attempt < CLOSING_TRIES && chosen(); attempt++) {
      await close()
      if (!isStillOpen) return
      await settle?.()
      if (!(await isStillOpen())) return
    }
  } catch (error) {
    console.warn('[Список чатов] ящик не закрылся: человек закроет сам', error)
  }
}
