/*
 * Builds three views of the people in a chat: its members, their presence and their membership
 * periods. Each watcher delivers a first value synchronously, then listens to its source and
 * rebuilds at most once per frame. Since sources may report changes that do not matter here, each
 * watcher remembers what it last showed and skips delivery when that is the same. Stopping ends
 * the subscription and also cancels a rebuild that is still waiting.
 */
import { combineStops } from '@/base/combine-stops'
import { logError } from '@/base/errors'
import { omitNullish } from '@/base/values'
import type { KeyRotationState } from '@/chat/rotation/key-rotation-states'
import type { MembershipPeriod } from '@/chat/rosters/periods'
import type { RosterMember } from '@/chat/rosters/roster'
import { type ChatState, chatState } from '@/chat/chat-state'
import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { resolveRemoveRight } from '@/protocol/trust/rules'
import { microsToDate } from '@/protocol/time'
import type {
  KeyRotationFields,
  MemberEntry,
  MembersValue,
  PeriodEntry,
  PresenceEntry,
} from '../../contract/types'
import type { PresenceSource, RosterSource } from '../deps'
import { oncePerFrame } from './once-per-frame'
import { requireChat, requireSource, type ViewWatcher } from './view-watcher'

/**
 * One shared array, because the members watcher compares by identity. A new empty array on each
 * call would look like a change every time.
 */
const NOBODY: readonly RosterMember[] = []

/**
 * A roster source backed by a chat engine's state. `settleKeyRotation` is called for each chat whose
 * members are shown.
 */
export const rosterSource = (
  myDid: RosterSource['myDid'] = () => undefined,
  {
    membershipCache: rosters,
    keyRotations,
  }: Pick<ChatState, 'keyRotations' | 'membershipCache'> = chatState(),
  settleKeyRotation: (chat: string) => void = () => {},
): RosterSource => ({
  myDid,
  active: (chat) => rosters.get(chat)?.getActive() ?? NOBODY,
  former: (chat) => rosters.get(chat)?.getFormer() ?? NOBODY,
  loaded: rosters.isLoaded,
  // Returns without waiting for the load. Until the roster is there, the lists are empty and
  // `loaded` tells the consumer so; a failed load is just logged.
  ensure(chat) {
    settleKeyRotation(chat)
    if (!rosters.isLoaded(chat))
      rosters.ensureLoaded(chat).catch(logError('[LocalClient] Вид members не пересчитался:'))
  },
  keyRotation: keyRotations.keyRotationStateOf,
  // Key rotation is reported separately from the roster, so both are needed to keep the view
  // current. The returned function ends both subscriptions.
  onChanged(listener) {
    return combineStops(
      rosters.onChanged(() => listener()),
      keyRotations.onKeyRotationState(() => listener()),
    )
  },
})

export const watchMembers: ViewWatcher<'members'> = (deps, params, deliver) => {
  const chat = requireChat('members', params)
  const { membership: source = rosterSource() } = deps
  // Comes before the first build, which does not wait for it and may therefore deliver a roster
  // that is not loaded yet.
  source.ensure(chat)
  let shown: unknown[] = []
  const build = () => {
    // The source signals changes in any chat. These values keep their identity unless this chat
    // changed.
    const facts = [
      source.active(chat),
      source.former(chat),
      source.keyRotation(chat),
      source.loaded(chat),
      source.myDid(chat),
    ]
    // Compares by identity, not content: a source that changed its arrays in place would go
    // unnoticed. All five facts feed the view, so a new input to it must be added to the list too.
    if (shown.length && facts.every((fact, at) => fact === shown[at])) return
    shown = facts
    deliver(membersViewOf(source, chat))
  }
  const frame = oncePerFrame(build)
  const stop = source.onChanged(frame.schedule)
  build()
  return () => {
    stop()
    // A rebuild may already be scheduled, and would otherwise deliver after the stop.
    frame.cancel()
  }
}

export function membersViewOf(source: RosterSource, chat: string): MembersValue {
  const active = source.active(chat)
  const myDid = source.myDid(chat)
  const myRoles = rolesOf(active.find(({ did }) => did === myDid))
  // Without an own DID nobody can be removed. The right depends on the roles of both sides and on
  // who invited the member, and is worked out for active members only.
  const mayRemove = (member: RosterMember) =>
    myDid !== undefined &&
    resolveRemoveRight({
      actorDid: myDid,
      actorRoles: myRoles,
      targetDid: member.did,
      targetRoles: rolesOf(member),
      targetInviterDid: member.inviterDid,
    }).allowed
  return {
    chatId: chat,
    active: active.map((member) => ({
      ...memberEntry(member),
      ...(mayRemove(member) && { canRemove: true }),
    })),
    former: source.former(chat).map(memberEntry),
    loaded: source.loaded(chat),
    ...keyRotationFields(source.keyRotation(chat)),
  }
}

