import { STORAGE_CHAT_NAME } from '@/account/storage-chat-name'
import { knownSyncChat } from '@/account/sync-chat'
import { accountVaultPool, chatInPool } from '@/account/vault-pool'
import type { ChatContext } from '@/chat/chat-context'
import { announceInvitee } from '@/chat/send/invites'
import { sendMessage } from '@/chat/send/messages'
import { openPoolKey } from '@/keys/sealed/sealed-keys'
import { sealBuddyGrant } from '@/protocol/contact/knock-messages'
import { computeVaultPoolId } from '@/protocol/crypto/vault-keys'

/** The keeper's name in the storage chat, which is the same in every language. */
const KEEPER_SEAT_NAME = 'Хранитель'

/**
 * Gives a keeper access to the account's storage chat, and sends it the keys, sealed to its hot key,
 * through the management chat.
 */
export async function grantAccessToBuddy(
  context: ChatContext,
  keeperDid: string,
  managementChatId: string,
): Promise<void> {
  const { db, keys } = context
  const chatId = await knownSyncChat(db)
  if (!chatId) throw new Error('The account has no storage chat to give access to')
  const pool = await accountVaultPool(db)
  const privateKey = pool && (await openPoolKey(pool, keys.keyStore))
  if (!pool?.vaultPublicKey || !privateKey) throw new Error('The account has no vault pool keys')
  if (!chatInPool(chatId, pool)) throw new Error('The storage chat lies outside the vault pool')
  const seat = await db.getIntroductionByAvatarId(managementChatId, keeperDid, keeperDid)
  const keeperHotPublicKey = seat?.hotPublicKey
  if (!keeperHotPublicKey) throw new Error('The keeper has no hot key in its management chat')

  // "keeper" is an export that the user asked for, so it needs no confirmation.
  const chatKeys = await keys.chatKeys.exportDualKeys(chatId, { purpose: 'keeper' })
  const grant = {
    syncChat: { chatId, chatName: STORAGE_CHAT_NAME, ...chatKeys },
    vaultPool: { poolId: computeVaultPoolId(pool.vaultPublicKey), privateKey },
  }
  const sealed = await sealBuddyGrant(grant, { keeperDid, keeperHotPublicKey })
  await announceInvitee(context, chatId, { inviteeDid: keeperDid, inviteeName: KEEPER_SEAT_NAME })
  await sendMessage(context, JSON.stringify(sealed), managementChatId)
  console.log(`[BuddyBot] Access to the storage given to ${keeperDid.slice(-12)}`)
}
