import { omitNullish } from '@/base/values'
import type { CallValue, PeriodEntry, PresenceEntry, ViewValues } from '../../contract/types'
import type { MemberEntry } from '../../contract/views'
import {
  givenFlag,
  givenNumber,
  givenRecord,
  givenText,
  givenTextDate,
  ifTrue,
  nodeMicrosDate,
  nodeTextDate,
  type NodeRecord,
  numberOf,
  oneOf,
  personOf,
  positiveNumber,
  recordOf,
  recordsOf,
  textOf,
  textsOf,
} from '../readers'
import type { ViewContext } from './view-context'

const chatOf = ({ params }: ViewContext): string => textOf(params.chat)

export function sendingValue(state: NodeRecord, context: ViewContext): ViewValues['sending'] {
  const chatId = chatOf(context)
  const sending = recordsOf(state.sending).map(({ id, name, size, bytesSealed, phase, error }) => ({
    id: textOf(id),
    name: textOf(name),
    chatId,
    size: numberOf(size),
    bytesSealed: numberOf(bytesSealed),
    phase: givenText(phase) ?? 'queued',
    ...omitNullish({ error: givenText(error) }),
  }))
  return { chatId, sending }
}

export function membersValue(state: NodeRecord, context: ViewContext): ViewValues['members'] {
  const nodeMembers = recordsOf(state.members)
  const members = context.rows.map(nodeMembers, memberOf)
  const isFormer = (_: unknown, at: number): boolean => nodeMembers[at]?.status === 'former'
  return {
    chatId: chatOf(context),
    active: members.filter((member, at) => !isFormer(member, at)),
    former: members.filter(isFormer),
    loaded: true,
    ...keyRotationOf(state),
  }
}

function memberOf(member: NodeRecord): MemberEntry {
  const id = textOf(member.id)
  const role = givenText(member.role)
  return {
    did: id,
    avatarId: id,
    name: textOf(member.name),
    hotPublicKey: textOf(member.hotPublicKey),
    joinedAt: nodeTextDate(member.joinedAt),
    isCreator: role === 'creator',
    ...omitNullish({
      avatarImage: givenText(member.image),
      avatarImageFile: givenText(member.imageFile),
      roles: role ? [role] : undefined,
      language: givenText(member.lang),
      inviterDid: givenText(member.invitedBy),
      leftAt: givenTextDate(member.leftAt),
      leftReason: oneOf(['left', 'removed'], member.leftReason),
      removedBy: givenText(member.removedBy),
      coldPublicKey: givenText(member.coldPublicKey),
      mailboxPublicKey: givenText(member.mailboxPublicKey),
      canRemove: ifTrue(member.canRemove),
      mutedUntil: positiveNumber(member.muted),
    }),
  }
}

function keyRotationOf(state: NodeRecord) {
  const keyRotation = oneOf(['due', 'pending-admin'], state.keyRotation)
  if (!keyRotation) {
    if (state.keyRotation)
      console.warn(
        `[MirrorClient] узел назвал состояние ключа, которого этот клиент не знает: ${textOf(state.keyRotation)}`,
      )
    return {}
  }
  return omitNullish({
    keyRotation,
    keyRotationCause: oneOf(['removal'], state.keyRotationCause),
    keyRotationCauseTarget: givenText(state.keyRotationCauseTarget),
    keyRotationReason: givenText(state.keyRotationReason),
  })
}

export const periodsValue = (state: NodeRecord, context: ViewContext): ViewValues['periods'] => ({
  chatId: chatOf(context),
  loaded: true,
  periods: recordsOf(state.periods).map((period): PeriodEntry => ({
    did: textOf(period.did),
    name: textOf(period.name),
    from: nodeTextDate(period.from),
    isCreator: period.isCreator === true,
    ...omitNullish({
      to: givenTextDate(period.to),
      invitedBy: givenText(period.invitedBy),
      leftReason: oneOf(['left', 'removed'], period.leftReason),
      removedBy: givenText(period.removedBy),
    }),
  })),
})

export const reactionsValue = (
  state: NodeRecord,
  context: ViewContext,
): ViewValues['reactions'] => ({
  chatId: chatOf(context),
  reactions: recordsOf(state.reactions).map(({ message, emoji, author, ts }) => {
    const { id: senderDid, name: senderName } = personOf(author)
    return {
      messageId: textOf(message),
      emoji: textOf(emoji),
      senderDid,
      senderName,
      createdAt: nodeMicrosDate(ts),
    }
  }),
})