/**
 * A member without roles, or one not found in the active list, counts as having the default role.
 */
const rolesOf = (member: RosterMember | undefined): readonly string[] =>
  member?.roles.length ? member.roles : [DEFAULT_MEMBER_ROLE]

function memberEntry(member: RosterMember): MemberEntry {
  // Takes the internal fields out of the entry. The name is put back only if it is not empty.
  const { name, isActive: _, coldPublicKeyHash: __, ...entry } = member
  return { ...entry, ...(name && { name }) }
}

/**
 * Without a rotation state each field is nullish and drops out, so the spread adds nothing to the
 * view.
 */
const keyRotationFields = (debt: KeyRotationState | undefined): KeyRotationFields =>
  omitNullish({
    keyRotation: debt?.state,
    keyRotationCause: debt?.cause,
    keyRotationCauseTarget: debt?.causeTarget,
    keyRotationReason: debt?.reason,
  })

export const watchPresence: ViewWatcher<'presence'> = ({ presence }, params, deliver) => {
  const source = requireSource(presence, 'presence', 'без источника присутствия')
  const chat = requireChat('presence', params)
  // No JSON text is empty, not even that of an empty list, which is "[]". The first build is
  // therefore always delivered.
  let shown = ''
  const build = () => {
    const entries = presenceViewOf(source, chat)
    // Most presence changes concern other chats, so skip delivery if the result is the same.
    const text = JSON.stringify(entries)
    if (text === shown) return
    shown = text
    deliver({ chatId: chat, presence: entries })
  }
  const frame = oncePerFrame(build)
  const stop = source.onChanged(frame.schedule)
  build()
  return () => {
    stop()
    frame.cancel()
  }
}

/**
 * Builds the presence list. A relay only reports who is connected, not who is viewing this chat, so
 * the state is never "here".
 */
export function presenceViewOf(source: PresenceSource, chat: string): PresenceEntry[] {
  const self = source.self(chat)
  // The set removes people listed twice. Sorting makes the order independent of the source, so a
  // mere reordering does not pass for a change in the text comparison.
  return [...new Set(source.joinedIn(chat))]
    .filter((did) => did && did !== self)
    .sort()
    .map((id) => {
      const lastHeard = source.lastSeen(id)
      // Checks for undefined, so that a time of 0 would still be passed on.
      const heard = lastHeard === undefined ? {} : { lastHeard }
      return source.connected(id, chat)
        ? { id, state: 'away', via: 'relay', ...heard }
        : { id, state: 'unknown', ...heard }
    })
}

export const watchPeriods: ViewWatcher<'periods'> = ({ periods }, params, deliver) => {
  const chat = requireChat('periods', params)
  const source = requireSource(periods, 'periods', 'без источника свёртки членства')
  let shown: readonly MembershipPeriod[] | undefined
  const show = (now: readonly MembershipPeriod[] = []) =>
    deliver({ chatId: chat, periods: now.map(periodEntry), loaded: source.loaded(chat) })

  const frame = oncePerFrame(() => {
    const now = source.periods(chat)
    // With no periods at hand, this asks the source for them and keeps the last delivered value on
    // show.
    if (!now) return source.refresh(chat)
    if (now === shown) return
    shown = now
    show(now)
  })
  const stop = source.onChanged(frame.schedule, chat)
  // Remembers what the first delivery is based on, so a later signal with the same array is
  // skipped. If there is none yet, an empty list goes out along with the `loaded` flag.
  shown = source.periods(chat)
  show(shown)
  source.refresh(chat)
  return () => {
    stop()
    frame.cancel()
  }
}

function periodEntry(period: MembershipPeriod): PeriodEntry {
  // `waitedSince` stays out of the entry. An open period has no `to`, and its entry then lacks the
  // field as well.
  const { from, to, inviterDid, waitedSince: _, ...stay } = period
  return {
    ...stay,
    from: microsToDate(from),
    ...(to !== undefined && { to: microsToDate(to) }),
    ...(inviterDid && { invitedBy: inviterDid }),
  }
}
