/*
 * Runs `sendRecording` with the file part of the store working over a fake contract, while the
 * toast and the other store members are mocked. Each test first sets how the contract answers
 * `file.send`. The first one then pushes `sending` states to take the upload from encrypting to
 * done.
 */
import { expect, test, vi } from 'vitest'
import { fakeContract } from '@test/support/fakes/contract'
import { until } from '@test/support/until'
import { showOutcome } from '@/shell/dialogs/toast'
import { setUpFiles } from '@/stores/chat/files'
import { sendRecording } from './send-recording'

vi.mock('@/shell/dialogs/toast', () => ({ showOutcome: vi.fn() }))
const contract = fakeContract()
// Vitest hoists this call above `contract`, so the factory may read that constant only inside
// `useChatStore`, which runs later.
vi.mock('@/stores/chat', () => ({
  useChatStore: () => ({
    allChats: [],
    rowOf: (id: string) => ({ isRemoved: id === 'lost' }),
    ...setUpFiles({ contract: contract.client, openChatId: () => undefined }),
  }),
}))

const sound = { blob: new Blob(['1']), mimeType: 'audio/webm', duration: 1 }
const film = { ...sound, width: 1, height: 1, shape: { name: 'circle', path: '' } }

test.each([
  ['voice message', { ...sound, waveform: [1] }],
  ['video note', film],
])('tells that a %s has been accepted before it has been sent', async (_, recording) => {
  const row = { id: 'file', chatId: 'tea', name: 'recording', size: 1, bytesSealed: 0 }
  contract.answer('file.send', () => ({ fileIds: ['file'] }))
  contract.push('sending', { chatId: 'tea', sending: [{ ...row, phase: 'encrypting' }] })
  const onTaken = vi.fn<() => void>()
  const onSent = vi.fn<(isSent: boolean) => void>()
  const sending = sendRecording(recording, { id: 'tea', title: 'Tea' }, onTaken).then(onSent)
  await until(() => expect(onTaken).toHaveBeenCalledOnce())
  // Acceptance alone must leave the promise pending until the `done` phase is pushed.
  expect(onSent).not.toHaveBeenCalled()

  contract.push('sending', { chatId: 'tea', sending: [{ ...row, phase: 'done' }] })
  await sending
  expect(onSent).toHaveBeenCalledWith(true)
})

test.each([
  ['may be tried again', 'tea', false],
  ['is given up if the user was removed from the chat', 'lost', true],
])('a refused recording %s', async (_, id, isSettled) => {
  contract.refuse('file.send', 'denied')
  // With `denied`, the result comes from `isRemoved` of the chat's row: false for `tea`, true for
  // `lost`.
  expect(await sendRecording({ ...sound, waveform: [1] }, { id, title: '' }, () => {})).toBe(
    isSettled,
  )
  expect(showOutcome).toHaveBeenLastCalledWith('danger', expect.any(String))
})
