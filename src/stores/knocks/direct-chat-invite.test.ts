/*
 * Tests how a direct chat is found, created or joined, and how the request to the other person is
 * sent, repeated and given up. A fake contract plays the client: tests push views into it, set
 * answers or refusals, and read the commands from its asked list. Each test starts with a new
 * contract and empty views, and showChat then sets the chat row and Boris's seat together. Tests
 * that need an offer to accept call fakeStores again with their own engine before they act. The
 * group on unanswered requests adds fake timers and an in-memory localStorage.
 */
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { fakeContract } from '@test/support/fakes/contract'
import { MemoryStorage } from '@test/support/memory-storage'
import { fakeEngine, fakeStores } from '@test/support/fakes/stores'
import { setOwnIdentities } from '@/account/current-user'
import { sleep } from '@/base/sleep'
import { resetKeySharingAsker, setKeySharingAsker } from '@/keys/epochs/sharing-consent'
import type { ChatRow, MemberEntry } from '@/client/contract/types'
import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import type { AvatarRow } from '@/storage/schema'
import type { PeerCard } from '@/protocol/contact/cards'
import {
  sendDirectRequest,
  createAndDeliverDirectChat,
  createOrFindDirectChat,
  directChatFull,
  sendLeftRequests,
  sendNoteAfterReturn,
  writeByCard,
} from './direct-chat-invite'
import { heldKnockNote } from './knock-notes'
import {
  isInvitedByLink,
  isRefusedByBlock,
  isRequestRefused,
  isRequestUnanswered,
} from './request-notes'

const BORIS = 'did:kiv:avatar-boris'
const CHAT = 'dev:boris:1'
const order = { targetDid: BORIS, targetName: 'Boris', poolSlug: 'dev', creatorAvatarId: 'anna' }
const card = { did: BORIS, name: 'Boris' } as PeerCard

let contract = fakeContract()
/**
 * Reads the variable on each call, so it follows the contract that beforeEach puts there.
 */
const asked = () => contract.asked.map(({ name }) => name)
/**
 * Plays the user's answer to the question that comes before a request.
 */
const confirm = vi.fn<() => Promise<boolean>>()

beforeEach(() => {
  contract = fakeContract()
  contract.answer('chat.create', () => ({ chatId: CHAT }))
  contract.answer('invite.create', () => ({ url: 'link' }))
  contract.push('chats', [])
  contract.push('blocked', { blocked: [] })
  contract.push('knocks', { knocks: [] })
  fakeStores(contract)
  setKeySharingPolicy(() => true)
  // The reset drops calls and answers of the test before, so that counting the questions starts at
  // zero and the answer is yes again.
  setKeySharingAsker(confirm.mockReset().mockResolvedValue(true))
})
// The asker outlives a test, so it has to be taken back.
afterEach(resetKeySharingAsker)

/**
 * The keys tell how far a member has come. "invited again" has a cold key but an empty hot one,
 * and the last test of the file expects that this does not count as joined.
 */
const KEYS = {
  joined: { coldPublicKey: 'cold', hotPublicKey: 'hot' },
  'invited again': { coldPublicKey: 'cold', hotPublicKey: '' },
  invited: {},
  none: {},
}

/** Lists the direct chat, in which Boris has joined, was only invited, or has no seat. */
function showChat(seat: keyof typeof KEYS, row: Partial<ChatRow> = {}): void {
  const member = { did: BORIS, ...KEYS[seat] } as MemberEntry
  // The row is spread last, so a test can replace any field, even the id or the peer.
  contract.push('chats', [{ id: CHAT, type: 'direct', peer: BORIS, ...row } as ChatRow])
  // Without a seat Boris is missing from the members, while an invited Boris is listed without
  // keys.
  const active = seat === 'none' ? [] : [member]
  contract.push('members', { chatId: CHAT, active, former: [], loaded: true })
}

