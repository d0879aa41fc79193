/*
 * Checks the conversions in VIEW_STATES against the mappers that the page applies to their output.
 * Each sample in VALUES goes from engine value to node state, through JSON, and back through
 * VIEW_MAPPERS, and must come out equal to the sample. A second test damages the same states one
 * member at a time and only asks that the mappers do not throw. Both tests take their names from
 * the keys of VALUES, so a new sample there is covered by both without further code.
 */
import { expect, it } from 'vitest'
import type { TimelineRow, ViewName, ViewValues } from '@/client/contract/types'
import { RowCache } from '@/client/node/views/row-cache'
import { VIEW_MAPPERS } from '@/client/node/views/view-mappers'
import { VIEW_STATES } from './view-states'

const at = (ms: number) => new Date(ms)
const person = { id: 'did:anna', name: 'Anna' }

/**
 * The state carries `ts` but not `createdAt`, so the two defaults must name the same moment: 5000
 * ms is 5,000,000 µs. A row that changes one without the other cannot come back equal.
 */
const row = (changes: Partial<TimelineRow>): TimelineRow => ({
  id: 'm1',
  chatId: 'c1',
  senderAvatarId: person.id,
  senderName: person.name,
  type: 'text',
  content: 'Tea?',
  createdAt: at(5000),
  ts: 5_000_000,
  status: 'sent',
  isEdited: false,
  isDeleted: false,
  ...changes,
})

/**
 * The state drops `chatId` and sends `createdAt` as `ts`, here 4,000,000 µs. Without a `width` the
 * file gets no `thumbId`.
 */
const file: ViewValues['files']['files'][number] = {
  id: 'f1',
  chatId: 'c1',
  name: 'song.mp3',
  mime: 'audio/mpeg',
  size: 10,
  state: 'partial',
  chunksHave: 1,
  chunksTotal: 2,
  deleted: false,
  author: { id: person.id },
  title: 'Song',
  duration: 3,
  waveform: [1, 2],
  createdAt: at(4000),
}

const member = {
  did: person.id,
  avatarId: person.id,
  name: person.name,
  hotPublicKey: 'hot',
  coldPublicKey: 'cold',
  joinedAt: at(1000),
}

/**
 * The samples pick the branches of the conversion. Message m2 refers to f1 while the timeline
 * brings no `files`, so its state holds just `{ id: 'f1' }`. The call with `endedTs` travels as
 * "ended" and the one with `rejectedBy` as "declined". The former member checks that the single
 * list on the wire is split again.
 */
