/*
 * Takes the invite flow from a pasted link to the joined chat, with stubbed client calls. A link
 * is read by `startFlow`, an identity is selected, a password may be needed, and `completeJoin`
 * joins and then leads to the chat. Many tests let an answer arrive after the user has moved on,
 * and expect that it no longer changes the state.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { setOwnIdentities } from '@/account/current-user'
import type { InviteDescription, Refusal } from '@/client/contract/types'
import { sleep } from '@/base/sleep'
import { encryptWithPassword } from '@/invites/password-encryption'
import { askForPassword, unlockAnswered } from '@/shell/unlock-prompt'
import type { AvatarRow } from '@/storage/schema'
import { createInviteFlow } from './invite-flow'

/**
 * The name contains an escaped percent sign and must show as `50% off`. Decoding it a second time
 * would fail, since `% o` is not a valid escape.
 */
const LINK = 'https://kiv.example/join/tea?key=k&name=50%25%20off&by=did:anna'
/**
 * Shows neither a name nor an inviter in the open, unlike `LINK`.
 */
const SEALED = 'https://kiv.example/join/locked?enc=abcd'
const boris = { id: 'boris', did: 'did:boris', name: 'Boris' } as AvatarRow

const invite: InviteDescription = {
  personal: false,
  needsPassword: false,
  carriesKeys: true,
  chatId: 'tea',
  chatName: 'Tea',
  inviterDid: 'did:anna',
}
/**
 * Tells nothing about the chat, as is the case until the password has been entered.
 */
const sealed: InviteDescription = { personal: false, needsPassword: true, carriesKeys: false }

const answered = <Value>(value: Value) => ({ ok: true as const, value })
const refused = (code: Refusal['code'], message = ''): Refusal => ({ ok: false, code, message })

const calls = {
  describeInvite: vi.fn(),
  joinByInvite: vi.fn(),
  connectToChat: vi.fn(),
  ensureIntroduced: vi.fn(),
}
let flow: ReturnType<typeof createInviteFlow>

beforeEach(() => {
  // Also drops queued `Once` answers and earlier implementations, so it has to come before the
  // defaults below.
  vi.resetAllMocks()
  for (const log of ['log', 'warn', 'error'] as const) vi.spyOn(console, log).mockReturnValue()
  calls.describeInvite.mockResolvedValue(answered(invite))
  calls.joinByInvite.mockResolvedValue(answered({ chatId: 'tea' }))
  // This list lives outside the flow, and some tests replace it, so a new flow alone would not
  // reset it.
  setOwnIdentities([boris])
  flow = createInviteFlow(() => calls)
})