it('creates a chat once, and invites by knock and by link after a single question', async () => {
  const write = () => createAndDeliverDirectChat({ ...order, note: 'Tea?' })
  // Both calls start before either has finished, so the second has to share the work of the first
  // instead of creating a second chat.
  const [outcome] = await Promise.all([write(), write()])
  expect(outcome).toEqual({ chatId: CHAT, delivered: true, inviteUrl: 'link' })
  const created = contract.asked.filter(({ name }) => name === 'chat.create')
  expect(created).toHaveLength(1)
  // The slug becomes part of the chat id. Without one, relays would read the person's name there.
  expect(created[0]?.params).toMatchObject({ slug: expect.stringMatching(/^[a-z0-9]{32}$/) })
  expect(confirm).toHaveBeenCalledOnce()
  // The command carries the user's consent as confirmed, and the note as its text.
  expect(contract.asked.find(({ name }) => name === 'knock.send')?.params).toEqual({
    to: BORIS,
    chat: CHAT,
    name: 'Boris',
    text: 'Tea?',
    confirmed: true,
  })
})

it('creates a chat for a user who cancels and asks again before the local node is back', async () => {
  // The 1 limits the refusal to the first command. The second call starts before the first has
  // failed, so it must not inherit the cancelled result but send a command of its own.
  contract.refuse('chat.create', 'cancelled', 1)
  const create = () => createOrFindDirectChat({ ...order, signal: new AbortController().signal })
  const [cancelled, next] = await Promise.allSettled([create(), create()])
  expect(cancelled).toMatchObject({ reason: { code: 'cancelled' } })
  expect(next).toMatchObject({ value: { chatId: CHAT, existed: false } })
})

it('joins the chat that the person has offered, and sends the note there', async () => {
  const request = { id: '1', from: { id: BORIS, name: 'Boris' }, text: 'Coffee?', at: '' }
  contract.push('knocks', { knocks: [request] })
  contract.answer('send', () => ({ messageId: 'note' }))
  // Replaces the stores of beforeEach by ones whose engine accepts an offer and names the chat
  // that it leads to.
  fakeStores(contract, { ...fakeEngine(), acceptOfferOf: async () => 'theirs' })
  const outcome = await createAndDeliverDirectChat({ ...order, note: 'Tea?' })
  expect(outcome).toEqual({ chatId: 'theirs', delivered: false, alreadyExisted: true })
  // The array has to match in length too, so this also shows that neither a chat nor a link was
  // created.
  expect(contract.asked).toMatchObject([
    { name: 'knock.send', params: { chat: 'theirs', to: BORIS } },
    { name: 'send', params: { chat: 'theirs', text: 'Tea?' } },
  ])
  // Accepting the request takes it from the list, but its text can still be shown in the chat.
  expect(heldKnockNote('theirs', false)).toEqual({ from: 'Boris', text: 'Coffee?' })
})

it('accepts one request of a person whom the user asks at the same time', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  // Has no offer at first, so the call below creates the user's own chat and sends a request to
  // Boris.
  const acceptOfferOf = vi.fn<() => Promise<string | undefined>>(async () => undefined)
  fakeStores(contract, { ...fakeEngine(), acceptOfferOf })
  await createAndDeliverDirectChat(order)
  acceptOfferOf.mockReset().mockResolvedValue('theirs')
  showChat('invited')
  const asks = (id: string) => ({ id: '1', from: { id, name: 'Boris' }, at: '' })
  // Eve knocks first: having asked Boris must not let in somebody else, even under the same name.
  contract.push('knocks', { knocks: [asks('did:kiv:avatar-eve')] })
  // Gives the handlers of the pushed view a turn. Without it the check would pass before they
  // could have called anything.
  await sleep(0)
  expect(acceptOfferOf).not.toHaveBeenCalled()
  contract.push('knocks', { knocks: [asks(BORIS)] })
  await vi.waitFor(() => expect(acceptOfferOf).toHaveBeenCalledExactlyOnceWith(BORIS))

  // He could offer any number of chats.
  const chat = { type: 'direct', peer: BORIS } as ChatRow
  // The user now has the accepted chat beside their own one, so a further request to Boris must
  // not lead to another acceptance.
  contract.push('chats', [
    { ...chat, id: CHAT },
    { ...chat, id: 'theirs' },
  ])
  await sendDirectRequest({ to: BORIS, chat: CHAT })
  await sleep(0)
  expect(acceptOfferOf).toHaveBeenCalledOnce()
})

