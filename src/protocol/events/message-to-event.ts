import { omitNullish } from '@/base/values'
import {
  buildAccessChangeEnvelope,
  buildChatKeyRotationEnvelope,
  buildDeleteEnvelope,
  buildEditEnvelope,
  buildInviteEnvelope,
  buildJoinEnvelope,
  buildKeyRotationEnvelope,
  buildLeaveEnvelope,
  buildMessageEnvelope,
  buildRemoveEnvelope,
} from './builders'
import { isInviteMode } from '../trust/rules'
import type { ForwardedFrom, MessageView, ProtocolEvent, TechnicalData } from '../types'

export type OutgoingMessage = Partial<MessageView> & { type: string }

/**
 * Converts an outgoing message to a protocol event. Throws for an unknown type or a missing
 * required field.
 */
export function messageToEvent(message: OutgoingMessage, did: string): ProtocolEvent {
  const { type, content = '', format, replyToId, quote, fileRefs, stickerMeta } = message
  const facts = message.technicalData ?? {}
  const target = (): string => {
    if (message.targetMessageId) return message.targetMessageId
    const action = type === 'message_edit' ? 'Edit' : 'Delete'
    throw new Error(`${action} message requires targetMessageId`)
  }

  switch (type) {
    case 'text':
    case 'image':
    case 'file':
    case 'voice':
      return buildMessageEnvelope(did, content, { replyTo: replyToId, quote, fileRefs, format })
    case 'forward':
      return {
        ...buildMessageEnvelope(did, content, { replyTo: replyToId, quote, fileRefs, format }),
        ...(stickerMeta && { sm: stickerMeta }),
        ...(message.forwardedFrom && { fw: originOnWire(message.forwardedFrom) }),
      }
    case 'sticker':
      return {
        ...buildMessageEnvelope(did, '', { fileRefs }),
        ...(stickerMeta && { sm: stickerMeta }),
      }
    case 'message_edit':
      return buildEditEnvelope(did, target(), content, format)
    case 'message_delete':
      return buildDeleteEnvelope(did, target())
    case 'avatar_introduction':
    case 'join':
      return joinOf(facts, did)
    case 'invite':
      return inviteOf(facts, did)
    case 'leave':
      return buildLeaveEnvelope(did)
    case 'participant_removed':
      return buildRemoveEnvelope(did, facts.participantDid ?? '')
    case 'key_rotation':
      return buildKeyRotationEnvelope(
        did,
        facts.previousHotPublicKey ?? '',
        facts.newHotPublicKey ?? '',
        facts.coldKeyProof,
        facts.coldPublicKey,
      )
    case 'chat_key_rotation':
      return buildChatKeyRotationEnvelope(
        did,
        facts.newVersion ?? 0,
        facts.keyEpoch ?? '',
        facts.reason,
      )
    case 'access_change':
      return accessChangeOf(facts, did)
    default:
      throw new Error(
        `[ProtocolV3Adapter] Unknown message type: ${type}. Cannot convert to envelope.`,
      )
  }
}

function joinOf(facts: TechnicalData, did: string): ProtocolEvent {
  const { inviteToken, didProof, mailboxPublicKey, keyProofs } = facts
  const join = buildJoinEnvelope(did, facts.hotPublicKey ?? '', facts.avatarName, {
    inviteToken,
    didProof,
    mailboxPublicKey,
    keyProofs: Array.isArray(keyProofs) ? keyProofs : undefined,
  })
  const looks = omitNullish({
    img: facts.avatarImage,
    imf: facts.avatarImageFile,
    mu: facts.mutedUntil,
    lg: facts.avatarLanguage || undefined,
  })
  return { ...join, ...looks }
}

function inviteOf(facts: TechnicalData, did: string): ProtocolEvent {
  if (!facts.avatarDid) throw new Error('Invite message requires technicalData.avatarDid')
  return buildInviteEnvelope(did, facts.avatarDid, {
    publicKey: facts.hotPublicKey,
    name: facts.avatarName,
    role: facts.role,
  })
}

function accessChangeOf({ inviteMode }: TechnicalData, did: string): ProtocolEvent {
  if (!isInviteMode(inviteMode))
    throw new Error('Смена допуска требует technicalData.inviteMode: open или closed')
  return buildAccessChangeEnvelope(did, inviteMode)
}

const originOnWire = (origin: ForwardedFrom) =>
  omitNullish({
    mid: origin.originalMessageId,
    s: origin.originalSenderId,
    sn: origin.originalSenderName,
    // The timestamp is a string if the record has been through JSON.
    ts: origin.originalTimestamp && new Date(origin.originalTimestamp).getTime() * 1000,
    cid: origin.originalChatId,
    cn: origin.originalChatName,
    cs: origin.originalContentSig,
  })
