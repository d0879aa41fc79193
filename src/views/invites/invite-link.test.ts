/*
 * Runs the link state of the invite dialog with stubbed calls and looks at the shown link, the
 * copied texts and the messages. `dialog` builds a fresh state for each use and begins its first
 * run, and a test replaces just the calls that it is about.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { type InviteCalls, useInviteLink } from './invite-link'

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue()
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return () => void vi.restoreAllMocks()
})

function dialog(calls: Partial<InviteCalls> = {}) {
  const told: string[] = []
  const copied: string[] = []
  const invite = useInviteLink((key) => key.replace('invite.', ''), {
    createInvite: async ({ chat }) => ({ ok: true, value: { url: `link to ${chat}` } }),
    drawCode: async (text) => `code of ${text}`,
    // `push` returns the new length, so this records the text and answers `true`.
    copy: async (text) => copied.push(text) > 0,
    tell: (message) => void told.push(message),
    ...calls,
  })
  invite.begin()
  return { ...invite, told, copied }
}

it('shows a link with its code, and says that it was copied only when it was', async () => {
  const first = dialog()
  await first.generate('tea')
  expect(first.link.value).toMatchObject({ url: 'link to tea', qrCode: 'code of link to tea' })
  expect(first.told).toEqual(['toast_copied'])

  // A failed drawing must neither hide the link nor count as a failed invite, so no message is
  // expected.
  const refused = dialog({ copy: async () => false, drawCode: () => Promise.reject(new Error()) })
  await refused.generate('tea')
  expect(refused.link.value).toMatchObject({ url: 'link to tea', qrCode: null })
  expect(refused.told).toEqual([])
  expect(refused.isBusy.value).toBe(false)
})

it('drops the link of a chat whose dialog was closed meanwhile', async () => {
  const answers: (() => void)[] = []
  const invite = dialog({
    createInvite: ({ chat }) =>
      new Promise((answer) =>
        answers.push(() => answer({ ok: true, value: { url: `link to ${chat}` } })),
      ),
  })
  // Not awaited: the request is already in `answers` when `begin` starts the next run.
  const first = invite.generate('tea')
  invite.begin()
  const second = invite.generate('coffee')
  answers[0]!()
  await first
  // The busy state now belongs to the second run, and the end of the first must not clear it.
  expect([invite.link.value, invite.isBusy.value]).toEqual([null, true])
  answers[1]!()
  await second
  expect(invite.link.value).toMatchObject({ url: 'link to coffee' })
  expect(invite.copied).toEqual(['link to coffee'])
})

it('keeps the earlier link when a further one is refused', async () => {
  const createInvite = vi.fn<InviteCalls['createInvite']>()
  createInvite.mockResolvedValueOnce({ ok: true, value: { url: 'link' } })
  createInvite.mockResolvedValueOnce({ ok: false, code: 'denied', message: 'no' })
  const invite = dialog({ createInvite })
  await invite.generate('tea')
  await invite.generate('tea')
  expect(invite.link.value).toMatchObject({ url: 'link' })
  expect(invite.told).toEqual(['toast_copied', 'toast_failed'])
})
