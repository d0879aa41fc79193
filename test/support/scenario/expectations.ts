import { isDeepStrictEqual } from 'node:util'
import type { Player } from './player'
import type { Round, Written } from './round'
import type { Snapshot } from './snapshot'

/** A healed round, as the expectations see it. */
interface Ending {
  round: Round
  all: readonly Snapshot[]
  /** The snapshots of the players who are still members, without the excused ones. */
  members: readonly Snapshot[]
  /** Whether all that the player did must have reached the members. */
  isHeard: (player: Player) => boolean
  /** Whether members are allowed to disagree about this player's membership and actions. */
  isDisputed: (name: string) => boolean
}

/** Yields a line for each thing that is wrong. */
type Expectation = (ending: Ending) => Iterable<string>

const EXPECTATIONS: Expectation[] = [
  equal('members', ({ members }, { isDisputed }) => members.filter(({ who }) => !isDisputed(who))),
  equal('order', ({ messages }, { isDisputed }) =>
    messages.filter(({ from }) => !isDisputed(from)).map(({ id }) => id.slice(0, 3)),
  ),
  equal('stays', ({ members, stays }, { isDisputed }) =>
    stays.filter(({ who }) => !isDisputed(who) && members.some((member) => member.who === who)),
  ),
  equal('leaves', ({ leaves }, { isDisputed, round }) => {
    // Members may have learned of a removal first, or of the member's own departure.
    const stay = round.players.filter(({ name, removed }) => !removed && !isDisputed(name))
    return leaves.filter(({ who }) => stay.some(({ name }) => name === who)).map(({ id }) => id)
  }),
  equal('records', ({ recordIds }) => recordIds),
  devicesAgree,
  pinsHold,
  filesArrive,
  joinsAndExitsHold,
  messagesArriveOnce,
  reactionsHold,
  nothingIsPending,
  removedReadNothingNew,
]

export function findFaults(
  round: Round,
  all: readonly Snapshot[],
  excused: ReadonlySet<Player>,
): string[] {
  const candidates = all.filter(({ player }) => player.hasJoined && !excused.has(player))
  // An exit that was interrupted counts if the player who began it has it on record.
  const hasExited = ({ name, left, removed, remover, hasReturned }: Player) =>
    (left || removed || hasReturned) &&
    all.some(
      ({ player, seats }) =>
        (player.name === name || player === remover) &&
        seats.some(({ who, isActive }) => who === name && !isActive),
    )
  const members = candidates.filter(({ player }) => player.left !== 'done' && !hasExited(player))
  const ending: Ending = {
    round,
    all,
    members,
    isHeard: (player) => !player.removed && !excused.has(player),
    isDisputed: (name) => [...excused].some((player) => player.name === name),
  }
  return EXPECTATIONS.flatMap((expectation) => [...expectation(ending)])
}

/** Expects `read` to give the same for all members. */
function equal(what: string, read: (snapshot: Snapshot, ending: Ending) => unknown): Expectation {
  return function* (ending) {
    const [first, ...others] = ending.members
    for (const other of others) {
      const [one, two] = [read(first!, ending), read(other, ending)]
      if (!isDeepStrictEqual(one, two))
        yield `${what}: ${first!.player.name} has ${JSON.stringify(one)}, ${other.player.name} has ${JSON.stringify(two)}`
    }
  }
}

/** Expects the same account on all devices of one person. */
function* devicesAgree({ all }: Ending) {
  const [first, ...others] = all.flatMap(({ player: { device }, accountData }) =>
    accountData ? [{ device, accountData }] : [],
  )
  for (const other of others)
    if (!isDeepStrictEqual(first!.accountData, other.accountData))
      yield `account: ${first!.device} has ${JSON.stringify(first!.accountData)}, ${other.device} has ${JSON.stringify(other.accountData)}`
}

function* joinsAndExitsHold({ round, all, members, isHeard }: Ending) {
  const nameOf = (other: Player) =>
    all.find(({ player }) => player === other)?.accountData?.name ?? other.name
  for (const { player, members: listed } of members)
    for (const other of round.players) {
      const isListed = listed.some(({ who, name }) => who === other.name && name === nameOf(other))
      const isOut =
        (other.left === 'done' && isHeard(other)) ||
        (other.removed === 'done' && isHeard(other.remover!))
      if (isListed && isOut) yield `exit: ${player.name} still lists ${other.name}`
      if (!isListed && members.some((member) => member.player === other))
        yield `join: ${player.name} does not list ${other.name}`
    }
}