describe('reading an invite link', () => {
  it("exposes the link's details and becomes ready once an identity is selected", async () => {
    await flow.startFlow(LINK)
    expect(flow.state.value).toMatchObject({
      step: 'avatar_selection',
      linkChatName: '50% off',
      linkInviter: 'did:anna',
      inviteData: invite,
    })
    // The link has been read, but nobody is selected who could join.
    expect(flow.canJoin.value).toBe(false)
    await flow.selectAvatar(boris)
    expect(flow.canJoin.value).toBe(true)
    // The invite is not personal, so selecting an identity does not read it again.
    expect(calls.describeInvite).toHaveBeenCalledOnce()
  })

  it.each([
    ['invite-expired', 'This invite has expired — ask for a new link'],
    ['invite-foreign', 'This invite was issued to someone else'],
    ['internal', 'This link could not be read'],
    ['timeout', 'No answer in time — try again'],
  ] as const)('shows an error message when the link is rejected with %s', async (code, message) => {
    calls.describeInvite.mockResolvedValue(refused(code))
    await flow.startFlow(LINK)
    expect(flow.state.value).toMatchObject({ step: 'error', error: message })
  })

  it('does not claim that a personal invite is for someone else before there is an identity', async () => {
    setOwnIdentities([])
    calls.describeInvite.mockResolvedValue(refused('invite-foreign'))
    await flow.startFlow(LINK)
    // Without an identity the flow cannot rule out that the invite is meant for this user, and the
    // text has to leave that open.
    expect(flow.state.value.error).toMatch('or to you on another device')
  })

  it('rejects malformed links without calling describeInvite, and never logs link values', async () => {
    const log = vi.spyOn(console, 'log')
    // The first three links are malformed. Only the last one is read, which accounts for the
    // single call expected below.
    for (const link of ['/join/tea?name=Tea', 'https://%', 'no link', `${LINK}#secret`])
      await flow.startFlow(link)
    expect(calls.describeInvite).toHaveBeenCalledOnce()
    expect(log.mock.calls.flat().join()).not.toMatch(/Tea|anna|secret/)
    await flow.startFlow('/join/tea?name=Tea')
    // The chat's name is still taken from a link that is rejected.
    expect(flow.state.value).toMatchObject({
      step: 'error',
      error: 'This link could not be read',
      linkChatName: 'Tea',
    })
  })

  it('re-reads a personal invite for each selected identity and uses only the latest result', async () => {
    calls.describeInvite.mockResolvedValueOnce(answered({ ...invite, personal: true }))
    await flow.startFlow(LINK)
    let refuseLate: (refusal: Refusal) => void
    // Keeps the answer for the first identity back until the second one has been selected and
    // read.
    calls.describeInvite.mockReturnValueOnce(new Promise((resolve) => (refuseLate = resolve)))
    // Not awaited, or the test would wait for an answer that it gives only further down.
    const anna = flow.selectAvatar({ ...boris, did: 'did:other' })
    await flow.selectAvatar(boris)
    // This refusal concerns an identity that is no longer selected, so it must not block joining.
    refuseLate!(refused('invite-foreign'))
    await anna
    expect(calls.describeInvite).toHaveBeenLastCalledWith({ link: LINK, asAvatarDid: 'did:boris' })
    expect(flow.canJoin.value).toBe(true)
  })

  it('selects the identity that a personal invite is for, until the user selects another', async () => {
    const vera = { ...boris, id: 'vera', did: 'did:vera' }
    setOwnIdentities([boris, vera])
    calls.describeInvite.mockResolvedValue(answered({ ...invite, personal: true }))
    // Selected before the link is opened, to show that the `pf` value in the link takes precedence
    // over an earlier choice.
    await flow.selectAvatar(boris)
    await flow.startFlow(`${LINK}&pf=did:vera`)
    expect(calls.describeInvite).toHaveBeenLastCalledWith(
      expect.objectContaining({ asAvatarDid: 'did:vera' }),
    )
    // After the link has been read, the user's own choice wins, even against `pf`.
    await flow.selectAvatar(boris)
    expect(flow.state.value.selectedAvatar).toBe(boris)
  })

  it('reads a personal invite once the user has entered the password of the keys', async () => {
    askForPassword.value = async () => {}
    unlockAnswered.set(true)
    calls.describeInvite.mockResolvedValueOnce(refused('keys-locked'))
    await flow.selectAvatar(boris)
    const reading = flow.startFlow(LINK)
    // Gives the flow time to receive the refusal and start waiting for the keys.
    await sleep()
    // Locked keys are a pause, not an error: the step remains `parsing` while the user is asked.
    expect(flow.state.value).toMatchObject({ step: 'parsing', awaitsKeys: true, error: null })
    // Ends the wait. The invite is then read again and gets the default answer, since the refusal
    // was queued for one call only.
    askForPassword.value = undefined
    await reading
    expect(flow.state.value.awaitsKeys).toBe(false)
    expect(flow.canJoin.value).toBe(true)
  })

  it('clears the previous invite for a new link, and ignores a result that arrives after cancelling', async () => {
    await flow.selectAvatar(boris)
    await flow.startFlow(LINK)
    calls.describeInvite.mockResolvedValue(answered(sealed))
    const next = flow.startFlow(SEALED)
    // Checked before the new link is answered: the old invite has to vanish at once, while the
    // selected identity stays.
    expect(flow.state.value).toMatchObject({
      inviteData: null,
      linkChatName: null,
      selectedAvatar: boris,
    })
    flow.cancelFlow()
    await next
    expect(flow.state.value.step).toBe('idle')
  })
})

it('opens a password-protected invite, and allows another try after a wrong password', async () => {
  calls.describeInvite.mockResolvedValueOnce(answered(sealed))
  await flow.selectAvatar(boris)
  await flow.startFlow(SEALED)
  // No password has been entered yet, so this must not lead to a second call.
  await flow.decryptWithPassword()
  expect(calls.describeInvite).toHaveBeenCalledOnce()

  // A wrong password is recognised by this message, because the code `internal` alone stands for
  // an unreadable link as well.
  calls.describeInvite.mockResolvedValueOnce(refused('internal', 'Invalid password'))
  flow.setPassword('coffee')
  await flow.decryptWithPassword()
  // The step is not `error`, and the password is still wanted, so the user can try again right
  // away.
  const wrong = { step: 'avatar_selection', error: 'Wrong password', needsPassword: true }
  expect(flow.state.value).toMatchObject(wrong)

  flow.setPassword('tea')
  expect(flow.state.value.error).toBeNull()
  await flow.decryptWithPassword()
  await flow.completeJoin()
  // The password is needed a second time for joining, so it has to be kept after the invite was
  // opened.
  const params = { link: SEALED, avatarId: 'boris', password: 'tea' }
  expect(calls.joinByInvite).toHaveBeenCalledWith(params)
  // Once the join is complete, the password is removed from the state.
  expect(flow.state.value).toMatchObject({ step: 'completed', password: '' })
})

