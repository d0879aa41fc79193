/*
 * Checks the wording of system lines and join lines, and which parts of them are names. Cases that
 * depend only on the row are in tables, while the other tests first set up identities, roster
 * members, a mocked name or a blocked person. Identities, roster and mock are shared state, so
 * those tests undo them in onTestFinished.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { setOwnIdentities } from '@/account/current-user'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { i18n } from '@/locales'
import { abbreviateDid } from '@/protocol/crypto/did'
import type { AvatarRow } from '@/storage/schema'
import { useBlockedList } from '@/stores/blocked-list'
import { screenState } from '@/stores/screen-state'
import { joinLineSegments, type LineSegments, systemLineSegments } from './line-segments'

const { t } = i18n.global

/**
 * Puts names in angle brackets, so that a name passed as a plain string fails the comparison. The
 * avatarId of a name is not compared.
 */
const read = (segments: LineSegments) =>
  segments.map((segment) => (typeof segment === 'string' ? segment : `<${segment.name}>`)).join('')

/**
 * Has 25 characters, over the limit of 20, so it is shortened to its first 12, three dots and its
 * last 6. The DID ending in 12345 in the table has exactly 20 and stays whole.
 */
const did = `did:kiv:avatar-${'x'.repeat(10)}`

// Without technicalData a leave shows its content, but an access_change still gets its own line,
// because that type is handled before the check for missing facts. An invite with a role and a
// name but no known time of joining reads as an invitation, since a comparison with NaN is false.
it.each<[string, MessageRow['technicalData'], string]>([
  ['leave', { avatarName: 'Boris' }, '<Boris> left the chat'],
  ['leave', {}, '<Anna> left the chat'],
  ['leave', undefined, 'as written'],
  ['participant_removed', { participantDid: did }, '<did:kiv:avat...xxxxxx> was removed from chat'],
  ['participant_removed', { participantName: 'Boris' }, '<Boris> was removed from chat'],
  ['invite', { avatarDid: 'did:kiv:avatar-12345' }, '<did:kiv:avatar-12345> was invited'],
  ['invite', {}, '<Unknown> was invited'],
  ['invite', { avatarName: 'Boris', role: 'admin' }, '<Boris> is now a co-author'],
  ['invite', { avatarName: 'Boris', role: 'member' }, '<Boris> was invited'],
  ['invite', { role: 'member' }, '<Unknown> is no longer a co-author'],
  ['key_rotation', { reason: 'lost' }, '<Anna> rotated their encryption keys\nReason: lost'],
  ['genesis', { chatName: 'Tea' }, 'Chat created: <Tea>'],
  ['genesis', {}, 'Chat created'],
  ['genesis', { chatName: abbreviateDid(did), targetDid: did }, 'Chat created'],
  ['chat_metadata', { chatName: 'Tea' }, '<Anna> renamed the chat to “Tea”'],
  [
    'access_change',
    { access: 'odd', inviteMode: 'open' },
    '<Anna> opened the chat to invite links',
  ],
  [
    'access_change',
    { access: 'closed', inviteMode: 'open' },
    '<Anna> closed the chat: personal invites only',
  ],
  ['access_change', undefined, '<Anna> changed who can enter the chat'],
  ['join', {}, 'as written'],
])('builds the system line for a %s row with %j', (type, technicalData, expected) => {
  const row = { type, content: 'as written', ...(technicalData && { technicalData }) }
  expect(read(systemLineSegments(row as MessageRow, 'Anna', t))).toBe(expected)
})

it('does not call a direct chat by the name of the user, to whom it has the name of the other', () => {
  // The chat name differs from the abbreviated DID, so only the match of targetDid with an own
  // identity can drop it.
  setOwnIdentities([{ did } as AvatarRow])
  onTestFinished(() => setOwnIdentities([]))
  const row = { type: 'genesis', technicalData: { chatName: 'Boris', targetDid: did } }
  expect(read(systemLineSegments(row as MessageRow, 'Anna', t))).toBe('Chat created')
})

