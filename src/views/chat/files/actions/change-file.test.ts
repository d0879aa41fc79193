/*
 * Runs `attachPart` with the file picker, the toast and the chat store replaced, but with the real
 * confirm dialog queue. Each test puts a file into the shared `picked`, starts the call without
 * awaiting it, answers the language question once it is on screen, and then awaits the end.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import type { FileRecord } from '@/stores/files/file-record'
import { attachPart } from './change-file'
import { toast } from './file-toasts'

/**
 * Mock factories run before the module's own constants exist, so the shared objects must be
 * hoisted. Tests replace `file` inside the object, which the picker reads anew at each call.
 */
const picked = vi.hoisted(() => ({ file: new File([], '') }))
const attachPartTo = vi.hoisted(() => vi.fn(async () => ({ ok: true, value: {} })))
vi.mock('./file-toasts', async (original) => ({ ...(await original<object>()), toast: vi.fn() }))
vi.mock('@/media/pick-file', () => ({ pickFile: async () => picked.file }))
vi.mock('@/stores/chat', () => ({ useChatStore: () => ({ attachPartTo }) }))

it.each([
  ['film.en.srt', '', 'subtitles', 'Subtitles attached'],
  ['film.en.mp3', 'audio/mpeg', 'audio', 'Audio track attached'],
  // Systems do not know the type of every audio file.
  ['film.en.wv', '', 'audio', 'Audio track attached'],
])('attaches %s of type "%s" as %s', async (name, type, kind, told) => {
  picked.file = new File(['tea'], name, { type })
  const attached = attachPart({ id: 'film', chatId: 'tea', name: 'film.mp4' } as FileRecord)
  // Awaiting `attached` before the dialog is answered would hang, because the call is waiting for
  // that answer.
  await vi.waitFor(() => expect(confirmDialog.currentDialog.value).not.toBeNull())
  confirmDialog.handleDismiss({ role: 'confirm', data: { lang: 'en' } })
  await attached
  const part = { kind, lang: 'en' }
  expect(attachPartTo).toHaveBeenLastCalledWith('tea', 'film', expect.anything(), part)
  expect(toast).toHaveBeenLastCalledWith(told, 2000, 'success')
})

it('keeps a note of a track that is being attached, and makes the browser ask before it closes the page', async () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  // `dispatchEvent` returns false once a listener prevents the default, so true here means the
  // browser would ask. With empty storage the second item is the length, 0.
  const state = () => [
    !page.dispatchEvent(new Event('beforeunload', { cancelable: true })),
    localStorage.length && localStorage.getItem(localStorage.key(0)!),
  ]
  const during = vi.fn<(state: unknown[]) => void>()
  // The state is read inside the store call because the note and the listener are gone once it
  // settles.
  attachPartTo.mockImplementationOnce(async () => {
    during(state())
    return { ok: true, value: {} }
  })
  picked.file = new File(['tea'], 'film.en.mp3', { type: 'audio/mpeg' })
  const attached = attachPart({ id: 'film', chatId: 'tea', name: 'film.mp4' } as FileRecord)
  await vi.waitFor(() => expect(confirmDialog.currentDialog.value).not.toBeNull())
  confirmDialog.handleDismiss({ role: 'confirm', data: { lang: 'en' } })
  await attached
  expect(during).toHaveBeenCalledExactlyOnceWith([true, '["film.en.mp3"]'])
  expect(state()).toEqual([false, 0])
})
