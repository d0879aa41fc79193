import { isRecord, safeJsonParse } from '@/protocol/encoding'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatRow } from '@/storage/schema'
import type { ChatContext } from '../../chat-context'
import { auditChatClasses, type ClassAuditReport } from '../../membership/audit'
import { anySeatOf } from '../../membership/any-seat-of'
import { observedEncryption, sendClassDeclaration } from '../chat-metadata'
import { ensureIntroduced } from './introduction'

export interface AuditOptions {
  /**
   * Skips the chats in which an earlier audit with the same hot key left nothing to repair. Reading
   * the membership history of every chat would make each start slower.
   */
  skipSound?: boolean
}

/**
 * Repairs the current identity's chats from old versions: declares a missing class, and repeats
 * joins that lack a DID proof. Returns undefined if there is no identity or nothing to inspect.
 */
export async function reissueJoinProof(
  context: ChatContext,
  chatIds: readonly string[],
  { skipSound = false }: AuditOptions = {},
): Promise<ClassAuditReport | undefined> {
  const { db, keys, membership } = context
  const avatar = await context.identities.findSender()
  const current = avatar?.did && (await keys.hotKeys.publicKey(avatar.id))
  if (!avatar || !current) return undefined
  const { id: avatarId, did } = avatar
  const own = await chatsOf(context, chatIds, avatarId)
  const inspected = skipSound ? own.filter(({ soundForHotKey }) => soundForHotKey !== current) : own
  if (!inspected.length) return undefined
  const stored = await db.hotKeys.where({ avatarId }).toArray()
  const hotKeys = [...new Set([current, ...stored.map(({ publicKey }) => publicKey)])]

  const sound: string[] = []
  const report = await auditChatClasses({
    myDid: did,
    myHotKeys: { current, all: new Set(hotKeys) },
    listChats: () => withKeys(context, inspected),
    async rawGenesis(chatId) {
      const genesis = safeJsonParse(
        (await membership.genesisForMigration(chatId, did, hotKeys)) ?? '',
      )
      // The cast is safe: the processor returns only a genesis whose signature it has verified.
      return isRecord(genesis) ? (genesis as ProtocolEvent) : undefined
    },
    observedEncryption: (chatId) => observedEncryption(context, chatId, did, hotKeys),
    async unprovenJoinKeys(chatId) {
      const seat = await anySeatOf(context, chatId, did)
      // Repeating the join of a removed member would bring them back.
      if (seat?.leftReason === 'removed') return []
      // Searching the log means decrypting every join, so skip it if our only key is proven.
      if (seat?.didProofSignature && hotKeys.length === 1) return []
      return membership.unprovenJoinKeys(chatId, did)
    },
    declareClass: (chatId, fields, olderKeys) =>
      sendClassDeclaration(context, chatId, fields, olderKeys),
    reissueJoin: (chatId, keyProofsFor) =>
      ensureIntroduced(context, avatar, chatId, { force: true, keyProofsFor }),
    noteSound: (chatId) => sound.push(chatId),
  })
  const changes = { soundForHotKey: current }
  await db.chats.bulkUpdate(sound.map((key) => ({ key, changes })))
  context.state.legacyMigrationReport.value = report
  const { declared, reissued, needsDecision, foreignKeys, failed } = report
  if (declared || reissued || needsDecision.length || foreignKeys.length || failed.length)
    console.log('[ChatService] Audit of older chats:', report)
  return report
}

async function chatsOf({ db }: ChatContext, chatIds: readonly string[], avatarId: string) {
  const chats = await db.chats.bulkGet([...chatIds])
  return chats.flatMap((chat) => (chat?.participantAvatarId === avatarId ? chat : []))
}

/** Returns the chats that are unencrypted or have a key here. */
async function withKeys({ db }: ChatContext, chats: readonly ChatRow[]): Promise<ChatRow[]> {
  const hasKey = new Set<unknown>(await db.chatKeys.orderBy('chatId').uniqueKeys())
  return chats.filter(({ id, encryptionMode }) => encryptionMode === 'none' || hasKey.has(id))
}
