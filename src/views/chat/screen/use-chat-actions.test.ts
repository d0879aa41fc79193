/*
 * Runs leave() as far as its question and checks the wording. The dialog is replaced by one that
 * answers no, so the chat is never left. The first table varies the count of files that only this
 * device has, the second the roles of the other member when the creator leaves.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { setCurrentIdentity } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import type { ChatSpaceUsage } from '@/files/space/types'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import type { AvatarRow } from '@/storage/schema'
import { spaceStorePorts } from '@/stores/space'
import { useChatActions } from './use-chat-actions'

/**
 * This is how the 2048 bytes of the cases below appear in the question.
 */
const LOST = '2.0 KB of its files may exist only on this device'

// The boolean tells whether the question must contain LOST. The optional last item adds fields to
// the chat's row.
test.each<[string, Promise<ChatSpaceUsage[]>, boolean, Partial<ChatRow>?]>([
  [
    'names its files that only this device has',
    Promise.resolve([{ chat: 'tea', bytes: 2048, count: 1 }]),
    true,
  ],
  [
    'does not name those of another chat',
    Promise.resolve([{ chat: 'work', bytes: 2048, count: 1 }]),
    false,
  ],
  ['does not wait for a count that never ends', new Promise(() => {}), false],
  [
    'names no files if the user was removed from it',
    Promise.resolve([{ chat: 'tea', bytes: 2048, count: 1 }]),
    false,
    { isRemoved: true },
  ],
])('the question before leaving a chat %s', async (_, counts, isNamed, row = {}) => {
  const { contract } = fakeStores()
  contract.push('chats', [{ id: 'tea', ...row } as ChatRow])
  spaceStorePorts.fill({
    loadSource: async () => ({
      view: vi.fn(),
      // The promise is handed on unsettled, so the case that never ends really runs into the time
      // limit in leave().
      onlyHereByChat: () => counts,
      dropOnlyHere: async () => 0,
      reclaim: async (short) => ({ bytes: 0, short }),
    }),
  })
  // With the answer false, leave() returns before it calls store.leaveChat.
  const ask = vi.spyOn(confirmDialog, 'confirmDestructive').mockResolvedValue(false)
  await useChatActions().leave('tea')
  expect(ask.mock.lastCall?.[1]?.includes(LOST)).toBe(isNamed)
})

const CANNOT_POST = 'Nobody will be able to post'
const CANNOT_CHANGE = 'nobody can change its name'

// In a channel where Boris only reads, Anna is the last author. As an admin he can carry on, so
// nothing is lost. In a group he can still write, but the creator's rights go with Anna.
test.each([
  ['channel', 'reads', [], [CANNOT_POST]],
  ['channel', 'writes', ['admin'], []],
  ['group', 'takes part', [], [CANNOT_CHANGE]],
] as const)(
  'the question before leaving a %s tells its creator what nobody else can do, if Boris %s there',
  async (type, _, roles, losses) => {
    const { contract } = fakeStores()
    // The warning for a creator depends on finding the user's own seat, which is looked up by this
    // DID.
    setCurrentIdentity({ id: 'anna', did: 'anna' } as AvatarRow)
    // The identity is set outside the fake stores, so it is reset to keep it from reaching other
    // tests.
    onTestFinished(() => setCurrentIdentity(null))
    const member = { hotPublicKey: 'key', joinedAt: new Date() }
    chatState().membershipCache.showMembers('news', [
      { ...member, did: 'anna', isCreator: true },
      { ...member, did: 'boris', roles: [...roles] },
    ])
    contract.push('chats', [{ id: 'news', type } as ChatRow])
    const ask = vi.spyOn(confirmDialog, 'confirmDestructive').mockResolvedValue(false)
    await useChatActions().leave('news')
    const question = ask.mock.lastCall?.[1] ?? ''
    // Both phrases are looked for in each case, so a warning too many fails as well as a missing
    // one.
    expect([CANNOT_POST, CANNOT_CHANGE].filter((loss) => question.includes(loss))).toEqual(losses)
  },
)