it('leaves it to the user whether to let a person back in who has joined since and was removed', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const acceptOfferOf = vi.fn<() => Promise<string | undefined>>(async () => undefined)
  fakeStores(contract, { ...fakeEngine(), acceptOfferOf })
  showChat('invited')
  await sendDirectRequest({ to: BORIS, chat: CHAT })
  await sleep(0)
  // Boris left after the request was sent. Asking him earlier therefore no longer counts as
  // consent to his knock.
  const removed = { did: BORIS, leftAt: new Date() } as MemberEntry
  contract.push('members', { chatId: CHAT, active: [], former: [removed], loaded: true })
  contract.push('knocks', { knocks: [{ id: '1', from: { id: BORIS, name: 'Boris' }, at: '' }] })
  await sleep(0)
  expect(acceptOfferOf).not.toHaveBeenCalled()
})

it('accepts the request to come back to a chat that the user has left', async () => {
  fakeStores(contract, { ...fakeEngine(), acceptOfferOf: async () => CHAT })
  // The row has a leaving time, so it is the user who is outside, while Boris still has his seat.
  showChat('joined', { leftAt: new Date() })
  expect(await createOrFindDirectChat(order)).toMatchObject({ chatId: CHAT, isTheirs: true })
  // With the user back inside, the chat is simply found, although the engine would still accept an
  // offer.
  showChat('joined')
  expect(await createOrFindDirectChat(order)).toEqual({ chatId: CHAT, existed: true })
})

it('joins the chat that the person offers instead of waiting for them in one that they have left', async () => {
  fakeStores(contract, { ...fakeEngine(), acceptOfferOf: async () => 'theirs' })
  // The user is in this chat but Boris has no seat there, so the chat he offers is preferred.
  showChat('none')
  expect(await createOrFindDirectChat(order)).toMatchObject({ chatId: 'theirs', isTheirs: true })
})

it('leaves the link and the note if the knock is refused, and nothing if the user declines', async () => {
  contract.answer('send', () => ({ messageId: 'note' }))
  // No count is given here, so each further knock would be refused as well.
  contract.refuse('knock.send', 'knock_disabled')
  // A refused knock does not fail the whole call: the caller gets the reason and the link, and the
  // note is still written into the new chat.
  expect(await createAndDeliverDirectChat({ ...order, note: 'Tea?' })).toMatchObject({
    delivered: false,
    refusal: { code: 'knock_disabled' },
    inviteUrl: 'link',
  })
  expect(contract.asked.at(-1)).toMatchObject({ name: 'send', params: { text: 'Tea?' } })
  // Counted before the user says no, to show that declining stops both ways of writing before any
  // command is sent.
  const before = asked().length
  confirm.mockResolvedValue(false)
  await expect(createAndDeliverDirectChat(order)).rejects.toThrow('direct-knock')
  await expect(writeByCard({ ...order, card })).rejects.toThrow('direct-knock')
  expect(asked()).toHaveLength(before)
})

it('invites to an existing chat again until the person has joined it', async () => {
  showChat('invited')
  await createAndDeliverDirectChat(order)
  await writeByCard({ ...order, card })
  // The first call makes a link and knocks, the second, by card, only knocks. Neither creates a
  // chat, since there is one already.
  expect(asked()).toEqual(['invite.create', 'knock.send', 'knock.send'])
  showChat('joined')
  const there = { chatId: CHAT, delivered: false, alreadyExisted: true }
  expect(await createAndDeliverDirectChat(order)).toEqual(there)
  expect(await writeByCard({ ...order, card })).toEqual(there)
  // Once Boris has joined, both calls just point to the chat, so the count stays at three.
  expect(asked()).toHaveLength(3)
})

