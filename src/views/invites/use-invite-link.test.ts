/*
 * Runs `useInviteLink` with stubbed dependencies, from the order to the link, its QR code, the
 * clipboard and the toasts. `dialog` returns a state that has already begun, together with lists
 * of what was copied and shown. The last test feeds generated links to `isLinkFor`, which decides
 * whether a link still fits the form.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { type InviteLinkDeps, type InviteOrder, isLinkFor, useInviteLink } from './use-invite-link'

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue()
  return () => void vi.restoreAllMocks()
})

const openLink = (chat: string): InviteOrder => ({ chat, kind: 'open' })

function dialog(calls: Partial<InviteLinkDeps> = {}) {
  const toasts: string[] = []
  const copied: string[] = []
  // Stands in for the translation by cutting the prefix off the key, so toasts can be compared
  // with short keys.
  const invite = useInviteLink((key) => key.replace('invite.', ''), {
    addContactByCard: async () => undefined,
    createInvite: async ({ chat }) => ({ ok: true, value: { url: `link to ${chat}` } }),
    drawCode: async (text) => `code of ${text}`,
    // Records the text and answers `true`, as the new length is above zero.
    copy: async (text) => copied.push(text) > 0,
    notify: (message) => void toasts.push(message),
    ...calls,
  })
  invite.begin()
  return { ...invite, toasts, copied }
}

it('shows the link and its QR code, and shows the "copied" toast only if copying succeeded', async () => {
  const first = dialog()
  await first.generate(openLink('tea'))
  expect(first.link.value).toMatchObject({ url: 'link to tea', qrCode: 'code of link to tea' })
  expect(first.toasts).toEqual(['toast_copied'])

  // Both extras fail here, yet the link itself stays, and no error toast is due.
  const refused = dialog({ copy: async () => false, drawCode: () => Promise.reject(new Error()) })
  await refused.generate(openLink('tea'))
  expect(refused.link.value).toMatchObject({ url: 'link to tea', qrCode: null })
  expect(refused.toasts).toEqual([])
  expect(refused.isBusy.value).toBe(false)
})

it('discards a link that arrives after the dialog was reopened', async () => {
  const answers: (() => void)[] = []
  const invite = dialog({
    createInvite: ({ chat }) =>
      new Promise((answer) =>
        answers.push(() => answer({ ok: true, value: { url: `link to ${chat}` } })),
      ),
  })
  // Left pending on purpose. The dialog is reopened while this request is under way, and `begin`
  // also clears the busy state, without which the second order would be ignored.
  const first = invite.generate(openLink('tea'))
  invite.begin()
  const second = invite.generate(openLink('coffee'))
  answers[0]!()
  await first
  // The late answer of the first run must neither show its link nor end the busy state of the
  // second.
  expect([invite.link.value, invite.isBusy.value]).toEqual([null, true])
  answers[1]!()
  await second
  expect(invite.link.value).toMatchObject({ url: 'link to coffee' })
  expect(invite.copied).toEqual(['link to coffee'])
})

it('adds the owner of a pasted business card to the contacts before it asks for their invite', async () => {
  const steps: string[] = []
  const invite = dialog({
    addContactByCard: async (card) => {
      steps.push(card)
      // A returned text is the reason for a failure; `undefined` means that the contact was added.
      return card === 'damaged card' ? 'The key is damaged' : undefined
    },
    createInvite: async ({ personalFor }) => {
      steps.push(`invite for ${personalFor}`)
      return { ok: true, value: { url: 'link' } }
    },
  })
  for (const card of ['damaged card', 'card'])
    await invite.generate({ chat: 'tea', kind: 'personal', recipient: { did: 'clara', card } })
  // The damaged card ends its run before an invite is requested, so only the second card is
  // followed by one. That the second order runs at all shows that the busy state was cleared after
  // the early return.
  expect(steps).toEqual(['damaged card', 'card', 'invite for clara'])
  expect(invite.toasts).toEqual(['The key is damaged', 'toast_copied'])
})

it('keeps the previous link when generating another one fails', async () => {
  const createInvite = vi.fn<InviteLinkDeps['createInvite']>()
  createInvite.mockResolvedValueOnce({ ok: true, value: { url: 'link' } })
  createInvite.mockResolvedValueOnce({ ok: false, code: 'denied', message: 'no' })
  // This code has a toast of its own, whereas other refusals get the general one.
  createInvite.mockResolvedValueOnce({ ok: false, code: 'unknown-recipient', message: 'no' })
  const invite = dialog({ createInvite })
  for (let time = 0; time < 3; time++) await invite.generate(openLink('tea'))
  expect(invite.link.value).toMatchObject({ url: 'link' })
  expect(invite.toasts).toEqual(['toast_copied', 'toast_failed', 'toast_key_unknown'])
})

it('asks for exactly the kind of link that was chosen, and draws a QR code only for an open one', async () => {
  const createInvite = vi.fn<InviteLinkDeps['createInvite']>()
  createInvite.mockResolvedValue({ ok: true, value: { url: 'link' } })
  // The form keeps what was typed for the other kinds.
  const form = {
    chat: 'tea',
    password: 'lemon',
    recipient: { did: 'did:kiv:boris', name: 'Boris' },
  }
  // Only the field that belongs to the chosen kind may be sent, although the form holds both.
  const sent = { password: { password: 'lemon' }, personal: { personalFor: 'did:kiv:boris' } }
  for (const kind of ['password', 'personal'] as const) {
    const invite = dialog({ createInvite })
    await invite.generate({ ...form, kind, expiresInHours: 2 })
    expect(createInvite.mock.lastCall?.[0]).toMatchObject({ expiresInHours: 2, ...sent[kind] })
    expect(invite.link.value).toMatchObject({ kind, expiresInHours: 2 })
    // The property is absent, not null: null would mean that drawing the code failed.
    expect(invite.link.value).not.toHaveProperty('qrCode')
  }
  await dialog({ createInvite }).generate({ ...form, kind: 'open' })
  // An exact comparison: neither the typed password nor the recipient may go along with an open
  // link.
  expect(createInvite.mock.lastCall).toEqual([{ chat: 'tea' }])
})

it('does not take a link for one of another kind, with another password or for somebody else', async () => {
  const [boris, clara] = [{ did: 'did:kiv:boris' }, { did: 'did:kiv:clara' }]
  // Neighbouring forms differ in one point each, such as `lemon` and `mint`, so a check that
  // ignored the password or the recipient would match two of them.
  const forms: Omit<InviteOrder, 'chat'>[] = [
    { kind: 'open', password: '' },
    { kind: 'password', password: 'lemon' },
    { kind: 'password', password: 'mint' },
    { kind: 'personal', password: '', recipient: boris },
    { kind: 'personal', password: '', recipient: clara },
  ]
  for (const order of forms) {
    const { generate, link } = dialog()
    await generate({ chat: 'tea', ...order })
    // Tries the link against all five forms; only the one that it was generated from may fit.
    expect(forms.filter((form) => isLinkFor(link.value!, form))).toEqual([order])
  }
})
