/*
 * Converts what the node sends about one chat into the values that the page's views show. Each
 * exported function takes the raw record and the context, goes through the list with `recordsIn`,
 * and reads fields one by one, so nothing in the record counts as typed until a reader has passed
 * it. The chat's id comes from the parameters of the watch, not from the state. Optional fields
 * are gathered in `omitNullish`, while the required ones have a reader or a fallback. Only the
 * member rows go through the row cache; other rows are built again on each call.
 */
import { asFiniteNumber, asNonEmptyString, omitNullish } from '@/base/values'
import { fieldsOf, recordsIn } from '@/protocol/encoding'
import type { CallValue, PeriodEntry, PresenceEntry, ViewValues } from '../../contract/types'
import type { MemberEntry } from '../../contract/views'
import {
  givenFlag,
  givenRecord,
  givenTextDate,
  ifTrue,
  nodeMicrosDate,
  nodeTextDate,
  type NodeRecord,
  numberOf,
  oneOf,
  personOf,
  positiveNumber,
  textOf,
  textsOf,
} from '../readers'
import type { ViewContext } from './view-context'

const chatOf = ({ params }: ViewContext): string => textOf(params.chat)

/**
 * Repeats the chat's id on each item as well as on the value, so that an item can be used apart
 * from its list.
 */
export function sendingValue(state: NodeRecord, context: ViewContext): ViewValues['sending'] {
  const chatId = chatOf(context)
  // An item without a phase counts as 'queued'. Any other non-empty phase passes through
  // unchecked, so the page may meet names that it does not know.
  const sending = recordsIn(state.sending).map(({ id, name, size, bytesSealed, phase, error }) => ({
    id: textOf(id),
    name: textOf(name),
    chatId,
    size: numberOf(size),
    bytesSealed: numberOf(bytesSealed),
    phase: asNonEmptyString(phase) ?? 'queued',
    ...omitNullish({ error: asNonEmptyString(error) }),
  }))
  return { chatId, sending }
}

/**
 * Splits the members into two lists without copying the rows: both lists hold the very objects
 * that the cache returned, so an unchanged member remains the same object for the screen.
 */
export function membersValue(state: NodeRecord, context: ViewContext): ViewValues['members'] {
  const nodeMembers = recordsIn(state.members)
  // No basis is passed because `memberOf` reads only the member's record. If it came to depend on
  // something else, that would have to be the basis, or cached rows would go stale.
  const members = context.rows.map(nodeMembers, memberOf)
  // The page's row has no status, so it is looked up in the node's record at the same index. This
  // holds because the cache returns one row per source in the same order; filtering or sorting
  // `members` before this would break it. A missing or different status counts as active.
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
  // The node gives a single role, from which both `isCreator` and a list of one are made:
  // 'creator' gives true and ['creator'], while no role gives false and no `roles`.
  const role = asNonEmptyString(member.role)
  return {
    did: id,
    avatarId: id,
    name: textOf(member.name),
    hotPublicKey: textOf(member.hotPublicKey),
    joinedAt: nodeTextDate(member.joinedAt),
    isCreator: role === 'creator',
    ...omitNullish({
      avatarImage: asNonEmptyString(member.image),
      avatarImageFile: asNonEmptyString(member.imageFile),
      roles: role ? [role] : undefined,
      language: asNonEmptyString(member.lang),
      inviterDid: asNonEmptyString(member.invitedBy),
      leftAt: givenTextDate(member.leftAt),
      leftReason: oneOf(['left', 'removed'], member.leftReason),
      removedBy: asNonEmptyString(member.removedBy),
      coldPublicKey: asNonEmptyString(member.coldPublicKey),
      mailboxPublicKey: asNonEmptyString(member.mailboxPublicKey),
      canRemove: ifTrue(member.canRemove),
      mutedUntil: positiveNumber(member.muted),
    }),
  }
}

/**
 * The result is spread into the members value, so an empty object adds no fields to it.
 */
function keyRotationOf(state: NodeRecord) {
  const keyRotation = oneOf(['due', 'pending-admin'], state.keyRotation)
  if (!keyRotation) {
    // A state that is simply absent is normal and stays silent; only a named but unknown one is
    // logged, again on each update that carries it.
    if (state.keyRotation)
      console.warn(
        `[MirrorClient] узел назвал состояние ключа, которого этот клиент не знает: ${textOf(state.keyRotation)}`,
      )
    // Without a known state, the cause, its target and the reason are withheld too, so they never
    // appear on their own.
    return {}
  }
  return omitNullish({
    keyRotation,
    keyRotationCause: oneOf(['removal'], state.keyRotationCause),
    keyRotationCauseTarget: asNonEmptyString(state.keyRotationCauseTarget),
    keyRotationReason: asNonEmptyString(state.keyRotationReason),
  })
}

export const periodsValue = (state: NodeRecord, context: ViewContext): ViewValues['periods'] => ({
  chatId: chatOf(context),
  loaded: true,
  periods: recordsIn(state.periods).map((period): PeriodEntry => ({
    did: textOf(period.did),
    name: textOf(period.name),
    from: nodeTextDate(period.from),
    isCreator: period.isCreator === true,
    ...omitNullish({
      to: givenTextDate(period.to),
      invitedBy: asNonEmptyString(period.invitedBy),
      leftReason: oneOf(['left', 'removed'], period.leftReason),
      removedBy: asNonEmptyString(period.removedBy),
    }),
  })),
})

/**
 * Gives one flat row per reaction and leaves grouping by message or emoji to the caller. The
 * nested author becomes `senderDid` and `senderName`.
 */