// Boris has no seat in either case. What differs is the row: in one he is the founder, in the
// other the user has left as well.
it.each([
  ['the founder of the chat, who has left it', { createdBy: BORIS }],
  ['somebody to come back to a chat that both have left', { leftAt: new Date() }],
])('only asks %s, since the user may not invite there', async (_, row) => {
  showChat('none', row)
  // The exact match also shows that the outcome has no link.
  expect(await createAndDeliverDirectChat(order)).toEqual({ chatId: CHAT, delivered: true })
  expect(asked()).toEqual(['knock.send'])
})

// Having left and having been removed are separate marks on the row, and both put the user
// outside.
it.each<Partial<ChatRow>>([{ leftAt: new Date() }, { isRemoved: true }])(
  'sends a note from outside the chat with a request to come back: %o',
  async (row) => {
    showChat('joined', row)
    const outcome = await createAndDeliverDirectChat({ ...order, note: 'Tea?' })
    expect(outcome).toEqual({ chatId: CHAT, delivered: true })
    // The note travels as the text of the knock. No send command follows, since the user can't
    // write into the chat from outside.
    expect(contract.asked).toMatchObject([{ name: 'knock.send', params: { text: 'Tea?' } }])
  },
)

it('writes the note into the chat if the user comes back before the request is answered', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  contract.answer('send', () => ({ messageId: 'note' }))
  // One millisecond back, so that the request below is later than the leaving.
  const leftAt = Date.now() - 1
  showChat('joined', { leftAt: new Date(leftAt) })
  await createAndDeliverDirectChat({ ...order, note: 'Tea?' })
  await sendNoteAfterReturn(CHAT, leftAt)
  expect(contract.asked.at(-1)).toEqual({ name: 'send', params: { chat: CHAT, text: 'Tea?' } })
  const before = asked().length
  // Nothing more may be sent from here on: this call passes a later time of leaving, and the next
  // one finds the other person gone.
  await sendNoteAfterReturn(CHAT, Date.now())
  // If the other person has left, too, they still have the request.
  showChat('none')
  await sendNoteAfterReturn(CHAT, leftAt)
  expect(asked()).toHaveLength(before)
})

it.each([
  ['creates another chat for a person who has never joined', 'invited', false],
  ['creates another chat for a person who has also left', 'none', false],
  ['asks a person who is still in', 'joined', true],
] as const)('%s one that was erased after the user had left', async (_, seat, existed) => {
  // A different id from CHAT tells a newly created chat from the erased one.
  contract.answer('chat.create', () => ({ chatId: 'new' }))
  showChat(seat, { leftAt: new Date(), isErased: true })
  const chatId = existed ? CHAT : 'new'
  expect(await createOrFindDirectChat(order)).toMatchObject({ chatId, existed })
})

it('leaves the chat that the person has with another identity of the user', async () => {
  const work = { id: 'work', did: 'did:kiv:avatar-work' } as AvatarRow
  // The user has two identities, anna and work. The list is shared by the whole module, so it is
  // emptied when the test ends.
  setOwnIdentities([{ ...work, id: 'anna', did: 'did:kiv:avatar-anna' }, work])
  onTestFinished(() => setOwnIdentities([]))
  showChat('joined')
  // Boris shares this chat with work and not with anna. As anna the user therefore gets a new
  // chat, and as work the existing one.
  const active = [BORIS, work.did].map((did) => ({ did, ...KEYS.joined }) as MemberEntry)
  contract.push('members', { chatId: CHAT, active, former: [], loaded: true })
  expect(await createOrFindDirectChat(order)).toMatchObject({ existed: false })
  const asWork = { ...order, creatorAvatarId: work.id }
  expect(await createOrFindDirectChat(asWork)).toEqual({ chatId: CHAT, existed: true })
})