// Five characters cannot be whole base64, and `%2` is half an escape. Cutting eight characters off
// real encrypted text leaves complete groups of four, so that damage does not show in the length.
it.each([
  ['inside a group of four characters', async () => 'abcde'],
  ['inside an escaped character', async () => 'abcde%2'],
  [
    'between two groups of four characters',
    async () =>
      (await encryptWithPassword('{"chatId":"tea","chatName":"Tea"}', 'tea')).slice(0, -8),
  ],
])('says that a link is unreadable that was cut %s', async (_, cutLink) => {
  const enc = await cutLink()
  calls.describeInvite.mockResolvedValueOnce(answered(sealed))
  // A plain `+` in a query is read as a space, which would damage the text in another way than the
  // cut.
  await flow.startFlow(`https://kiv.example/join/locked?enc=${enc.replaceAll('+', '%2B')}`)
  // The client gives the same answer as for a wrong password. Passing that on would have the user
  // retry a password that can never work.
  calls.describeInvite.mockResolvedValueOnce(refused('internal', 'Invalid password'))
  flow.setPassword('tea')
  await flow.decryptWithPassword()
  const told = { step: 'error', error: 'This link could not be read', needsPassword: false }
  expect(flow.state.value).toMatchObject(told)
})

describe('completeJoin', () => {
  // Emptied by `vi.resetAllMocks()` before each test, like the client calls.
  const joined = vi.fn()

  // Runs after the outer `beforeEach`, which has just made a new flow, so the hook has to be set
  // again.
  beforeEach(async () => {
    flow.setHooks({ onJoinCompleted: joined })
    await flow.selectAvatar(boris)
    await flow.startFlow(LINK)
  })

  it('completes even if opening the chat and sending the join event fail', async () => {
    // The join itself has succeeded by then, so neither failure may keep the user from the chat.
    calls.connectToChat.mockRejectedValue(new Error('no relay'))
    calls.ensureIntroduced.mockRejectedValue(new Error('locked'))
    await flow.completeJoin()
    expect(calls.ensureIntroduced).toHaveBeenCalledWith(boris, 'tea', { inviterDid: 'did:anna' })
    expect(joined).toHaveBeenCalledWith('tea')
  })

  it('leads to the chat if sending the join event takes long', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    // Never settles, so the chat is reached only if the flow stops waiting for it.
    calls.ensureIntroduced.mockReturnValue(new Promise(() => {}))
    void flow.completeJoin()
    // The flow has a minute of simulated time to go on without the answer.
    await vi.advanceTimersByTimeAsync(60_000)
    expect(joined).toHaveBeenCalledWith('tea')
  })

  it.each([
    ['the join', () => calls.joinByInvite.mockResolvedValue(refused('denied'))],
    [
      'the seat',
      () =>
        calls.ensureIntroduced.mockRejectedValue(
          Object.assign(new Error('отвергнуто'), { code: 'join-denied' }),
        ),
    ],
  ])('shows an error and allows a retry when %s is denied', async (_, refuse) => {
    refuse()
    // The failure reaches the caller too, besides being put into the state.
    await expect(flow.completeJoin()).rejects.toThrow()
    const told = { step: 'error', error: 'The chat rules do not allow this' }
    expect(flow.state.value).toMatchObject(told)
    expect(joined).not.toHaveBeenCalled()
    // Selecting an identity, even the same one, leads out of the error.
    await flow.selectAvatar(boris)
    expect(flow.canJoin.value).toBe(true)
  })

  it('joins without opening the chat if the user leaves the invite meanwhile', async () => {
    calls.joinByInvite.mockImplementation(async () => {
      // Cancels while the join is under way, too late to prevent it.
      flow.cancelFlow()
      return answered({ chatId: 'tea' })
    })
    await flow.completeJoin()
    // The user is a member now and still has to be introduced, but must not be taken to a chat
    // they turned away from.
    expect(calls.ensureIntroduced).toHaveBeenCalledOnce()
    expect(calls.connectToChat).not.toHaveBeenCalled()
    expect(joined).not.toHaveBeenCalled()
  })

  it('does not call onJoinCompleted if another invite was opened in the meantime', async () => {
    const joining = flow.completeJoin()
    // Ignored, because the identity is fixed while a join is running.
    await flow.selectAvatar({ ...boris, name: 'Other' })
    expect(flow.state.value.selectedAvatar).toBe(boris)
    await flow.startFlow(SEALED)
    await joining
    expect(joined).not.toHaveBeenCalled()
    // The end of the earlier join must not mark the new invite as completed. It is `ready` because
    // the default answer asks for no password.
    expect(flow.state.value).toMatchObject({ step: 'ready', inviteUrl: SEALED })
  })
})
