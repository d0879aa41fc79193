import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { isOwnIdentity, ownIdentities } from '@/account/current-user'
import { asString } from '@/base/values'
import { abbreviateDid, nameInSeat } from '@/protocol/crypto/did'
import { sentAtOf } from '@/storage/messages/order'
import { isPersonBlocked, useBlockedPersonName } from '@/stores/blocked-list'
import { screenState } from '@/stores/screen-state'
import { splitNamed } from '@/text/list-names'
import { chatMetaSystemLine, type Translate } from '@/text/previews'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'
import { nameFromAnyChat, useDisplayName } from '../../people/display-name'
import type { JoinedPerson } from '../component-types'

/** The segments of a system line: plain strings, and names to emphasize. */
export type LineSegments = readonly (string | { name: string; avatarId?: string })[]

const blockedName = useBlockedPersonName()

/** Builds the line for consecutive joins, such as "A, B and 2 others joined the chat". */
export function joinLineSegments(people: readonly JoinedPerson[], t: Translate): LineSegments {
  const { named, others } = splitNamed(people)
  const segments = named.flatMap(({ avatarId, avatarName: name }, at) => {
    if (!at) return [{ name, avatarId }]
    const isLast = !others && at === named.length - 1
    return [isLast ? ` ${t('chat.system.and')} ` : ', ', { name, avatarId }]
  })
  if (others) segments.push(` ${t('chat.system.and_n_others', { count: others })}`)
  return [...segments, ` ${t('chat.system.joined_the_chat', { count: people.length })}`]
}

/** Builds the line for a system message, such as a leave or a key rotation. */
export function systemLineSegments(
  message: MessageRow,
  senderName: string,
  t: Translate,
): LineSegments {
  const { chatId, type, content, senderAvatarId, technicalData: facts } = message
  const sender = { name: senderName }
  const nameOf = (did?: string, inEvent?: string) => nameInLine(t, chatId, did, inEvent)
  switch (type) {
    case 'chat_metadata':
      return [sender, ` ${chatMetaSystemLine(facts ?? {}, t)}`]
    case 'access_change':
      return [sender, ` ${accessChangeWords(facts, t)}`]
    case 'chat_key_rotation':
      return [t('chat.system.chat_key_updated')]
    case 'buddy_grant': {
      // Any member can write what looks like one. Only the user's own gives access to the account.
      const isOwn = ownIdentities().some(({ id, did }) => [id, did].includes(senderAvatarId))
      if (isOwn) return [t('chat.system.buddy_grant')]
      if (isPersonBlocked(senderAvatarId)) return [t('blocked.message_hidden')]
      return [sender, `: ${shortLabel(content, NAME_MAX_CHARS)}`]
    }
  }
  if (!facts) return [content]
  switch (type) {
    case 'leave': {
      const name = nameOf(facts.participantDid, facts.avatarName || senderName)
      return [{ name }, ` ${t('chat.system.left_the_chat')}`]
    }
    case 'participant_removed': {
      const name = nameOf(facts.participantDid, asString(facts.participantName))
      return [{ name }, ` ${t('chat.system.was_removed')}`]
    }
    case 'invite': {
      const { avatarDid = '', avatarName, role } = facts
      const name = nameOf(avatarDid, avatarName)
      if (role === 'admin') return [{ name }, ` ${t('chat.system.became_coauthor')}`]
      // The same event takes the role away from a co-author, and then carries no name. The time of
      // joining alone would not tell, because the member may have left and returned since.
      const { membershipCache } = screenState()
      const joinedAt = membershipCache.resolveMember(chatId, avatarDid)?.joinedAt
      // Anybody can send such an event, but only the creator's changes a role.
      const mayRevoke = membershipCache.resolveMember(chatId, senderAvatarId)?.isCreator !== false
      const isRevoked =
        mayRevoke &&
        role !== undefined &&
        (!avatarName || Number(joinedAt) < Number(sentAtOf(message)))
      return [{ name }, ` ${t(`chat.system.${isRevoked ? 'ceased_coauthor' : 'was_invited'}`)}`]
    }
    case 'key_rotation': {
      const { reason } = facts
      const line = [sender, ` ${t('chat.system.rotated_keys')}`]
      return reason ? [...line, `\n${t('message_item.reason', { reason })}`] : line
    }
    case 'genesis': {
      const created = t('chat.system.chat_created')
      const { chatName, targetDid = '' } = facts
      // A direct chat is named after whom its creator writes to. To that person it has another name. If
      // the creator did not know the name, it is the abbreviated DID.
      const isTarget = isOwnIdentity(targetDid)
      const isNamed = chatName && chatName !== abbreviateDid(targetDid) && !isTarget
      return isNamed ? [`${created}: `, { name: chatName }] : [created]
    }
    default:
      return [content]
  }
}

/** Names a person whom a system message is about. `inEvent` is the name that the event gives, if any. */
export function nameInLine(t: Translate, chatId: string, did = '', inEvent = ''): string {
  if (isPersonBlocked(did)) return blockedName(did)
  const named = (avatarName: string) => nameInSeat({ avatarDid: did, avatarName })
  // The name in the event may have changed since, and not every member's copy has one.
  return (
    named(useDisplayName().displayName(did, chatId, '')) ||
    named(inEvent) ||
    nameFromAnyChat(did, shortDid(did, t))
  )
}

const accessChangeWords = (facts: MessageRow['technicalData'], t: Translate): string =>
  t(`chat.system.access_${accessModeOf(facts) ?? 'changed'}`)

/** Returns whether a change of access has opened or closed the chat, if it says so. */
export const accessModeOf = (facts: MessageRow['technicalData']): 'open' | 'closed' | undefined =>
  [facts?.access, facts?.inviteMode].find(
    (each): each is 'open' | 'closed' => each === 'open' || each === 'closed',
  )

function shortDid(did: string | undefined, t: Translate): string {
  if (!did) return t('message_details.unknown')
  return did.length > 20 ? `${did.slice(0, 12)}...${did.slice(-6)}` : did
}