export const reactionsValue = (
  state: NodeRecord,
  context: ViewContext,
): ViewValues['reactions'] => ({
  chatId: chatOf(context),
  reactions: recordsIn(state.reactions).map(({ message, emoji, author, ts }) => {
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
  receipts: recordsIn(state.receipts).map(({ message, author, readAt }) => {
    const { id: senderDid, name: senderName } = personOf(author)
    return { messageId: textOf(message), senderDid, senderName, readAt: nodeMicrosDate(readAt) }
  }),
})

/**
 * Uses `flatMap` because an entry may give no row at all.
 */
export const presenceValue = (state: NodeRecord, context: ViewContext): ViewValues['presence'] => ({
  chatId: chatOf(context),
  presence: recordsIn(state.presence).flatMap((entry): PresenceEntry[] => {
    const id = asNonEmptyString(entry.id)
    // A state outside the list is treated just like a reported 'unknown'.
    const presence = oneOf(['here', 'away', 'unknown'], entry.state) ?? 'unknown'
    if (!id) return []
    // Details are dropped for an unknown presence even if the node sent them: { id: 'a', state:
    // 'asleep', lastHeard: 5 } becomes { id: 'a', state: 'unknown' }.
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
  busy: recordsIn(state.busy).map(({ id, name, kind }) => ({
    did: textOf(id),
    name: textOf(name),
    kind: asNonEmptyString(kind) ?? 'typing',
  })),
})

/**
 * The chat's id is under `chat` here, not under `chatId` as in the neighbouring values.
 */
export const routeValue = (state: NodeRecord, context: ViewContext): ViewValues['route'] => ({
  chat: chatOf(context),
  serving: textsOf(state.serving),
  pending: textsOf(state.pending),
  ...omitNullish({ reason: oneOf(['no-pool', 'no-server'], state.reason) }),
})

/**
 * Keys are typed as unknown so that the raw phase can be looked up without a check first. A phase
 * that is not listed, or is missing, becomes 'idle' in `callViewFromNode`, so a new phase of the
 * node must be added here to be seen.
 */
const NODE_CALL_PHASES = new Map<unknown, CallValue['phase']>([
  ['ringing_out', 'ringing-out'],
  ['ringing_in', 'ringing-in'],
  ['answering', 'answering'],
  ['active', 'active'],
  ['elsewhere', 'elsewhere'],
])

/** The state of a chat's call, as the node's calls are shown. */
export function callViewFromNode(state: NodeRecord, context: ViewContext): CallValue {
  // Stays undefined unless the node gave a record, which keeps `answering` out of the result.
  // Within it, whatever is not 'mic' is taken as waiting for 'mesh'.
  const answering = givenRecord(state.answering)
  return {
    chatId: chatOf(context),
    phase: NODE_CALL_PHASES.get(state.phase) ?? 'idle',
    joinable: state.joinable === true,
    muted: state.muted === true,
    participants: recordsIn(state.participants).map((participant) => ({
      did: textOf(participant.id),
      state: asNonEmptyString(participant.state) ?? 'new',
      self: participant.self === true,
      ...omitNullish({
        muted: ifTrue(participant.muted),
        listenOnly: ifTrue(participant.listenOnly),
      }),
    })),
    ...omitNullish({
      startedAt: asFiniteNumber(state.startedAt),
      live: givenFlag(state.live),
      callerDid: typeof state.caller === 'string' ? state.caller : undefined,
      callerName: asNonEmptyString(state.callerName),
      answering: answering && {
        since: numberOf(answering.since),
        waitingFor: answering.waitingFor === 'mic' ? ('mic' as const) : ('mesh' as const),
      },
      listenOnly: ifTrue(state.listenOnly),
      unavailable: typeof state.unavailable === 'string' ? state.unavailable : undefined,
    }),
  }
}

/**
 * Flags count only when they are exactly true, so a missing `mayWrite` means that writing is not
 * offered.
 */
export const collectionsValue = (
  state: NodeRecord,
  context: ViewContext,
): ViewValues['collections'] => ({
  chatId: chatOf(context),
  collections: recordsIn(state.collections).map((collection) => ({
    owner: personOf(collection.owner),
    name: textOf(collection.name),
    exists: collection.exists === true,
    mayWrite: collection.mayWrite === true,
    ...omitNullish({
      title: asNonEmptyString(collection.title),
      // Not validated here: other members write descriptions, so callers must validate them.
      description: givenRecord(collection.description) as never,
    }),
  })),
})

/**
 * Chat, owner and name repeat what was asked for; only the values come from the state. A null or
 * missing record becomes {}, while `ts` stays a number instead of becoming a date.
 */
export const collectionValue = (
  state: NodeRecord,
  { params }: ViewContext,
): ViewValues['collection'] => ({
  chatId: textOf(params.chat),
  owner: textOf(params.owner),
  name: textOf(params.name),
  values: recordsIn(state.values).map(({ key, state: record, ts, author, pointer }) => ({
    key: textOf(key),
    state: record ?? {},
    ts: numberOf(ts),
    author: personOf(author),
    ...omitNullish({ pointer: pointerOf(fieldsOf(pointer)) }),
  })),
})

/**
 * Both `y` and `i` must be non-empty strings, or the pointer is left out. One that passes is
 * handed on whole, with whatever other fields it has.
 */
function pointerOf(pointer: NodeRecord) {
  const { y, i } = pointer
  return asNonEmptyString(y) && asNonEmptyString(i) ? (pointer as never) : undefined
}