it('finds the chat in which both people are, if they have several', async () => {
  const chat = { type: 'direct', peer: BORIS } as ChatRow
  const rows = [
    { ...chat, id: 'left', leftAt: new Date() },
    { ...chat, id: 'his' },
    { ...chat, id: CHAT },
  ]
  const member = { did: BORIS, ...KEYS.joined } as MemberEntry
  // A function answers for each chat separately: Boris has joined only in CHAT, which is last in
  // the list, so taking the first row of his would fail.
  contract.push('members', ({ chat: chatId }) => {
    const active = chatId === CHAT ? [member] : []
    return { chatId, active, former: [], loaded: true }
  })
  contract.push('chats', rows)
  const there = { chatId: CHAT, delivered: false, alreadyExisted: true }
  expect(await createAndDeliverDirectChat(order)).toEqual(there)
  // Keeps only the chat that the user has left. It is then used after all, instead of creating
  // another.
  contract.push('chats', rows.slice(0, 1))
  expect(await createAndDeliverDirectChat(order)).toMatchObject({ chatId: 'left' })
})

it('sends the request of a page that was closed too early, unless the person has joined', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  let left = ''
  contract.answer('invite.create', () => {
    // The note is already stored while the link is being made, and the knock has not gone out yet.
    // This copy is what a page leaves if it closes at that moment.
    left = localStorage.getItem(localStorage.key(0)!)!
    return { url: 'link' }
  })
  await createAndDeliverDirectChat({ ...order, note: 'Tea?' })
  await sendLeftRequests({ hasNode: false })
  const requests = () => contract.asked.filter(({ name }) => name === 'knock.send')
  // The request went out normally, so there is nothing left to repeat and the count stays at one.
  expect(requests()).toHaveLength(1)

  showChat('invited')
  // Stored under another key, the copy looks like the note of a page that is gone.
  localStorage.setItem('kiv-sending-request:closed', left)
  await sendLeftRequests({ hasNode: false })
  // The second call finds nothing, as the first has taken the note: one request is added, not two.
  await sendLeftRequests({ hasNode: false })
  expect(requests()).toHaveLength(2)
  expect(requests()[1]).toEqual(requests()[0])
  // From here on the same note must be dropped unsent, first because Boris has joined, then
  // because the user has left the chat.
  showChat('joined')
  localStorage.setItem('kiv-sending-request:closed', left)
  await sendLeftRequests({ hasNode: false })
  showChat('invited', { leftAt: new Date() })
  localStorage.setItem('kiv-sending-request:closed', left)
  await sendLeftRequests({ hasNode: false })
  expect(requests()).toHaveLength(2)
})

