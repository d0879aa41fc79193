import type { RuleAction } from '@dev/relay/relay'
import { sleep } from '@/base/sleep'
import type { InviteMode } from '@/protocol/types'
import { chatIsLeft } from '@/storage/log/events'
import { type Invitation, invite, join, rejoin } from '../chat/joining'
import type { Outcome, Player } from './player'
import type { Round, Written } from './round'

/** Something that happens to or is done by a player. It does nothing if it is not possible now. */
export type Operation = (round: Round, player: Player) => unknown

/** Each operation with its weight: how often it is chosen, relative to the others. */
export type Operations = readonly (readonly [weight: number, Operation])[]

export const OPERATIONS: Operations = [
  [8, asMember(send)],
  [3, asMember(edit)],
  [2, asMember(deleteMessage)],
  [4, asMember(react)],
  [3, asMember(admit)],
  [2, asMember(leave)],
  [4, asMember(comeBack)],
  [4, asMember(changeAccess)],
  [2, asMember(rotateHotKey)],
  [3, cutLine],
  [1, restartRelay],
  [1, dropFrames],
  [1, doubleFrames],
  [2, reorderFrames],
  [3, closePage],
]

export const REMOVALS: Operations = [[5, asMember(removeMember)]]

/** Limits an operation to players who have joined and not left. A removed one keeps trying. */
export function asMember(operation: Operation): Operation {
  return (round, player) =>
    player.isOpen && player.hasJoined && !player.left && operation(round, player)
}

// ── Messages ──

const EMOJIS = ['👍', '🍵'] as const

export async function send(round: Round, author: Player): Promise<void> {
  const { chat, written } = round
  const audience = await audienceOf(round, author)
  if (!audience) return
  const text = `m${written.length}`
  const message: Written = {
    author,
    text,
    sent: 'interrupted',
    endings: [text],
    reactions: new Map(),
    ...audience,
  }
  written.push(message)
  message.sent = await round.act(author, `sends ${text}`, async (client) => {
    message.id = await client.say(chat, text)
  })
}

async function edit(round: Round, player: Player): Promise<void> {
  const message = await pickShown(round, player, ({ author }) => author.did === player.did)
  if (!message) return
  const text = `${message.text} edit ${round.story.length}`
  const outcome = await round.act(player, `writes "${text}"`, ({ service }) =>
    service.editMessage(message.id, text),
  )
  if (outcome === 'refused') return
  // A deletion is final, even one that the editor has not seen yet. If the author has two devices, an
  // edit by the one with the fast clock wins over a later one by the other, unless that had received it.
  const mayStay = (ending: string | null) =>
    ending === null || player.account || outcome === 'interrupted'
  message.endings = [...message.endings.filter(mayStay), text]
}

async function deleteMessage(round: Round, player: Player): Promise<void> {
  const mayDelete = ({ author }: Written) =>
    [author, round.founder].some(({ did }) => did === player.did)
  const message = await pickShown(round, player, mayDelete)
  if (!message) return
  const outcome = await round.act(player, `deletes ${message.text}`, ({ service }) =>
    service.deleteMessage(message.id),
  )
  if (outcome === 'done') message.endings = [null]
  else if (outcome === 'interrupted') message.endings.push(null)
}

async function react(round: Round, player: Player): Promise<void> {
  const message = await pickShown(round, player, () => true)
  const audience = await audienceOf(round, player)
  if (!message || !audience) return
  const emoji = round.dice.pick(EMOJIS)
  const key = `${player.name} ${emoji}`
  const before = message.reactions.get(key)
  const isAdded = !before?.isAdded
  const what = `${isAdded ? 'adds' : 'takes back'} ${emoji} on ${message.text}`
  const outcome = await round.act(player, what, ({ service: { reactionService } }) =>
    reactionService[isAdded ? 'addReaction' : 'removeReaction'](round.chat, message.id, emoji),
  )
  if (outcome === 'refused') return
  const reaction = { author: player, isAdded, readers: audience.readers }
  // Until its author's own join is accepted, a reaction only waits in the page's memory.
  const isLogged = outcome === 'done' && audience.readers.includes(player)
  message.reactions.set(key, isLogged ? reaction : { ...(before ?? reaction), isAdded: undefined })
}

