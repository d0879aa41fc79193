import { isDeepEqual } from '@/base/is-deep-equal'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { sentAtOf, type SentAtFields } from '@/storage/messages/order'
import type { CallWidget } from '../calls/fold-calls'
import type { JoinedPerson, SpacingClass } from '../component-types'
import { dayKey } from './days'
import { isGroupable } from './message-kinds'

type Neighbour = Pick<MessageRow, 'type' | 'isDeleted' | 'senderAvatarId' | keyof SentAtFields>

/** The sender ids that mark a message as ours: our avatar id and our DID. */
export type OwnIds = ReadonlySet<string | undefined>

const MINUTE_MS = 60_000

const getTimeDiffMinutes = (a: Neighbour, b: Neighbour): number =>
  Math.abs(sentAtOf(a).getTime() - sentAtOf(b).getTime()) / MINUTE_MS

export const startsNewDay = (row: Neighbour, previous: Neighbour | undefined): boolean =>
  !previous || dayKey(sentAtOf(row)) !== dayKey(sentAtOf(previous))

/** Returns the CSS class for the gap between a row and the previous one. */
export function getMessageSpacing(row: Neighbour, previous: Neighbour | undefined): SpacingClass {
  if (!isGroupable(row) || !previous || shouldShowUsername(row, previous)) return ''
  return getTimeDiffMinutes(row, previous) < 3 ? 'msg-grouped-tight' : 'msg-grouped-medium'
}

/** Whether a row starts a new group, and so shows its sender's name. */
export const shouldShowUsername = (row: Neighbour, previous: Neighbour | undefined): boolean =>
  !previous ||
  !isGroupable(previous) ||
  row.senderAvatarId !== previous.senderAvatarId ||
  getTimeDiffMinutes(row, previous) >= 10 ||
  startsNewDay(row, previous)

const isJoin = (row: MessageRow | undefined): boolean =>
  row?.type === 'avatar_introduction' && !row.unaccepted && !row.repeated

/**
 * Whether an invite or a change of a role only repeats the line before it. The user may have pressed the button on two
 * devices.
 */
function repeatsInvite(row: MessageRow, previous: MessageRow | undefined): boolean {
  if (row.type !== 'invite' || previous?.type !== 'invite' || startsNewDay(row, previous))
    return false
  const [now, before] = [row.technicalData, previous.technicalData]
  return now?.avatarDid === before?.avatarDid && now?.role === before?.role
}

/** Whether a message is deleted, or consists only of files that are all deleted. */
const isGone = (
  { isDeleted, fileRefs, content }: MessageRow,
  deletedFileIds?: ReadonlySet<string>,
) =>
  isDeleted ||
  (fileRefs?.length && !content.trim() && fileRefs.every((id) => deletedFileIds?.has(id)))

/**
 * Returns the rows to show. Consecutive joins of one day collapse into one. Repeated joins and invites are
 * dropped, and so are our own join until it has been accepted, and deleted messages unless `showDeleted` or the
 * others still see them.
 */
export const displayRows = (
  rows: readonly MessageRow[],
  showDeleted = false,
  deletedFileIds?: ReadonlySet<string>,
  hasUnsentChange: (messageId: string) => boolean = () => false,
): MessageRow[] =>
  rows.filter(
    (row, at) =>
      !row.unaccepted &&
      !row.repeated &&
      !(isJoin(row) && isJoin(rows[at - 1]) && !startsNewDay(row, rows[at - 1])) &&
      !repeatsInvite(row, rows[at - 1]) &&
      (showDeleted || !isGone(row, deletedFileIds) || hasUnsentChange(row.id)),
  )

/** A message with the display data that depends on its neighbours and its sender. */
export interface TimelineSlot {
  message: MessageRow
  previous: MessageRow | undefined
  /** Whether the next row belongs to the same group. */
  isFollowed: boolean
  startsDay: boolean
  showUsername: boolean
  spacingClass: SpacingClass
  senderName: string
  senderImage: string | undefined
  joinGroup: readonly JoinedPerson[] | undefined
  callWidget: CallWidget | undefined
}

export interface SlotOptions {
  /** All loaded rows, including the collapsed joins whose names a join row lists. */
  list: readonly MessageRow[]
  getUserName: (id: string, fallback?: string) => string
  getUserImage: (id: string) => string | undefined
  callWidgets?: ReadonlyMap<string, CallWidget>
  /** The indices of the rows to build slots for. By default, all. */
  drawn?: readonly number[]
  /** The previous result. Unchanged slots are reused so that their rows don't re-render. */
  before?: readonly TimelineSlot[] | undefined
}

export function timelineSlots(
  rows: readonly MessageRow[],
  options: SlotOptions,
): readonly TimelineSlot[] {
  const { list, getUserName, getUserImage, callWidgets } = options
  const { drawn = [...rows.keys()], before = [] } = options
  const known = new Map(before.map((slot) => [slot.message.id, slot]))
  const slots = drawn.map((at) => {
    const [previous, message, next] = [rows[at - 1], rows[at]!, rows[at + 1]]
    const isFollowed = Boolean(next && getMessageSpacing(next, message))
    const { id, senderAvatarId } = message
    const senderName = getUserName(senderAvatarId, message.senderName)
    const senderImage = getUserImage(senderAvatarId)
    const joinGroup = isJoin(message) ? joinGroupAt(list, message, getUserName) : undefined
    const callWidget = callWidgets?.get(id)
    const old = known.get(id)
    if (
      old?.message === message &&
      old.previous === previous &&
      old.isFollowed === isFollowed &&
      old.senderName === senderName &&
      old.senderImage === senderImage &&
      old.callWidget === callWidget &&
      isDeepEqual(old.joinGroup, joinGroup)
    )
      return old
    return {
      message,
      previous,
      isFollowed,
      startsDay: startsNewDay(message, previous),
      showUsername: shouldShowUsername(message, previous),
      spacingClass: getMessageSpacing(message, previous),
      senderName,
      senderImage,
      joinGroup,
      callWidget,
    }
  })
  const isUnchanged =
    slots.length === before.length && slots.every((slot, at) => slot === before[at])
  return isUnchanged ? before : slots
}

function joinGroupAt(
  list: readonly MessageRow[],
  first: MessageRow,
  getUserName: SlotOptions['getUserName'],
): JoinedPerson[] {
  // Somebody who comes back in two tabs at once joins twice.
  const group = new Map<string, JoinedPerson>()
  for (let at = list.indexOf(first); isJoin(list[at]) && !startsNewDay(list[at]!, first); at++) {
    const { senderAvatarId: avatarId, senderName, technicalData } = list[at]!
    const avatarName = getUserName(avatarId, technicalData?.avatarName ?? senderName)
    group.set(avatarId, { avatarId, avatarName })
  }
  return [...group.values()]
}