function* messagesArriveOnce({ round, members, isHeard, isDisputed }: Ending) {
  for (const message of round.written) {
    const { author, text, sent, endings, readers } = message
    if (isDisputed(author.name)) continue
    const shown = new Set<string | null>()
    for (const snapshot of members) {
      const { player } = snapshot
      const copies = copiesOf(message, snapshot)
      if (copies.length > 1) yield `twice: ${player.name} shows ${text} ${copies.length} times`
      // An enhanced chat encrypts for the members whom the author knows at the time.
      if (round.isEnhanced && !readers.includes(player)) continue
      const ending = copies[0]?.text ?? null
      shown.add(ending)
      if (sent === 'done' && isHeard(author) && !endings.includes(ending))
        yield `message: ${player.name} shows ${text} as ${JSON.stringify(ending)}`
    }
    if (shown.size > 1) yield `text: ${text} is shown as ${JSON.stringify([...shown])}`
  }
}

const copiesOf = ({ id, text }: Written, { messages }: Snapshot) =>
  messages.filter((shown) => shown.id === id || shown.text.split(' ')[0] === text)

function* reactionsHold({ round, members, isHeard, isDisputed }: Ending) {
  for (const { id, text, reactions: expected } of round.written)
    for (const [key, { author, isAdded, readers }] of expected) {
      const readable = members.filter(({ player }) => !round.isEnhanced || readers.includes(player))
      const showing = readable.filter(({ reactions }) =>
        reactions.some(
          ({ messageId, from, emoji }) => messageId === id && `${from} ${emoji}` === key,
        ),
      )
      const mustStand = (isHeard(author) ? isAdded : undefined) ?? showing.length > 0
      if (!isDisputed(author.name) && showing.length !== (mustStand ? readable.length : 0))
        yield `reaction: ${key} on ${text} is shown by [${showing.map(({ player }) => player.name).join()}]`
    }
}

function* nothingIsPending({ members }: Ending) {
  for (const { player, messages } of members)
    for (const { text, status } of messages)
      if (status) yield `pending: ${text} is still pending at ${player.name}`
}

function* removedReadNothingNew({ round, all, isDisputed }: Ending) {
  for (const message of round.written.filter(({ author }) => !isDisputed(author.name)))
    for (const snapshot of all) {
      const { player } = snapshot
      const isLockedOut = player !== message.author && message.lockedOut.includes(player)
      if (isLockedOut && copiesOf(message, snapshot).some(({ text }) => text))
        yield `leak: ${player.name} reads ${message.text} after being removed`
    }
}

function* pinsHold({ round, members }: Ending) {
  // Records are not acknowledged, so those of somebody who has left may have reached nobody.
  const stays = (author: Player) => members.some(({ player }) => player === author)
  for (const key of new Set(round.pins.map((pin) => pin.key))) {
    const writes = round.pins.filter((pin) => pin.key === key)
    const certain = writes.findLastIndex(
      ({ author, outcome }) => outcome === 'done' && stays(author),
    )
    // A write by a fast clock wins over later ones whose authors had not received it yet. So does the
    // write of somebody who had received it, because it takes a still later time.
    const firstAhead = writes.findIndex(({ author }) => author.account?.clock?.aheadMs)
    // A removed member's write replaces an earlier one for good where her removal is not known yet.
    const isLost = writes.slice(certain + 1).some(({ author }) => author.removed)
    const mayStay = (at: number) => at >= certain || isLost || (firstAhead >= 0 && at >= firstAhead)
    const possible = writes.filter((_, at) => mayStay(at))
    const mayBeUnset = certain < 0 || isLost
    const allowed = [...possible.map(({ value }) => value), ...(mayBeUnset ? [undefined] : [])]
    const shown = new Set<unknown>()
    for (const { player, pins } of members) {
      if (round.isEnhanced && !possible.every(({ readers }) => readers.includes(player))) continue
      const value = pins.get(key)
      shown.add(value)
      if (!allowed.some((each) => each === value))
        yield `pin: ${player.name} has ${key} as ${JSON.stringify(value)}`
    }
    if (shown.size > 1) yield `pin: ${key} is shown as ${JSON.stringify([...shown])}`
  }
}

function* filesArrive({ round, members }: Ending) {
  for (const { id, name, text, author, readers, fetched } of round.files) {
    if (!members.some(({ player }) => player === author)) continue
    for (const { player, fileIds } of members) {
      if (round.isEnhanced && !readers.includes(player)) continue
      if (!fileIds.includes(id)) yield `file: ${player.name} does not list ${name}`
      else if (fetched && fetched.get(player) !== text)
        yield `file: ${player.name} has ${name} as "${fetched.get(player)?.slice(0, 80)}"`
    }
  }
}