describe('with a request that nobody answers', () => {
  const requests = () => contract.asked.filter(({ name }) => name === 'knock.send')
  const TEN_MINUTES = 600_000
  const DAY = 86_400_000
  const NOTE = `kiv-sending-request:${CHAT}`

  // Runs after the outer beforeEach, so the contract is ready. The fake timers come before the
  // request, because its repeats must run on them. Each test below therefore starts with one
  // request already sent.
  beforeEach(async () => {
    vi.useFakeTimers()
    vi.stubGlobal('localStorage', new MemoryStorage())
    await createAndDeliverDirectChat({ ...order, note: 'Tea?' })
  })
  afterEach(() => void vi.useRealTimers().unstubAllGlobals())

  it('keeps a note of it for as long as only this page repeats it', async () => {
    expect(localStorage).toHaveLength(1)
    // The chat list is still empty here, so after one interval there is no chat to repeat the
    // request for, and the note goes.
    await vi.advanceTimersByTimeAsync(TEN_MINUTES)
    expect(localStorage).toHaveLength(0)
    contract.refuse('knock.send', 'knock_disabled', 1)
    await createAndDeliverDirectChat(order)
    // A knock that the person doesn't accept leaves no note, only the mark that the link is the
    // way in. The next knock that succeeds removes the mark.
    expect([localStorage.getItem(NOTE), isInvitedByLink(CHAT)]).toEqual([null, true])
    await createAndDeliverDirectChat(order)
    expect(isInvitedByLink(CHAT)).toBe(false)
  })

  it('no longer waits for a person who has refused it, until they are asked again', async () => {
    const refusal = { id: '1', from: { id: BORIS, name: '' }, refusal: 'blocked' }
    contract.push('knocks', { knocks: [{ ...refusal, at: new Date().toISOString() }] })
    // Advancing by nothing still lets waiting promises finish.
    await vi.advanceTimersByTimeAsync(0)
    expect([isRequestRefused(CHAT), isRefusedByBlock(CHAT)]).toEqual([true, true])
    // The refusal leaves the list, so it is the new request that ends the refused state and not a
    // missing entry.
    contract.push('knocks', { knocks: [] })
    await createAndDeliverDirectChat(order)
    expect(isRequestRefused(CHAT)).toBe(false)
    contract.refuse('knock.send', 'knock_disabled', 1)
    await writeByCard({ ...order, card })
    // Writing by card makes no link, so the same refusal counts here as refused instead of invited
    // by link. Its reason is not a block.
    expect([isInvitedByLink(CHAT), isRequestRefused(CHAT)]).toEqual([false, true])
    expect(isRefusedByBlock(CHAT)).toBe(false)
  })

  it('says that it follows by itself if it could not be sent at once', async () => {
    showChat('invited')
    contract.refuse('knock.send', 'timeout', 1)
    const outcome = await createAndDeliverDirectChat(order)
    // A timeout is reported as a request that waits, unlike knock_disabled, which reaches the
    // caller under its own code.
    expect(outcome).toMatchObject({ delivered: false, refusal: { code: 'request-waits' } })
  })

  it('sends it again every ten minutes, for less than a day, and then says so', async () => {
    showChat('invited')
    await vi.advanceTimersByTimeAsync(TEN_MINUTES)
    expect(requests()).toHaveLength(2)
    expect(requests()[1]).toEqual(requests()[0])
    // One repeat fails, which must not end the series. It is counted too: one request at the
    // start, one after ten minutes and two more make four.
    contract.refuse('knock.send', 'timeout', 1)
    await vi.advanceTimersByTimeAsync(2 * TEN_MINUTES)
    expect(requests()).toHaveLength(4)
    expect(isRequestUnanswered(CHAT)).toBe(false)
    // 24 * 6 intervals of ten minutes are a whole day. The repeats have to stop before that, so
    // fewer than 144 requests are sent in all.
    await vi.advanceTimersByTimeAsync(24 * 6 * TEN_MINUTES)
    const sent = requests().length
    expect(sent).toBeLessThan(24 * 6)
    expect(localStorage.getItem(NOTE)).toBeNull()
    expect(isRequestUnanswered(CHAT)).toBe(true)
    // Asking again starts afresh and clears the mark.
    await createAndDeliverDirectChat(order)
    expect(isRequestUnanswered(CHAT)).toBe(false)
  })

  it('asks to come back again every ten minutes until the user is in the chat', async () => {
    showChat('joined', { leftAt: new Date() })
    // Moves the clock on, so that the new request is later than the leaving.
    await vi.advanceTimersByTimeAsync(1)
    await sendDirectRequest({ to: BORIS, chat: CHAT })
    await vi.advanceTimersByTimeAsync(TEN_MINUTES)
    // One request from the setup, one to come back and one repeat. The first is not repeated
    // beside the second.
    expect(requests()).toHaveLength(3)
    showChat('joined')
    await vi.advanceTimersByTimeAsync(TEN_MINUTES)
    expect(requests()).toHaveLength(3)
    expect(localStorage.getItem(NOTE)).toBeNull()
  })

  // Each case pairs the end of the test's name with the event that has to stop the repeats.
  it.each<[string, () => unknown]>([
    ['the person has joined', () => showChat('joined')],
    [
      'the person has joined and left again',
      () => {
        // He is no longer a member, but the time of leaving is after the request, so he must have
        // been in since.
        const boris = { did: BORIS, leftAt: new Date(Date.now() + 1) } as MemberEntry
        contract.push('members', { chatId: CHAT, active: [], former: [boris], loaded: true })
      },
    ],
    ['the user has left the chat', () => showChat('invited', { leftAt: new Date() })],
    [
      'the user has blocked the person',
      () => contract.push('blocked', { blocked: [{ did: BORIS, ts: 1 }] }),
    ],
    ['the clock, which was a week ahead, is right', () => vi.setSystemTime(Date.now() - 7 * DAY)],
    [
      'the person has refused, even if the user no longer sees that',
      () => {
        // The refusal is shown and then withdrawn, so it has to be remembered from the moment it
        // was seen.
        const refusal = { id: '1', from: { id: BORIS, name: '' }, refusal: 'blocked' }
        contract.push('knocks', { knocks: [{ ...refusal, at: new Date().toISOString() }] })
        contract.push('knocks', { knocks: [] })
      },
    ],
  ])('does not send it again once %s', async (_, happen) => {
    // An invited Boris would be asked again after ten minutes, so the event below is what prevents
    // it.
    showChat('invited')
    happen()
    await vi.advanceTimersByTimeAsync(TEN_MINUTES)
    expect(requests()).toHaveLength(1)
    expect(localStorage.getItem(NOTE)).toBeNull()
  })

  it.each([
    ['at once', 'dev:boris:2', false, 2],
    ['once a local node has stopped repeating it', 'dev:boris:3', true, 1],
  ])('sends it again after a reload %s', async (_, chat, hasNode, count) => {
    // Each case has a chat id of its own, and the list now holds only that chat, so repeats for
    // CHAT don't disturb the count.
    showChat('invited', { id: chat })
    const note = { ...JSON.parse(localStorage.getItem(NOTE)!), chat }
    localStorage.setItem(`kiv-sending-request:${chat}`, JSON.stringify(note))
    // Five minutes in, a page without a local node sends at once, which makes two. With a node it
    // waits until the ten minutes are over, so there is still one.
    await vi.advanceTimersByTimeAsync(TEN_MINUTES / 2)
    await sendLeftRequests({ hasNode })
    expect(requests()).toHaveLength(count)
    await vi.advanceTimersByTimeAsync(TEN_MINUTES / 2)
    expect(requests()).toHaveLength(2)
  })

  it('sends it again once a local node that was locked meanwhile is open', async () => {
    // Holding the view back differs from an empty list: as long as the chats are unknown, the
    // request is neither sent nor dropped, and its note stays.
    contract.hold('chats')
    await vi.advanceTimersByTimeAsync(2 * TEN_MINUTES)
    expect([requests().length, localStorage.length]).toEqual([1, 1])
    // Each of the two watches has to be told.
    for (let told = 0; told < 2; told++) {
      showChat('invited')
      await vi.advanceTimersByTimeAsync(1)
    }
    expect(requests()).toHaveLength(2)
  })

  it('repeats only the newest of several requests to a person', async () => {
    showChat('invited')
    // The second request goes out at minute 5. At minute 10 the first would be due but is skipped,
    // and at minute 15 the second is repeated.
    await vi.advanceTimersByTimeAsync(TEN_MINUTES / 2)
    await createAndDeliverDirectChat({ ...order, note: 'Coffee?' })
    await vi.advanceTimersByTimeAsync(TEN_MINUTES)
    expect(requests().map(({ params }) => params)).toMatchObject(
      ['Tea?', 'Coffee?', 'Coffee?'].map((text) => ({ text })),
    )
  })
})

// A chat counts as full when Boris has joined, when he founded it and has no seat, or when the row
// names no peer. An invitation alone, even a renewed one, leaves his place open.
it.each([
  ['invited', {}, false],
  ['invited again', {}, false],
  ['none', {}, false],
  ['joined', {}, true],
  ['none', { createdBy: BORIS }, true],
  ['none', { peer: undefined }, true],
] as const)('tells whether a chat is full: %s, %o', async (seat, row, isFull) => {
  showChat(seat, row as Partial<ChatRow>)
  expect(await directChatFull(contract.client, CHAT)).toBe(isFull)
})
