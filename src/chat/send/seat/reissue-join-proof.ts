import { isRecord, safeJsonParse } from '@/protocol/encoding'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatContext } from '../../chat-context'
import { auditChatClasses, type ClassAuditReport } from '../../membership/audit'
import { anySeatOf } from '../../membership/membership-sources'
import { observedEncryption, sendClassDeclaration } from '../chat-metadata'
import { ensureIntroduced } from './introduction'
import { findSender } from '../sender'

/**
 * Repairs the current identity's chats from old versions: declares a missing class, and repeats
 * joins that lack a DID proof. Returns undefined if there is no identity or nothing to inspect.
 */
export async function reissueJoinProof(
  context: ChatContext,
  chatIds: readonly string[],
): Promise<ClassAuditReport | undefined> {
  const { db, keys, membership } = context
  const avatar = await findSender(context)
  const current = avatar?.did && (await keys.hotKeys.publicKey(avatar.id))
  if (!avatar || !current || !chatIds.length) return undefined
  const { id: avatarId, did } = avatar
  const stored = await db.hotKeys.where({ avatarId }).toArray()
  const hotKeys = [...new Set([current, ...stored.map(({ publicKey }) => publicKey)])]

  const report = await auditChatClasses({
    myDid: did,
    myHotKeys: { current, all: new Set(hotKeys) },
    listChats: () => readableChats(context, chatIds, avatarId),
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
  })
  context.state.legacyMigrationReport.value = report
  const { declared, reissued, needsDecision, foreignKeys, failed } = report
  if (declared || reissued || needsDecision.length || foreignKeys.length || failed.length)
    console.log('[ChatService] Audit of older chats:', report)
  return report
}

/** Returns the identity's chats among `chatIds` that are unencrypted or have a key here. */
async function readableChats({ db }: ChatContext, chatIds: readonly string[], avatarId: string) {
  const [chats, keyed] = await Promise.all([
    db.chats.bulkGet([...chatIds]),
    db.chatKeys.orderBy('chatId').uniqueKeys(),
  ])
  const hasKey = new Set<unknown>(keyed)
  return chats
    .filter((chat) => chat !== undefined)
    .filter(({ participantAvatarId }) => participantAvatarId === avatarId)
    .filter(({ id, encryptionMode }) => encryptionMode === 'none' || hasKey.has(id))
}
