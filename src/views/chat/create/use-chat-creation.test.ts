/*
 * Checks the way from a filled-in form to a new chat: first the slug helpers and the order of the
 * blockers, then useChatCreation with mocks for everything it calls. Each test of the latter makes
 * its own form with fresh(), while the mocks and the list of created ids are shared. Failures are
 * queued for one call at a time, so the next submit of the same form meets the normal answer
 * again.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { CommandAnswer, NewChat, PoolEntry } from '@/client/contract/types'
import { i18n } from '@/locales'
import '@/locales/on-demand'
import { randomSlug } from '@/protocol/events/random-slug'
import { isPackChatTitle } from '@/stickers/pack-chats'
import { UnknownRecipientError } from '@/stores/knocks/direct-chat-invite'
import { type ChatCreationDeps, useChatCreation } from './use-chat-creation'
import { createChatBlocker } from './create-chat-form'
import { normalizeSlug, validateSlug } from './slug'

/**
 * The slug differs from the id, so the expectations show which of the two is sent.
 */
const pool = (id: string, kind: PoolEntry['kind'] = 'regular'): PoolEntry => ({
  id,
  slug: `${id}-slug`,
  name: id,
  serverUrl: 'wss://relay',
  kind,
})

describe('chat slug', () => {
  it('randomSlug returns 32 lowercase letters and digits', () =>
    expect(randomSlug()).toMatch(/^[a-z0-9]{32}$/))

  // Invalid characters go before hyphens are merged: '-чай-' first becomes '--' and then '-'. The
  // cut to 32 characters comes last.
  it.each([
    ['Tea Party_2', 'teaparty2'],
    ['a--b---c', 'a-b-c'],
    ['-чай-', '-'],
    ['-tea-', '-tea-'],
    ['x'.repeat(40), 'x'.repeat(32)],
  ])('normalizeSlug turns "%s" into "%s"', (typed, slug) => expect(normalizeSlug(typed)).toBe(slug))

  // The edges are checked before the characters. A double hyphen is valid here, although
  // normalizeSlug would merge it while the user types.
  it.each([
    ['', 'Slug is required'],
    ['x'.repeat(33), 'Slug must be 32 characters or less'],
    ['-tea', 'Slug cannot start or end with hyphen'],
    ['tea-', 'Slug cannot start or end with hyphen'],
    ['Tea', 'Only lowercase letters, numbers, and hyphens allowed'],
    ['tea--2', undefined],
  ])('validateSlug("%s") returns %s', (slug, error) => expect(validateSlug(slug)).toBe(error))
})

it('createChatBlocker returns the first missing or invalid field', () => {
  const complete = { name: 'Tea', slug: 'tea', slugError: '', poolId: 'a', poolCount: 1 }
  // Listed from the last check to the first. The Hangul filler U+3164 looks blank, but trim()
  // would keep it, so the name needs the check for visible text.
  const missing = [
    ['bad-slug', { slugError: 'no' }],
    ['no-slug', { slug: '' }],
    ['no-name', { name: ' \u3164' }],
    ['no-name', { name: '  ' }],
    ['pool-not-picked', { poolId: '' }],
    ['no-pools', { poolCount: 0 }],
  ] as const
  expect(createChatBlocker(complete)).toBeUndefined()
  let form = complete
  // The gaps add up, so each round shows that the new blocker is reported ahead of all the earlier
  // ones, which are still there.
  for (const [blocker, gap] of missing) {
    form = { ...form, ...gap }
    expect(createChatBlocker(form)).toBe(blocker)
  }
})

