import { readLocalStorage, writeLocalStorage } from './local-storage'
import { personIsLooking, showWindow } from './window/window-visibility'
import { nativePlatform } from './native/native-platform'

const SHOWN_MS = 5000
export const guardNoticeRoute = '/background'

// ── Notification settings ──

export type NoticeSettings = Readonly<Record<string, unknown>> | null | undefined

type NoticeSwitch = 'enabled' | 'sounds' | 'directMessages' | 'groupMessages'

/** Every notification setting is on unless it was explicitly turned off. */
function isOn(settings: NoticeSettings, name: NoticeSwitch): boolean {
  const switches = settings?.notifications as Partial<Record<NoticeSwitch, unknown>> | undefined
  return switches?.[name] !== false
}

export const personAllowsNotices = (settings: NoticeSettings): boolean => isOn(settings, 'enabled')
export const noticeSoundAllowed = (settings: NoticeSettings): boolean => isOn(settings, 'sounds')

interface NoticeChat {
  type?: string | undefined
  isStickerPack?: boolean | undefined
}

export function noticeAllowedForChat(
  settings: NoticeSettings,
  { type, isStickerPack }: NoticeChat,
): boolean {
  if (!personAllowsNotices(settings)) return false
  // Installing a sticker pack joins its chat, but not to read messages there. The chat list usually hides that chat, so
  // it could not be muted.
  if (isStickerPack && !settings?.showStickerPackFolder) return false
  return !type || isOn(settings, type === 'direct' ? 'directMessages' : 'groupMessages')
}

export const shouldNotify = (): boolean => !personIsLooking()

const OFF_KEY = 'kiv.push.off'

/** Whether the user has turned notifications off in this browser, which keeps its permission regardless. */
export const isPushOff = (): boolean => readLocalStorage(OFF_KEY) !== undefined
export const setPushOff = (isOff: boolean): void =>
  writeLocalStorage(OFF_KEY, isOff ? '1' : undefined)

/** Whether system notifications are available, permitted and wanted. */
export const mayShowNotifications = (): boolean =>
  Boolean(nativePlatform.notifications) ||
  (typeof Notification !== 'undefined' && Notification.permission === 'granted' && !isPushOff())

export interface InAppNoticeFacts {
  personAllows: boolean
  arrival: string
  displayable: boolean
  own: boolean
  muted: boolean
  appFocused: boolean
  chatId: string
  onScreenChats: readonly string[]
}

/** Whether to show an in-app notice for a message that arrives in a chat that is not on screen. */
export const shouldShowInAppNotice = (facts: InAppNoticeFacts): boolean =>
  facts.personAllows &&
  facts.arrival === 'live' &&
  facts.displayable &&
  !facts.own &&
  !facts.muted &&
  facts.appFocused &&
  !facts.onScreenChats.includes(facts.chatId)

// ── Permission and click handling ──

export async function requestNotificationPermission(): Promise<boolean> {
  const { notifications } = nativePlatform
  if (notifications) return notifications.request()
  if (typeof Notification === 'undefined' || Notification.permission === 'denied') return false
  return (
    Notification.permission === 'granted' || (await Notification.requestPermission()) === 'granted'
  )
}

let openChat: ((chatId: string) => void) | undefined
let openRoute: ((route: string) => void) | undefined

export const setNotificationNavigateHandler = (open?: typeof openChat): void =>
  void (openChat = open)
export const setNoticeRouteHandler = (open?: typeof openRoute): void => void (openRoute = open)
export const navigateToChat = (chatId: string): void => openChat?.(chatId)
export const navigateToRoute = (route: string): void => openRoute?.(route)

// ── Showing notifications ──

export interface MessageNotice {
  chatName: string
  senderName: string
  preview: string
  chatId: string
  /** A later notification for the same message or call replaces this one. */
  messageId?: string | undefined
  withSound?: boolean
  /** If it tells of an incoming call: how long (epoch ms) that can ring. */
  ringsUntil?: number
}

export function notificationTitle(senderName: string, chatName: string): string {
  if (!chatName || chatName === senderName) return senderName
  return senderName ? `${senderName} — ${chatName}` : chatName
}

/** Shows a notification for a new message, unless the user is looking at the app. */
export async function showMessageNotification(notice: MessageNotice): Promise<void> {
  const { chatName, senderName, preview, chatId, messageId, withSound = true, ringsUntil } = notice
  const title = notificationTitle(senderName, chatName)
  const { notifications } = nativePlatform
  if (notifications) return notifications.showMessage(title, preview, chatId)
  if (!shouldNotify()) return
  show(title, {
    body: preview,
    tag: messageId ? tagOf(messageId) : chatTag(chatId),
    withSound,
    open: () => navigateToChat(chatId),
    chatId,
    ringsUntil,
    closeAfterMs: SHOWN_MS,
  })
}

