/*
 * Shows notifications through the phone shell's plugin and turns a tapped one back into a
 * destination. A record built here travels as the notification's `extra`, and the tap reader later
 * takes the same record apart. The running id and the knowledge that the channel exists last as
 * long as the page. Plugin failures end in the console, so callers get false or nothing instead of
 * a rejection.
 */
import type { LocalNotificationsPlugin } from './bridge'
import { getShellBridge, shellPlugin } from './plugins'
import { platformPorts } from '../ports'

const MESSAGES_CHANNEL = 'messages'
const DEFAULT_IMPORTANCE = 3

let lastId = 0
let hasChannel = false

export const notificationChatTarget = (chatId: string) => ({ chatId })
export const notificationRouteTarget = (route: string) => ({ route })

/** Where a tap on a notification leads. */
export type NotificationTarget = { kind: 'chat'; chatId: string } | { kind: 'route'; path: string }

/** Reads the record that one of the functions above stored in a notification. */
export function notificationTapTarget(extra: unknown): NotificationTarget | undefined {
  // `Object` turns null or undefined into an empty object, so destructuring cannot throw on them.
  const { chatId, route } = Object(extra) as Record<string, unknown>
  // A chat wins over a route, and an empty chat id counts as absent.
  if (typeof chatId === 'string' && chatId) return { kind: 'chat', chatId }
  // '/background' is accepted, while 'background' without the slash gives undefined.
  if (typeof route === 'string' && route.startsWith('/')) return { kind: 'route', path: route }
  return undefined
}

export async function requestNotificationPermissions(): Promise<boolean> {
  try {
    const { display } = await plugin().requestPermissions()
    console.log(`[NativePlatform] Notification permissions: ${display}`)
    return display === 'granted'
  } catch (error) {
    console.error('[NativePlatform] Failed to request notification permissions:', error)
    return false
  }
}

/** Shows a notification of the phone's system. A failure is only logged. */
export async function showLocalNotification(
  title: string,
  body: string,
  extra: object,
): Promise<void> {
  try {
    await ensureMessagesChannel()
    const notification = { id: ++lastId, title, body, channelId: MESSAGES_CHANNEL, extra }
    await plugin().schedule({ notifications: [notification] })
  } catch (error) {
    console.error('[NativePlatform] Failed to show notification:', error)
  }
}

/** Creates Android's notification channel. If that fails, the next notification tries again. */
async function ensureMessagesChannel(): Promise<void> {
  // Without a channel to create, `hasChannel` stays false on other platforms.
  if (hasChannel || getShellBridge()?.platform !== 'android') return
  const { text } = platformPorts.get()
  try {
    await plugin().createChannel({
      id: MESSAGES_CHANNEL,
      name: text('native.messages_channel_name'),
      description: text('native.messages_channel_desc'),
      importance: DEFAULT_IMPORTANCE,
    })
    hasChannel = true
  } catch (error) {
    // The error stops here, so the notification is still scheduled.
    console.warn('[NativePlatform] The notification channel was not created:', error)
  }
}

/**
 * Throws inside the callers' try blocks, so a missing plugin is handled like a failed call.
 */
function plugin(): LocalNotificationsPlugin {
  const notifications = shellPlugin<LocalNotificationsPlugin>('LocalNotifications')
  if (!notifications) throw new Error('The shell has no notifications')
  return notifications
}