const VALUES: { [Name in ViewName]?: ViewValues[Name] } = {
  chats: [
    {
      id: 'c1',
      chatId: 'c1',
      title: 'Tea',
      name: 'Tea',
      lastActivity: at(5000),
      lastMessagePreview: 'Tea?',
      lastMessage: { id: 'm1', kind: 'text', ts: 5_000_000, text: 'Tea?' },
      lastMessageSenderName: 'Anna',
      classKnown: true,
      unreadCount: 2,
      mutedUntil: 0,
      readAt: 4_000_000,
      isPinned: true,
      type: 'group',
      encryptionMode: 'none',
      inviteMode: 'open',
      createdBy: person.id,
      leftAt: at(6000),
      returnable: true,
      isStickerPack: false,
      reactions: false,
      retention: { days: 7 },
    },
  ],
  timeline: {
    chatId: 'c1',
    hasOlder: true,
    hasNewer: false,
    olderEdge: 'not-fetched',
    win: 3,
    messages: [
      row({
        replyToId: 'm0',
        quote: 'What?',
        format: 'md',
        isEdited: true,
        lastEditedAt: at(9000),
      }),
      row({ id: 'm2', fileRefs: ['f1'], status: 'pending' }),
      // A join that took effect only later.
      row({ id: 'm9', pos: 6_000_000, orderKey: 6_000_000 }),
      row({
        id: 'm3',
        type: 'forward',
        forwardedFrom: {
          originalMessageId: 'x',
          originalSenderId: 'did:boris',
          originalSenderName: 'Boris',
          originalTimestamp: at(3000),
        },
      }),
      row({ id: 'm4', type: 'sticker', stickerMeta: { pk: 'p', sk: 's', format: 'webp' } }),
      row({
        id: 'm5',
        type: 'genesis',
        technicalData: { chatName: 'Boris', targetDid: 'did:boris' },
      }),
      row({ id: 'm6', type: 'chat_key_rotation', technicalData: {} }),
      row({
        id: 'm7',
        type: 'participant_removed',
        technicalData: { participantDid: 'did:boris', participantName: 'Boris' },
      }),
      row({
        id: 'm8',
        type: 'call',
        call: {
          cid: 'call',
          chatId: 'c1',
          initiator: '',
          startedAt: 4000,
          media: 'audio',
          participants: [person.id],
          durationSec: 1,
          endedTs: 5000,
        },
      }),
      row({
        id: 'm9',
        type: 'call',
        call: {
          cid: 'other call',
          chatId: 'c1',
          initiator: '',
          startedAt: 4000,
          media: 'audio',
          participants: [],
          rejectedBy: [person.id],
        },
      }),
    ],
  },
  files: { chatId: 'c1', files: [file] },
  members: {
    chatId: 'c1',
    loaded: true,
    active: [{ ...member, isCreator: true, roles: ['creator'] }],
    former: [
      {
        ...member,
        did: 'did:boris',
        avatarId: 'did:boris',
        isCreator: false,
        leftAt: at(2000),
        leftReason: 'removed',
        removedBy: person.id,
      },
    ],
    keyRotation: 'due',
    keyRotationCause: 'removal',
  },
  periods: {
    chatId: 'c1',
    loaded: true,
    periods: [{ did: person.id, name: 'Anna', from: at(1000), to: at(2000), isCreator: false }],
  },
  reactions: {
    chatId: 'c1',
    reactions: [
      { messageId: 'm1', emoji: '👍', senderDid: 'd', senderName: 'D', createdAt: at(1000) },
    ],
  },
  receipts: {
    chatId: 'c1',
    receipts: [{ messageId: 'm1', senderDid: 'd', senderName: 'D', readAt: at(1000) }],
  },
  presence: { chatId: 'c1', presence: [{ id: 'd', state: 'away', via: 'relay', lastHeard: 5 }] },
  call: {
    chatId: 'c1',
    phase: 'ringing-in',
    joinable: true,
    callerDid: 'd',
    callerName: 'D',
    muted: false,
    participants: [{ did: 'd', state: 'new', self: false, listenOnly: true }],
  },
  pools: {
    pools: [
      {
        id: 'p',
        slug: 'dev',
        name: 'Dev',
        serverUrl: 'ws://x',
        kind: 'vault',
        createdAt: at(1000),
      },
    ],
  },
  profile: { self: { ...person, lang: 'en' }, syncEnabled: false, storageChat: 's' },
  knocks: { knocks: [{ id: 'k', from: person, text: 'Hi', at: '2026-01-01T00:00:00.000Z' }] },
  route: { chat: 'c1', serving: ['ws://x'], pending: [] },
  blocked: { blocked: [{ ts: 5, did: 'd' }] },
}

/**
 * Several states leave out the chat, so `params` is where the mappers can find the 'c1' that the
 * samples expect. Each call makes its own RowCache, so that nothing kept from one mapping can
 * reach the next.
 */
const context = () => ({ params: { chat: 'c1' }, rows: new RowCache(), tellsRelayed: true })

function stateOf(name: ViewName): unknown {
  const toState = VIEW_STATES[name as keyof typeof VIEW_STATES]
  // Going through JSON gives the mappers what they get on the wire: dates are ISO strings, and
  // members that are undefined are gone.
  return JSON.parse(JSON.stringify(toState(VALUES[name] as never)))
}

const NAMES = Object.keys(VALUES) as ViewName[]

it.each(NAMES)('gives the page the same %s as the engine has', (name) => {
  // `toEqual` treats an undefined member like a missing one, so optional fields that a sample
  // leaves out do no harm, while a field that it sets and the state loses makes the test fail.
  expect(VIEW_MAPPERS[name](stateOf(name) as never, context())).toEqual(VALUES[name])
})

it.each(NAMES)('never makes the page throw over a member of %s that has a wrong type', (name) => {
  // 1e300 is a finite number but lies outside the range of Date, so it catches code that formats a
  // time after checking only that it is a number.
  const odd = [null, undefined, true, -1, 1e300, '', 'odd', [], [null], [[]], {}, { id: {} }]
  for (const value of odd)
    for (const state of variants(stateOf(name), value))
      expect(() => VIEW_MAPPERS[name](state as never, context())).not.toThrow()
})

/** Returns a copy of the tree for each of its members, with that member replaced. */
function variants(tree: unknown, value: unknown): unknown[] {
  if (typeof tree !== 'object' || !tree) return []
  // The recursion puts each changed copy of a member back into a copy of its parent, so every
  // result differs from the tree in one place. For `{ a: { b: 1 } }` and null the results are `{
  // a: null }` and `{ a: { b: null } }`. The root itself is not replaced.
  return Object.entries(tree).flatMap(([name, member]) =>
    [value, ...variants(member, value)].map((changed) =>
      Array.isArray(tree) ? tree.with(Number(name), changed) : { ...tree, [name]: changed },
    ),
  )
}
