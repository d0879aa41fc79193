/*
 * Drives the send dialog's state through picking, leaving a chat, returning, calls, dismissal and
 * page close, without rendering anything. Closing the overlays sets the dialog aside under its
 * chat, while Back or clear dismisses it for good. The watchers run on Vue's next tick, so the
 * expectations that depend on them wait for it.
 */
import { effectScope, nextTick, shallowRef } from 'vue'
import { expect, it, onTestFinished, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'
import { pickedFromFile } from '@/files/describe/picked-file'
import { closeOverlays, closeTopmostOverlay } from '@/shell/navigation/overlays'
import { ComposerDrafts, createComposerDrafts } from '@/stores/drafts'
import { useFileSending } from './use-file-sending'

/**
 * Storage is replaced before the composable runs, and the scope is stopped before the globals
 * return, so no watcher outlives its test.
 */
function openDialog(...facts: Parameters<typeof useFileSending>) {
  const storage = new MemoryStorage()
  vi.stubGlobal('localStorage', storage)
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.unstubAllGlobals()
  })
  return { sending: scope.run(() => useFileSending(...facts))!, storage }
}

it('keeps a note of the picked files until they are sent or dismissed, in case the page closes', async () => {
  const { sending, storage } = openDialog(() => 'tea')
  const notes = () =>
    Array.from({ length: storage.length }, (_, at) => storage.getItem(storage.key(at)!))

  const picked = ['plan.txt', 'map.png'].map((name) => pickedFromFile(new File(['a'], name)))
  const whenSent = sending.add(picked, 'tea')
  await nextTick()
  // Both names share one stored entry, which is replaced when the list changes.
  expect(notes()).toEqual(['["plan.txt","map.png"]'])
  sending.remove(0)
  await nextTick()
  expect(notes()).toEqual(['["map.png"]'])
  // Clearing reports an empty list of sent files, so the promise from add resolves with false.
  sending.clear()
  expect(await whenSent).toBe(false)
  expect(notes()).toEqual([])
})

it('returns the files and caption with their chat if the user was taken elsewhere, but not after Back', async () => {
  const shownChat = shallowRef('tea')
  const isInCall = shallowRef(false)
  const { sending, storage } = openDialog(
    () => shownChat.value,
    () => isInCall.value,
  )
  const pick = (name: string) => [pickedFromFile(new File(['a'], name))]
  // The caption comes first, so [''] means a closed dialog with an empty caption.
  const dialog = () => [
    sending.caption.value,
    ...sending.pending.value.files.map(({ name }) => name),
  ]
  async function show(chat: string): Promise<void> {
    // The chat changes and the dialog is set aside before the same tick, so the watcher sees both
    // changes in one run.
    shownChat.value = chat
    closeOverlays()
    await nextTick()
  }

  const whenTeaSent = sending.add(pick('plan.txt'), 'tea')
  sending.caption.value = 'For the tea'
  await show('map')
  expect(dialog()).toEqual([''])
  // The note still names the file, because files set aside count as unsent.
  expect(storage.getItem(storage.key(0)!)).toBe('["plan.txt"]')

  void sending.add(pick('map.png'), 'map')
  expect(dialog()).toEqual(['', 'map.png'])
  await show('tea')
  expect(dialog()).toEqual(['For the tea', 'plan.txt'])
  // The address has changed, but still shows the chat.
  await show('tea')
  // The shown chat is the same as before, so it is the grown number of unfinished dialogs that
  // triggers the reopening.
  expect(dialog()).toEqual(['For the tea', 'plan.txt'])
  isInCall.value = true
  await show('tea')
  // Taking the files out does not empty the caption, and during a call the same chat does not
  // reopen its dialog.
  expect(dialog()).toEqual(['For the tea'])
  isInCall.value = false
  await nextTick()
  expect(dialog()).toEqual(['For the tea', 'plan.txt'])
  // During a call, the user looks at another chat and comes back.
  isInCall.value = true
  // A change of chat reopens the dialog even during a call.
  await show('map')
  await show('tea')
  expect(dialog()).toEqual(['For the tea', 'plan.txt'])
  const { files, report } = sending.take()
  // The outcome latch is set aside and restored with the files, so the promise from the very first
  // add settles here.
  report(files)
  expect(await whenTeaSent).toBe(true)

  await show('map')
  expect(dialog()).toEqual(['', 'map.png'])
  closeTopmostOverlay()
  await show('tea')
  await show('map')
  // Back dismissed the dialog of this chat, so nothing was set aside to return.
  expect(dialog()).toEqual([''])
})

it("returns the caption as the chat's draft if the dialog is dismissed or the page closes, but not once it is sent", async () => {
  // With no shown chat, a dialog that is set aside is never resumed by the watcher.
  const { sending } = openDialog(() => undefined)
  async function write(chat: string, caption: string): Promise<void> {
    void sending.add([pickedFromFile(new File(['a'], 'plan.txt'))], chat)
    sending.caption.value = caption
    await nextTick()
  }
  const otherTab = createComposerDrafts()
  const draftsThere = async () => {
    for (const chat of ['sent', 'left', 'open']) otherTab.entry(chat)
    await new Promise((done) => setTimeout(done))
    return ['sent', 'left', 'open'].map(otherTab.draft)
  }

  await write('dismissed', 'First')
  sending.clear()
  await write('dismissed', 'Second')
  sending.clear()
  // The second caption is dropped, because the draft already has a text.
  expect(ComposerDrafts.draft('dismissed')).toBe('First')
  await write('emptied', 'Third')
  // Removing the last file is the same as dismissing the dialog.
  sending.remove(0)
  expect(ComposerDrafts.draft('emptied')).toBe('Third')

  await write('sent', 'Sent')
  sending.take()
  await write('left', 'Left')
  closeOverlays()
  await write('open', 'Open')
  // Captions are kept as the user types, but the second drafts store sees them only after the
  // first one is reset.
  expect(await draftsThere()).toEqual(['', '', ''])
  // The page closes.
  ComposerDrafts.reset()
  expect(await draftsThere()).toEqual(['', 'Left', 'Open'])
})
