import { isCallId, RING_EXPIRY_MS } from '@/protocol/events/calls'
import { isMuteActive } from '@/protocol/time'
import type { MessageView } from '@/protocol/types'
import {
  closeMessageNotifications,
  mayShowNotifications,
  noticeAllowedForChat,
  noticeSoundAllowed,
  personAllowsNotices,
  shouldNotify,
  shouldShowInAppNotice,
  showMessageNotification,
} from '@/platform/notifications'
import { chatIsLeft } from '@/storage/log/events'
import { OWN_MESSAGE_TYPES } from '@/storage/messages/changes'
import { hasOnlyDeletedFiles } from '@/storage/messages/chat-preview'
import { isAttachedTo } from '@/storage/messages/is-attached-to'
import { relayTimeNow } from '@/storage/messages/relay-clock'
import { getMessagePreview, type PreviewFile } from '@/text/previews'
import type { ChatContext } from '../chat-context'
import { isMarkedAsPack } from '../membership/pack-chat'
import type { Arrival } from '../receive/outcomes'

/**
 * Returns a message's notification key. Messages about one call share a key, so a later
 * notification replaces the earlier. A member could also give a call the id of somebody's message.
 */
export const messageNotificationKey = ({ id, call }: Pick<MessageView, 'id' | 'call'>): string =>
  isCallId(call?.cid) ? call.cid : id

/**
 * Shows a system notification or an in-app toast for another member's new message, if the user's
 * settings allow it.
 */
export async function showNotificationForMessage(
  context: ChatContext,
  message: MessageView,
  arrival: Arrival,
): Promise<void> {
  const { db, ports, state } = context
  const { chatId, senderAvatarId: sender } = message
  const isAway = shouldNotify()
  const settings = ports.identity.settings()
  const { call } = message
  // While a call rings, the call screen shows its own notification under the same key.
  if (call && !call.endedTs && Date.now() - call.startedAt < RING_EXPIRY_MS) return
  // Cheap checks first: most messages stop here, before any database read.
  if (!personAllowsNotices(settings)) return
  const canShow = isAway
    ? mayShowNotifications() || ports.otherTabs?.exist()
    : shouldShowToast(context, message, arrival)
  if (!canShow) return
  const chat = await db.chats.get(chatId)
  const isStickerPack = chat && isMarkedAsPack(chat)
  if (!noticeAllowedForChat(settings, { type: chat?.type, isStickerPack })) return

  const [roster, own] = await Promise.all([
    state.membershipCache.ensureLoaded(chatId, db),
    context.identities.findSender(chat?.participantAvatarId),
  ])
  const seat = own && roster.get(own.did)
  if (chatIsLeft(chat) || seat?.isActive === false) return
  if (isMuteActive(chat?.mutedUntil ?? seat?.mutedUntil, relayTimeNow())) return

  const senderName =
    ports.nickname?.(own?.id ?? '', sender) || roster.get(sender)?.name || sender.slice(-8)
  const notice = {
    key: messageNotificationKey(message),
    chatId,
    // A direct chat carries the name that its creator gave it: that of the other person.
    chatName:
      chat?.type === 'direct'
        ? senderName
        : chat?.name || ports.screens.text('search.unknown_chat'),
    senderName,
    preview: getMessagePreview(message, await firstFileOf(context, message), (key, values) =>
      ports.screens.text(key, values),
    ),
  }
  const isGone = async () => {
    const stored = (await db.getMessageView(message.id)) ?? message
    return stored.isDeleted || hasOnlyDeletedFiles(db, stored)
  }
  if (await isGone()) return
  if (!isAway) return ports.showNotice?.(notice)
  const { otherTabs } = ports
  if (await otherTabs?.offerNotice(notice, OWN_MESSAGE_TYPES.has(message.type))) return
  // The other tabs have a second to answer.
  if (await isGone()) return
  const withSound = noticeSoundAllowed(settings)
  await showMessageNotification({ ...notice, messageId: notice.key, withSound })
}

/** Removes the notifications of those messages that are deleted. */
export const closeNoticesOfDeleted = (
  context: Pick<ChatContext, 'ports'>,
  messages: readonly MessageView[],
): void =>
  closeNotices(
    context,
    messages.filter(({ isDeleted }) => isDeleted),
  )

function closeNotices(
  { ports }: Pick<ChatContext, 'ports'>,
  messages: readonly MessageView[],
): void {
  const keys = messages.map(messageNotificationKey)
  if (!keys.length) return
  void closeMessageNotifications(keys)
  ports.forgetNotices?.(keys)
}

/** Removes the notifications of messages that consisted only of this file and others that are deleted. */
export async function closeNoticesOfDeletedFile(
  { db, ports }: Pick<ChatContext, 'db' | 'ports'>,
  fileId: string,
): Promise<void> {
  const messages = await db.messagesView.where({ fileRefs: fileId }).toArray()
  for (const message of messages)
    if (!message.isDeleted && (await hasOnlyDeletedFiles(db, message)))
      closeNotices({ ports }, [message])
}

/** Whether to show an in-app toast for the message while the app has focus. */
const shouldShowToast = (
  { ports }: ChatContext,
  { chatId, type }: MessageView,
  arrival: Arrival,
): boolean =>
  shouldShowInAppNotice({
    personAllows: true,
    arrival,
    displayable: OWN_MESSAGE_TYPES.has(type),
    own: false,
    muted: false,
    appFocused: true,
    chatId,
    onScreenChats: ports.screens.chatsOnScreen(),
  })

async function firstFileOf(
  { db }: ChatContext,
  message: MessageView,
): Promise<PreviewFile | undefined> {
  const fileId = message.fileRefs?.[0]
  const file = fileId ? await db.fileMetadata.get(fileId) : undefined
  return file && isAttachedTo(message, file) ? file : undefined
}