describe('useChatCreation', () => {
  const created: string[] = []
  const createChat = vi.fn<(chat: NewChat) => Promise<CommandAnswer<{ chatId: string }>>>()
  const addContactByCard = vi.fn<ChatCreationDeps['addContactByCard']>()
  const writeTo = vi.fn<ChatCreationDeps['writeTo']>()
  const pickPicture = vi.fn<() => Promise<string | undefined>>()
  const isShown = vi.fn<() => boolean>()
  const onInvited = vi.fn<ChatCreationDeps['onInvited']>()
  const onUnseenError = vi.fn<(message: string) => void>()
  const fresh = () =>
    useChatCreation({
      t: i18n.global.t,
      // The vault stands first on purpose: chats for which no pool was picked are still expected
      // in 'a-slug'.
      pools: () => [pool('vault', 'vault'), pool('a'), pool('b')],
      creator: () => 'anna',
      createChat,
      addContactByCard,
      writeTo,
      onInvited,
      pickPicture,
      onCreated: (chatId) => created.push(chatId),
      isShown,
      onUnseenError,
    })

  // Resetting also drops answers that a test has queued but not used. The mocks not named here
  // keep their calls and queued answers from one test to the next.
  beforeEach(() => {
    created.length = 0
    isShown.mockReset().mockReturnValue(true)
    onUnseenError.mockReset()
    onInvited.mockReset()
    createChat.mockReset().mockResolvedValue({ ok: true, value: { chatId: 'a:tea:1' } })
  })

  it('writes to the typed DID rather than to the contact that was chosen before', async () => {
    const { form, blocker, error, chooseType, chooseContact, typeDid, submit } = fresh()
    chooseType('direct')
    expect(blocker.value).toBe('no-recipient')
    chooseContact('did:boris', 'Boris')
    typeDid(' did:vera ')
    form.note = ' Hello '
    // This error gets a hint about the DID instead of the general failure text, and the form can
    // be sent again afterwards.
    writeTo.mockRejectedValueOnce(new UnknownRecipientError())
    await submit()
    expect(error.value).toBe(i18n.global.t('invite.recipient_did_hint'))
    writeTo.mockResolvedValueOnce({ chatId: 'a:direct:1', delivered: true })
    await Promise.all([submit(), submit()])
    const order = { targetDid: 'did:vera', targetName: 'did:vera', note: 'Hello' }
    const where = { poolSlug: 'a-slug', creatorAvatarId: 'anna' }
    // The first call is the refused attempt. One entry remains although submit ran twice at once.
    // beforeEach does not reset writeTo, so this count needs the test to be the first one that
    // writes.
    expect(writeTo.mock.calls.slice(1)).toEqual([[{ ...order, ...where }]])
    expect(created).toEqual(['a:direct:1'])
  })

  it('adds the owner of a pasted business card to the contacts before it writes to her', async () => {
    const { error, recipient, chooseType, typeDid, submit } = fresh()
    // The name and the DID stand on lines of their own. The DID becomes the recipient, and the
    // name is sent as targetName.
    const card = `Vera\ndid:kiv:vera\nMFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAE${'a'.repeat(86)}==`
    chooseType('direct')
    typeDid(card)
    expect(recipient.value).toBe('did:kiv:vera')
    writeTo.mockReset().mockResolvedValue({ chatId: 'a:direct:2', delivered: true })
    // A resolved text is an error message and stops the submit before anything is written. The
    // second submit gets undefined, which counts as success.
    addContactByCard.mockResolvedValueOnce('Not hers')
    await submit()
    expect([error.value, writeTo.mock.calls]).toEqual(['Not hers', []])
    await submit()
    // The card is handed over again at the second attempt, because the first one did not add the
    // contact.
    expect(addContactByCard.mock.calls).toEqual([[card], [card]])
    const order = { targetDid: 'did:kiv:vera', targetName: 'Vera' }
    expect(writeTo).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(order))
  })

  it.each([true, false])(
    'tells whether the form was open when the invite had been sent: %j',
    async (isOpen) => {
      const { chooseType, typeDid, submit } = fresh()
      chooseType('direct')
      typeDid('did:vera')
      const outcome = { chatId: 'a:direct:1', delivered: false, inviteUrl: 'https://kiv/invite' }
      // The form is open when submit begins and may close only while the invite is being sent, so
      // the expected value shows that isShown is asked afterwards.
      writeTo.mockImplementationOnce(async () => {
        isShown.mockReturnValue(isOpen)
        return outcome
      })
      await submit()
      expect(onInvited).toHaveBeenCalledExactlyOnceWith(outcome, isOpen)
    },
  )

  it('creates one chat from the form values even when submitted twice', async () => {
    const { form, typeName, typeSlug, submit } = fresh()
    typeName('  Tea ')
    typeSlug('Tea')
    form.pickedPool = 'b'
    // The second submit begins while the first is still waiting, and must not send another
    // command.
    await Promise.all([submit(), submit()])
    // The form is still there while it closes.
    await submit()
    expect(createChat.mock.calls).toEqual([
      [
        {
          name: 'Tea',
          type: 'group',
          poolSlug: 'b-slug',
          encryptionMode: 'basic',
          inviteMode: 'open',
          creatorAvatarId: 'anna',
          slug: 'tea',
        },
      ],
    ])
    expect(created).toEqual(['a:tea:1'])
  })

  // Of these rows, only the enhanced mode closes the invites. Both kinds of channel keep them
  // open.
  it.each([
    ['group', 'enhanced', 'closed'],
    ['channel', 'basic', 'open'],
    ['channel', 'none', 'open'],
  ] as const)(
    'creates a %s with encryption "%s" and %s invites',
    async (type, mode, inviteMode) => {
      const { form, chooseType, typeName, submit } = fresh()
      typeName('Tea')
      chooseType(type)
      // Set after the type, because choosing a type can change the mode.
      form.encryptionMode = mode
      await submit()
      expect(createChat.mock.lastCall?.[0]).toMatchObject({
        type,
        encryptionMode: mode,
        inviteMode,
      })
    },
  )

  it('keeps a typed name from marking the chat as a sticker pack', async () => {
    const { form, submit } = fresh()
    form.name = 'SP: News'
    await submit()
    const [{ name }] = createChat.mock.calls[0]!
    // The space after the colon becomes a no-break space. The name looks the same to people, but
    // is not taken for the title of a sticker pack.
    expect(name).toBe('SP:\u00a0News')
    expect(isPackChatTitle(name)).toBe(false)
  })

  it('turns encryption back on when a public channel is changed into a group', () => {
    const { form, chooseType } = fresh()
    chooseType('channel')
    // The mode 'none' is offered for channels only, so a group that kept it would be unencrypted
    // without the user having a choice that shows it.
    form.encryptionMode = 'none'
    chooseType('group')
    expect(form.encryptionMode).toBe('basic')
  })

  it('keeps the previous picture and shows an error when a file is no picture', async () => {
    const creation = fresh()
    // The first pick succeeds and the second one fails, so the avatar sent at the end has to come
    // from the first.
    pickPicture.mockResolvedValueOnce('data:a').mockRejectedValueOnce(new Error('no picture'))
    await creation.pickPicture()
    await creation.pickPicture()
    expect(creation.error.value).toBe('Could not process the image')
    creation.typeName('Tea')
    await creation.submit()
    expect(createChat.mock.lastCall?.[0].avatar).toBe('data:a')
  })

  it('keeps the form after a failure and shows the error until the name changes', async () => {
    const { form, error, typeName, submit } = fresh()
    typeName('Tea')
    // Remembered before the failure, to show that a retry uses the same slug and not a new one.
    const { slug } = form
    // An answer that is not ok is put into words by its code, here 'timeout'. The rejection
    // further down has no such code and gets the general text.
    createChat.mockResolvedValueOnce({ ok: false, code: 'timeout', message: 'x' })
    await submit()
    expect([error.value, form.name, form.slug]).toEqual([
      'No answer in time — try again',
      'Tea',
      slug,
    ])
    createChat.mockRejectedValueOnce(new Error('gone'))
    await submit()
    expect(error.value).toBe('Failed to create chat. Please try again.')
    typeName('Tea 2')
    expect(error.value).toBe('')
    await submit()
    // Of three submits, two failed, so a single id has been reported.
    expect(created).toHaveLength(1)
  })

  it('ignores a pending result after the form was reopened', async () => {
    const { form, error, isBusy, begin, typeName, submit } = fresh()
    typeName('Tea')
    createChat.mockResolvedValueOnce({ ok: false, code: 'internal', message: 'x' })
    const sent = submit()
    // Reopens the form while the command is still under way. Its failure belongs to the form
    // before, so it must neither show an error nor leave the new form busy.
    begin()
    typeName('Coffee')
    await sent
    expect([form.name, error.value, isBusy.value]).toEqual(['Coffee', '', false])
  })

  it.each(['group', 'direct'] as const)(
    'tells the user that a %s chat was not created after they have closed the form',
    async (type) => {
      const { chooseType, typeName, typeDid, submit } = fresh()
      chooseType(type)
      typeName('Tea')
      if (type === 'direct') typeDid('did:vera')
      // Both ways are made to fail, since a group is created through createChat and a direct chat
      // through writeTo.
      createChat.mockRejectedValueOnce(new Error('gone'))
      writeTo.mockRejectedValueOnce(new Error('gone'))
      isShown.mockReturnValue(false)
      await submit()
      // With the form closed, its own error text would go unnoticed, so the message is handed to
      // the callback, and only once.
      expect(onUnseenError.mock.calls).toEqual([['Failed to create chat. Please try again.']])
    },
  )
})