export const receiptsValue = (state: NodeRecord, context: ViewContext): ViewValues['receipts'] => ({
  chatId: chatOf(context),
  receipts: recordsOf(state.receipts).map(({ message, author, readAt }) => {
    const { id: senderDid, name: senderName } = personOf(author)
    return { messageId: textOf(message), senderDid, senderName, readAt: nodeMicrosDate(readAt) }
  }),
})

export const presenceValue = (state: NodeRecord, context: ViewContext): ViewValues['presence'] => ({
  chatId: chatOf(context),
  presence: recordsOf(state.presence).flatMap((entry): PresenceEntry[] => {
    const id = givenText(entry.id)
    const presence = oneOf(['here', 'away', 'unknown'], entry.state) ?? 'unknown'
    if (!id) return []
    if (presence === 'unknown') return [{ id, state: presence }]
    const heard = {
      lastHeard: positiveNumber(entry.lastHeard),
      via: oneOf(['chat', 'relay'], entry.via),
    }
    return [{ id, state: presence, ...omitNullish(heard) }]
  }),
})

export const activityValue = (state: NodeRecord, context: ViewContext): ViewValues['activity'] => ({
  chatId: chatOf(context),
  busy: recordsOf(state.busy).map(({ id, name, kind }) => ({
    did: textOf(id),
    name: textOf(name),
    kind: givenText(kind) ?? 'typing',
  })),
})

export const routeValue = (state: NodeRecord, context: ViewContext): ViewValues['route'] => ({
  chat: chatOf(context),
  serving: textsOf(state.serving),
  pending: textsOf(state.pending),
  ...omitNullish({ reason: oneOf(['no-pool', 'no-server'], state.reason) }),
})

const CALL_PHASES = new Map<unknown, CallValue['phase']>([
  ['ringing_out', 'ringing-out'],
  ['ringing_in', 'ringing-in'],
  ['answering', 'answering'],
  ['active', 'active'],
  ['elsewhere', 'elsewhere'],
])

/** The state of a chat's call, as the node's calls are shown. */
export function callViewFromNode(state: NodeRecord, context: ViewContext): CallValue {
  const answering = givenRecord(state.answering)
  return {
    chatId: chatOf(context),
    phase: CALL_PHASES.get(state.phase) ?? 'idle',
    joinable: state.joinable === true,
    muted: state.muted === true,
    participants: recordsOf(state.participants).map((participant) => ({
      did: textOf(participant.id),
      state: givenText(participant.state) ?? 'new',
      self: participant.self === true,
      ...omitNullish({
        muted: ifTrue(participant.muted),
        listenOnly: ifTrue(participant.listenOnly),
      }),
    })),
    ...omitNullish({
      startedAt: givenNumber(state.startedAt),
      live: givenFlag(state.live),
      callerDid: typeof state.caller === 'string' ? state.caller : undefined,
      callerName: givenText(state.callerName),
      answering: answering && {
        since: numberOf(answering.since),
        waitingFor: answering.waitingFor === 'mic' ? ('mic' as const) : ('mesh' as const),
      },
      listenOnly: ifTrue(state.listenOnly),
      unavailable: typeof state.unavailable === 'string' ? state.unavailable : undefined,
    }),
  }
}

export const collectionsValue = (
  state: NodeRecord,
  context: ViewContext,
): ViewValues['collections'] => ({
  chatId: chatOf(context),
  collections: recordsOf(state.collections).map((collection) => ({
    owner: personOf(collection.owner),
    name: textOf(collection.name),
    exists: collection.exists === true,
    mayWrite: collection.mayWrite === true,
    ...omitNullish({
      title: givenText(collection.title),
      // Not validated here: other members write descriptions, so callers must validate them.
      description: givenRecord(collection.description) as never,
    }),
  })),
})

export const collectionValue = (
  state: NodeRecord,
  { params }: ViewContext,
): ViewValues['collection'] => ({
  chatId: textOf(params.chat),
  owner: textOf(params.owner),
  name: textOf(params.name),
  values: recordsOf(state.values).map(({ key, state: record, ts, author, pointer }) => ({
    key: textOf(key),
    state: record ?? {},
    ts: numberOf(ts),
    author: personOf(author),
    ...omitNullish({ pointer: pointerOf(recordOf(pointer)) }),
  })),
})

function pointerOf(pointer: NodeRecord) {
  const { y, i } = pointer
  return givenText(y) && givenText(i) ? (pointer as never) : undefined
}