/**
 * Returns who can and who cannot read what the author writes now, by the author's own records. Returns
 * undefined if the author can do nothing there: after leaving, and while waiting to be let in again.
 */
export async function audienceOf({ chat, players }: Round, author: Player) {
  const known = await author.whileOpen(({ db }) =>
    Promise.all([db.chats.get(chat), db.chatIntroductions.where({ chatId: chat }).toArray()]),
  )
  if (!known || chatIsLeft(known[0])) return undefined
  const [row, seats] = known
  const seatOf = ({ did }: Player) => seats.find(({ avatarDid }) => avatarDid === did)
  const removed = players.filter((player) => seatOf(player)?.leftReason === 'removed')
  return {
    readers: players.filter((player) => seatOf(player)?.isActive && seatOf(player)?.hotPublicKey),
    // Until the new key reaches a member, he writes under the old one.
    lockedOut: row?.keyRotationDebt ? [] : removed,
  }
}

/** Picks one of the newest matching messages that the player can read. */
async function pickShown(round: Round, player: Player, matches: (message: Written) => boolean) {
  const shown = (await player.whileOpen((client) => client.messages(round.chat))) ?? []
  const readable = new Set(shown.filter(({ text }) => text).map(({ id }) => id))
  const candidates = round.written.filter(
    (message): message is Written & { id: string } =>
      readable.has(message.id ?? '') && matches(message),
  )
  return round.dice.pick(candidates.slice(-3))
}

// ── Members ──

/** Invites the next player who is still outside, and lets them join. */
export async function admit(round: Round, inviter: Player): Promise<void> {
  const { chat, players } = round
  const guest = players.find((player) => !player.hasJoined && !player.inviter && player.isOpen)
  const isSeated = await inviter.whileOpen(({ db, did }) => db.getJoinedIntroduction(chat, '', did))
  if (!guest || !isSeated) return
  guest.invitedBy.push(inviter)
  const invitation = await inviter.whileOpen(({ service, avatar }) =>
    invite(service, avatar, chat, guest.did),
  )
  if (!invitation) return round.note(`${inviter.device} is closed while inviting ${guest.name}`)
  guest.inviter = inviter

  // A guest whose page closes before the chat is listed opens the invitation again.
  const isListed = () => guest.client.db.chats.get(chat)
  let outcome: Outcome
  do {
    if (!guest.isOpen) await guest.stayOpen()
    outcome = await round.act(guest, `joins through ${inviter.name}`, ({ service, avatar }) =>
      join(service, avatar, invitation),
    )
    if (outcome === 'interrupted') await guest.stayOpen()
  } while (outcome === 'interrupted' && !(await isListed()))
  guest.hasJoined = true
}

/** Opens or closes the chat to invite links. */
async function changeAccess(round: Round, player: Player): Promise<void> {
  if (player.did !== round.founder.did || round.isEnhanced) return
  await setAccess(round, player, round.dice.pick(['open', 'closed'] as const))
}

export const setAccess = (round: Round, player: Player, mode: InviteMode): Promise<Outcome> =>
  round.act(player, `makes the chat ${mode}`, ({ service }) =>
    service.setChatInviteMode(round.chat, mode),
  )

async function leave(round: Round, player: Player): Promise<void> {
  if (player.did === round.founder.did) return
  if (!(await audienceOf(round, player))) return
  const outcome = await round.act(player, 'leaves', ({ service }) => service.leaveChat(round.chat))
  if (outcome !== 'refused') player.left = outcome
}

