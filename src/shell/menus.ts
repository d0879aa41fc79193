import { watch } from 'vue'

// The list of chats is a menu of the kit: beside the chat on wide windows, over it on narrow ones.

/** Who wants to see the list. */
export type MenuOpener = 'person' | 'app'

/** Of the kit's element, also what its types do not tell. */
type SideMenu = HTMLIonMenuElement & { isAnimating?: boolean }

/** Rises with each opening: a closing that began earlier gives up. */
let openings = 0
const appOpeningListeners = new Set<() => void>()

export const sideMenus = (): SideMenu[] => [
  ...(globalThis.document?.querySelectorAll<SideMenu>('ion-menu') ?? []),
]

const visiblePages = (): Element[] => [
  ...(globalThis.document?.querySelectorAll('#ion-view-container-root > :not(.ion-page-hidden)') ??
    []),
]

/** The menu of the page on top, else the first that there is. */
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
  if (opener === 'app') for (const listener of appOpeningListeners) listener()
}

/** Gives up as soon as a menu is opened anew. */
export async function closeOpenMenus(): Promise<void> {
  const begun = openings
  // Closing a menu takes the focus away, also from what lies beside it: the hidden are left alone.
  for (const menu of sideMenus().filter(isShown)) {
    if (begun !== openings) return
    if ((await closed(menu)) || !isShown(menu) || (await isOpen(menu))) continue
    // It refuses while it moves.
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

/** Waits until no menu moves, so many frames at most. */
export const settleSideMenus = (frames = 40): Promise<void> => untilFrame(areMenusStill, frames)

/** The same, and until no page is on its way in or out. */
export const waitSinglePage = (frames = 90): Promise<void> =>
  untilFrame(() => (!globalThis.document || visiblePages().length === 1) && areMenusStill(), frames)

const areMenusStill = (): boolean => !sideMenus().some(({ isAnimating }) => isAnimating)

async function untilFrame(holds: () => boolean, frames: number): Promise<void> {
  for (let frame = 0; frame < frames && !holds(); frame++)
    await new Promise<unknown>((next) =>
      globalThis.document ? requestAnimationFrame(next) : setTimeout(next, 16),
    )
}

/** Hears when the app itself has opened a menu. */
export function onAppMenuOpened(listener: () => void): () => void {
  appOpeningListeners.add(listener)
  return () => void appOpeningListeners.delete(listener)
}

/** Pages that move away may close it again; answers whether it is open in the end. */
export async function reopenAppMenu(tries = 5, menuId?: string): Promise<boolean> {
  for (let attempt = 0; attempt < tries; attempt++) {
    await waitSinglePage()
    await openSideMenu('app', menuId)
    await settleSideMenus()
    if (await isSideMenuOpen()) return true
  }
  return false
}

// ── Back from the profile ──

const CHAT_ROUTES: readonly unknown[] = ['chat', 'chat-room', 'join-chat']
let wasOpenBeforeProfile = false

export const rememberMenuOpenForProfile = (wasOpen: boolean): void =>
  void (wasOpenBeforeProfile = wasOpen)

/** By the names of the routes left and entered. */
export function shouldReopenAfterProfile(left: unknown, entered: unknown): boolean {
  if (left !== 'profile') return false
  const wasOpen = wasOpenBeforeProfile
  wasOpenBeforeProfile = false
  return wasOpen && CHAT_ROUTES.includes(entered)
}

// ── The list of chats opens and closes by itself ──

/** Whether there is a list to show. */
export const chatListKnown = (facts: {
  snapshotSeen: boolean
  hasIdentity: boolean
  chats: number
}): boolean => facts.snapshotSeen && facts.hasIdentity && facts.chats > 0

/** Opens the list as soon as it is known, unless a chat was chosen first. Gives the end of the wait. */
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

/** Closes the list whenever a chat is chosen, and when the app has opened it over one. */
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
  const stops = [watch(chosen, closeChosen, { immediate: true }), onOpened(closeChosen)]
  return () => {
    for (const stop of stops) stop()
  }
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