it('calls a person by their current name, not by the one in the event', () => {
  const { membershipCache } = screenState()
  vi.spyOn(membershipCache, 'resolveName').mockReturnValue('Vera Nova')
  onTestFinished(() => void vi.restoreAllMocks())
  const technicalData: MessageRow['technicalData'] = {
    participantDid: did,
    participantName: 'Vera',
  }
  const row = { type: 'participant_removed', chatId: 'tea', technicalData } as MessageRow
  expect(read(systemLineSegments(row, 'Anna', t))).toBe('<Vera Nova> was removed from chat')
})

it('tells of access to the account storage only if the user has given it', () => {
  setOwnIdentities([{ id: 'me', did } as AvatarRow])
  onTestFinished(() => setOwnIdentities([]))
  // Both rows have the same content and differ only in the sender. The first matches the own
  // identity by its DID, not by its id.
  const lines = [did, 'mallory'].map((senderAvatarId) => {
    const row = { type: 'buddy_grant', senderAvatarId, content: '{"kind":"buddy.grant"}' }
    return read(systemLineSegments(row as MessageRow, 'Mallory', t))
  })
  expect(lines).toEqual([
    'Keeper was given access to the account storage',
    '<Mallory>: {"kind":"buddy.grant"}',
  ])
})

it('says that somebody is no longer a co-author only if the creator has decided that', () => {
  const { membershipCache } = screenState()
  const joinedAt = new Date()
  const roster = membershipCache.getOrCreate('tea')
  // Both senders have to be on the roster, because one who is not found there counts as allowed to
  // change a role.
  roster.addMember({ did: 'anna', joinedAt, isCreator: true })
  roster.addMember({ did: 'mallory', joinedAt })
  onTestFinished(() => void membershipCache.delete('tea'))
  const technicalData: MessageRow['technicalData'] = { avatarDid: did, role: 'viewer' }
  const lines = ['anna', 'mallory'].map((senderAvatarId) => {
    const row = { type: 'invite', chatId: 'tea', senderAvatarId, technicalData } as MessageRow
    return read(systemLineSegments(row, 'Anna', t)).split('> ')[1]
  })
  expect(lines).toEqual(['is no longer a co-author', 'was invited'])
})

it('says that somebody was invited also if the clock of who did so is fast', () => {
  const { membershipCache } = screenState()
  const joinedAt = new Date()
  membershipCache.getOrCreate('tea').addMember({ did, joinedAt })
  onTestFinished(() => void membershipCache.delete('tea'))
  const technicalData: MessageRow['technicalData'] = {
    avatarDid: did,
    avatarName: 'Work',
    role: 'member',
  }
  // Lies two seconds after the time of joining. Taken as it is, it would turn the line into the
  // loss of a role, because the event has a role and its sender is not known as a non-creator. The
  // clock offset has to move it back to joinedAt or earlier.
  const createdAt = new Date(joinedAt.getTime() + 2000)
  const row = { type: 'invite', chatId: 'tea', createdAt, clockOffset: 2_000_000, technicalData }
  expect(read(systemLineSegments(row as MessageRow, 'Anna', t))).toMatch('was invited')
})

it('never names a blocked person', () => {
  const { contract } = fakeStores()
  useBlockedList()
  contract.push('blocked', { blocked: [{ did, ts: 1 }] })
  // Leave and invite read avatarName, while participant_removed reads participantName, so both are
  // set to show that neither gets through.
  const names = { participantName: 'Eve', avatarName: 'Eve' }
  const technicalData: MessageRow['technicalData'] = {
    participantDid: did,
    avatarDid: did,
    ...names,
  }
  const lines = ['leave', 'participant_removed', 'invite'].map((type) =>
    read(systemLineSegments({ type, technicalData } as MessageRow, 'Anna', t)),
  )
  expect(lines.map((line) => line.split('>')[0])).toEqual(lines.map(() => '<Blocked-xxxxxx'))
})

// Three people are all named, but of four only two are, which leaves 2 others instead of 1.
it.each([
  ['A', '<A> joined the chat'],
  ['AB', '<A> and <B> joined the chat'],
  ['ABC', '<A>, <B> and <C> joined the chat'],
  ['ABCD', '<A>, <B> and 2 others joined the chat'],
  ['ABCDEF', '<A>, <B> and 4 others joined the chat'],
])('lists the users who joined: %s', (names, expected) => {
  const people = Array.from(names, (avatarName) => ({ avatarId: avatarName, avatarName }))
  expect(read(joinLineSegments(people, t))).toBe(expected)
})