/** Removes the notifications of deleted messages, or of calls that no longer ring. */
export const closeMessageNotifications = (messageIds: readonly string[]): Promise<void> =>
  closeNotifications(({ tag }) => messageIds.some((id) => tag === tagOf(id)))

const tagOf = (messageId: string): string => `kiv-${messageId}`

/** Removes the notifications of chats in which nothing is unread any more, but not that of a call that rings. */
export const closeChatNotifications = (chatIds: ReadonlySet<string>): Promise<void> =>
  closeNotifications(({ data }) => chatIds.has(data?.chatId) && !(data.ringsUntil > Date.now()))

/** Removes what a push has told of a chat's new messages. */
export const closePushNotification = (chatId: string): Promise<void> =>
  closeNotifications(({ tag }) => tag === chatTag(chatId))

const chatTag = (chatId: string) => `kiv-chat-${chatId}`

/** What this page shows by itself. The browser lists only what the push worker shows. */
const shownHere = new Set<Notification>()

/** Those that the push worker has shown stay on a phone until they are closed. */
async function closeNotifications(isOver: (shown: Notification) => boolean): Promise<void> {
  for (const notification of shownHere) if (isOver(notification)) notification.close()
  // Missing in some shells, which have notifications of their own.
  const workers: ServiceWorkerContainer | undefined = globalThis.navigator?.serviceWorker
  try {
    const registration = await workers?.getRegistration()
    const shown = (await registration?.getNotifications()) ?? []
    for (const notification of shown) if (isOver(notification)) notification.close()
  } catch (error) {
    console.warn('[Notifications] Not closed:', error)
  }
}

export interface FileNotice {
  chatName: string
  /** Names the file and says that it is here. */
  title: string
  chatId: string
  withSound?: boolean
}

/** Shows a notification that a file has arrived, unless the user is looking at the app. */
export async function showFileReadyNotification(notice: FileNotice): Promise<void> {
  const { chatName, title, chatId, withSound = true } = notice
  const { notifications } = nativePlatform
  if (notifications)
    return notifications.showMessage(notificationTitle(title, chatName), chatName, chatId)
  if (!shouldNotify()) return
  show(title, {
    body: chatName,
    tag: `kiv-file-${chatId}`,
    withSound,
    open: () => navigateToChat(chatId),
    chatId,
    closeAfterMs: SHOWN_MS,
  })
}

export interface GuardNotice {
  /** Translates a message key. */
  t: (key: string) => string
  withSound?: boolean
}

/**
 * Warns that messages may not arrive while the app is closed. The notification does not auto-close.
 */
export async function showGuardMissingNotification({ t, withSound }: GuardNotice): Promise<void> {
  const title = t('guard.missing_title')
  const body = t('guard.missing_body')
  const { notifications } = nativePlatform
  if (notifications) return notifications.showRoute(title, body, guardNoticeRoute)
  show(title, {
    body,
    tag: 'kiv-guard-missing',
    withSound: withSound ?? false,
    open: () => navigateToRoute(guardNoticeRoute),
  })
}

interface Shown {
  body: string
  /** An earlier notification with the same tag is replaced. */
  tag: string
  withSound: boolean
  open: () => void
  /** The chat that `open` opens, if any. */
  chatId?: string
  ringsUntil?: number | undefined
  closeAfterMs?: number
}

function show(title: string, shown: Shown): void {
  if (!mayShowNotifications()) return
  const { body, tag, withSound, open, chatId, ringsUntil, closeAfterMs } = shown
  // Browsers support `renotify`, but the NotificationOptions type lacks it.
  const options: NotificationOptions & { renotify: boolean } = {
    body,
    tag,
    renotify: true,
    silent: !withSound,
    data: { chatId, ringsUntil },
  }
  const notification = createNotification(title, options)
  if (!notification) return void showByWorker(title, options)
  shownHere.add(notification)
  notification.onclose = () => shownHere.delete(notification)
  notification.onclick = async () => {
    if (!(await showWindow())) window.focus()
    open()
    notification.close()
  }
  if (closeAfterMs) setTimeout(() => notification.close(), closeAfterMs)
}

/** Returns undefined in the browsers of phones, which let only a service worker show notifications. */
function createNotification(title: string, options: NotificationOptions): Notification | undefined {
  try {
    return new Notification(title, options)
  } catch {
    return undefined
  }
}

/** Has the push worker show a notification. A tap on it opens the chat, too. */
async function showByWorker(title: string, options: NotificationOptions) {
  try {
    const registration = await navigator.serviceWorker.getRegistration()
    await registration?.showNotification(title, options)
  } catch (error) {
    console.warn('[Notifications] Not shown:', error)
  }
}
