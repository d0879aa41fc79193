import { knownSyncChat } from '@/account/sync-chat'
import type { ChatContext } from '@/chat/chat-context'
import { keySharingConfirmed } from '@/keys/epochs/sharing-consent'
import { announceInvitee } from '@/chat/send/invites'
import { sendMessage } from '@/chat/send/messages'
import { generateBuddyInviteLink } from '@/invites/issue-invite'
import { KeySharingNotConfirmedError } from '@/keys/epochs/key-sharing'
import { fieldsOf, safeJsonParse } from '@/protocol/encoding'
import type { MessageView } from '@/protocol/types'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'
import { autoInvitedKeepers, saveKeeper } from './keeper-records'

export interface KeeperInviteOptions {
  /** Whether the user agreed to share the chat's key. If undefined, they are asked. */
  confirmed?: boolean
}

/**
 * Invites a keeper into a chat. It gets the invite link through its management chat, and a seat in
 * the chat. Nothing is sent if the user declines to share the chat's key.
 */
export async function inviteBuddyToChat(
  context: ChatContext,
  keeperId: string,
  chatId: string,
  { confirmed }: KeeperInviteOptions = {},
): Promise<void> {
  const { db, ports } = context
  const keeper = await db.buddyBots.get(keeperId)
  if (!keeper) throw new Error('Buddy bot not found')
  const { buddyDid: inviteeDid, name: inviteeName } = keeper
  if (!inviteeDid) throw new Error('Buddy bot has no DID yet — wait for it to join the sync chat')
  // The list of keepers in an account file is not encrypted, so anybody could have added to it.
  if (!(await hasStorageAccess(context, inviteeDid)))
    throw new Error(`Keeper ${inviteeDid.slice(-12)} has no seat in the account's storage chat`)
  const ownDid = ports.identity.current()?.did
  if (!ownDid) throw new Error('There is no identity to invite the keeper for')
  const managementChat = await findManagementChat(context, inviteeDid, ownDid)
  if (!managementChat)
    throw new Error(`Keeper ${inviteeDid.slice(-12)} has no management chat to send the link to`)

  if (!(confirmed ?? (await keySharingConfirmed('buddy-link', chatId))))
    throw new KeySharingNotConfirmedError('buddy-link')
  const { url } = await generateBuddyInviteLink(context, chatId, { confirmed: true })
  await announceInvitee(context, chatId, { inviteeDid, inviteeName })
  await sendMessage(context, url, managementChat)
}

/** Whether the user has let this keeper into the account's storage chat. */
async function hasStorageAccess({ db }: Pick<ChatContext, 'db'>, did: string): Promise<boolean> {
  const storageChat = await knownSyncChat(db)
  const seats = storageChat ? await db.getActiveIntroductions(storageChat) : []
  return seats.some(({ avatarDid }) => avatarDid === did)
}

/** Returns the id of the direct chat between the user and a keeper. */
export async function findManagementChat(
  { db, membership }: Pick<ChatContext, 'db' | 'membership'>,
  keeperDid: string,
  ownDid: string,
): Promise<string | undefined> {
  const seats = await db.chatIntroductions.where({ avatarDid: keeperDid }).toArray()
  for (const { chatId, isActive } of seats) {
    const chat = isActive ? await db.chats.get(chatId) : undefined
    if (!chat || chat.isSystem || chatIsLeft(chat)) continue
    if (await isDirectChatOf({ membership }, chatId, [keeperDid, ownDid])) return chatId
  }
  return undefined
}

/** Whether a chat's genesis names these two as its only parties. */
export async function isDirectChatOf(
  { membership }: Pick<ChatContext, 'membership'>,
  chatId: string,
  [one, other]: readonly [string, string],
): Promise<boolean> {
  const facts = await membership.getGenesisFacts(chatId)
  if (facts?.chatForm !== 'direct') return false
  const { creatorDid, targetDid } = facts
  return (creatorDid === one && targetDid === other) || (creatorDid === other && targetDid === one)
}

/** Invites the keepers that the user wants in every new chat. */
export async function inviteIntoNewChat(context: ChatContext, chatId: string): Promise<void> {
  const keepers = (await autoInvitedKeepers(context.db)).filter(({ buddyDid }) => buddyDid)
  const chat = keepers.length ? await context.db.chats.get(chatId) : undefined
  if (!chat || chat.isSystem || (await isManagementChat(context, chat))) return
  const confirmed = await keySharingConfirmed('buddy-link', chatId)
  if (!confirmed) return
  for (const { id } of keepers) await attemptInvite(context, id, chatId, { confirmed })
}

async function isManagementChat(
  { db }: Pick<ChatContext, 'db'>,
  { creatorDid, targetDid }: ChatRow,
): Promise<boolean> {
  const parties = [creatorDid, targetDid].filter((did) => did !== undefined)
  return (await db.buddyBots.where('buddyDid').anyOf(parties).count()) > 0
}

async function attemptInvite(
  context: ChatContext,
  ...[keeperId, chatId, options]: [string, string, KeeperInviteOptions?]
): Promise<void> {
  try {
    await inviteBuddyToChat(context, keeperId, chatId, options)
    console.log(`[BuddyBot] ${keeperId} invited into ${chatId}`)
  } catch (error) {
    console.warn(`[BuddyBot] ${keeperId} not invited into ${chatId}:`, error)
  }
}

/**
 * Completes a keeper that was registered without a DID, once a new member joins the storage chat.
 * Invites it into the chats that were created in the meantime.
 */
export async function onBotJoined(
  context: ChatContext,
  chatId: string,
  did: string,
  name?: string,
): Promise<void> {
  const { db } = context
  if (chatId !== (await knownSyncChat(db)) || (await db.avatars.where({ did }).count())) return
  const keeper = await db.transaction('rw', db.buddyBots, async () => {
    const keepers = await db.buddyBots.toArray()
    const waiting = keepers.find(({ buddyDid }) => !buddyDid)
    if (!waiting || keepers.some(({ buddyDid }) => buddyDid === did)) return undefined
    await db.buddyBots.update(waiting.id, { buddyDid: did, ...(name && { name }) })
    return waiting
  })
  if (keeper?.autoInvite) await reinviteBuddy(context, keeper.id, did, keeper.createdAt)
}

/**
 * Registers a keeper to which another device of the account has given access. That device invites it
 * into new chats, unless the user has turned that off or removed it there. So this one does not.
 */
export async function onAccessGiven(
  { db }: Pick<ChatContext, 'db'>,
  { chatId, senderAvatarId, content }: MessageView,
): Promise<void> {
  const { to } = fieldsOf(safeJsonParse(content))
  if (typeof to !== 'string' || !(await db.avatars.where({ did: senderAvatarId }).count())) return
  const seat = await db.getIntroductionByAvatarId(chatId, to, to)
  await saveKeeper(db, to, seat?.avatarName, false)
}

async function reinviteBuddy(
  context: ChatContext,
  keeperId: string,
  keeperDid: string,
  since: Date,
): Promise<void> {
  const { db } = context
  const seats = await db.chatIntroductions.where({ avatarDid: keeperDid }).toArray()
  const visited = new Set(seats.map(({ chatId }) => chatId))
  const chats = await db.chats
    .filter(
      (chat) =>
        !chat.isSystem && !visited.has(chat.id) && !chatIsLeft(chat) && !(chat.createdAt < since),
    )
    .toArray()
  for (const { id } of chats) await attemptInvite(context, keeperId, id)
}