/** Lets somebody who has left the chat return to it, by a new invitation if need be. */
async function comeBack(round: Round, inviter: Player): Promise<void> {
  const { chat, players } = round
  const guest = players.find(({ isOpen, left, removed }) => isOpen && left === 'done' && !removed)
  const seat =
    guest && (await inviter.whileOpen(({ db }) => db.getIntroductionByDid(chat, guest.did)))
  if (!guest || seat?.isActive !== false) return
  const alone = await round.act(guest, 'comes back', async ({ service }) => {
    const refusal = await service.returnToChat(chat)
    if (refusal) throw new Error(refusal)
  })
  guest.hasReturned = true
  forgetReader(round, guest)
  guest.left = alone === 'done' ? undefined : 'interrupted'
  if (alone !== 'refused') return

  guest.invitedBy.push(inviter)
  let invitation: Invitation | undefined
  await round.act(inviter, `invites ${guest.name} again`, async ({ service, avatar }) => {
    invitation = await invite(service, avatar, chat, guest.did)
  })
  if (!invitation) return
  const link = invitation
  const outcome = await round.act(guest, `returns through ${inviter.name}`, (client) =>
    rejoin(client.service, client.avatar, link),
  )
  if (outcome === 'done') guest.left = undefined
}

/** What was written around a departure need not be encrypted for the member who left. */
function forgetReader({ written, pins, files }: Round, reader: Player): void {
  const reactions = written.flatMap((message) => [...message.reactions.values()])
  for (const each of [...written, ...reactions, ...pins, ...files])
    each.readers = each.readers.filter((player) => player !== reader)
}

async function removeMember(round: Round, remover: Player): Promise<void> {
  const { chat, dice, founder, players } = round
  const mayRemove = ({ inviter }: Player) => inviter && [inviter, founder].includes(remover)
  const target = dice.pick(players.filter((player) => mayRemove(player) && !player.removed))
  if (!target) return
  const outcome = await round.act(remover, `removes ${target.name}`, ({ service }) =>
    service.removeParticipant(chat, target.did),
  )
  if (outcome === 'refused') return
  Object.assign(target, { removed: outcome, remover })
}

function rotateHotKey(round: Round, player: Player): Promise<Outcome> {
  return round.act(player, 'changes the hot key', () => player.rotateHotKey())
}

// ── Faults ──

const SLOW_START_MS = 10_000

function cutLine(round: Round, { device }: Player): Promise<void> {
  const line = round.relay.client(device)
  const abrupt = round.dice.pick([true, false])
  const cut = () => line.cut({ abrupt, outMs: Infinity })
  return round.faultFor(`${device} is offline`, cut, () => line.cut())
}

const stoppedRelays = new WeakSet<Round>()

async function restartRelay(round: Round): Promise<void> {
  if (stoppedRelays.has(round)) return
  stoppedRelays.add(round)
  await round.faultFor(
    'the relay is down',
    () => round.relay.stop(),
    () => round.relay.start().then(() => stoppedRelays.delete(round)),
  )
}

function dropFrames(round: Round, player: Player): Promise<void> {
  player.hasLostFrames = true
  return spoilFrames(round, player, 'dropped', 'drop')
}

function doubleFrames(round: Round, player: Player): Promise<void> {
  return spoilFrames(round, player, 'doubled', 'twice')
}

function reorderFrames(round: Round, player: Player): Promise<void> {
  return spoilFrames(round, player, 'reordered', { delay: [0, round.dice.pick([200, 5000])] })
}

function spoilFrames(round: Round, { device }: Player, how: string, action: RuleAction) {
  const end = round.relay.rule({ client: device, type: 'envelope' }, action)
  return round.faultFor(`frames to ${device} are ${how}`, () => {}, end)
}

/** Closes the page, and opens it again over a slow line, so that its pools become ready late. */
function closePage(round: Round, player: Player): void {
  if (!player.isOpen) return
  const { dice, relay } = round
  const { device } = player
  const [nth, downMs, delay] = [dice.between(1, 12), round.duration(), dice.between(0, 2000)]
  round.note(`${device} will be closed at write ${nth}, for ${downMs} ms; ${delay} ms behind`)
  player.closeAtWrite(nth, downMs)
  void player.client.fuse.blown.then(async () => {
    round.note(`${device} is closed`)
    const end = relay.rule({ client: device }, { delay })
    await sleep(downMs + SLOW_START_MS)
    end()
  })
}
