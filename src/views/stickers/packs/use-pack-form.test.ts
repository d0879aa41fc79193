/*
 * Tests what the pack form does about a page that closes during its work: the browser's question
 * before leaving, and the stored note about pictures not yet sent. Both run in an effect scope,
 * since the form cleans up when its scope is disposed.
 */
import { effectScope } from 'vue'
import { expect, it, onTestFinished, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'
import { usePackForm } from './use-pack-form'

it('makes the browser ask before it closes the page while a pack is being created', async () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.unstubAllGlobals()
  })
  // `dispatchEvent` returns false once a listener has cancelled the event, so true here means that
  // the browser would ask.
  const asks = () => !page.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  const { run } = scope.run(() => usePackForm({ failureKey: 'common.error', logTag: '' }))!
  expect(await run(async () => asks())).toBe(true)
  expect(asks()).toBe(false)
})

it('notes the new pictures for the next page until it could finish the pack itself', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.unstubAllGlobals()
  })
  const note = () => localStorage.getItem(localStorage.key(0) ?? '')
  const { form, add, report, run } = scope.run(() =>
    usePackForm({ failureKey: 'common.error', logTag: '' }),
  )!
  form.name = 'Cats'
  add([new File(['picture'], 'tom.png'), new File(['picture'], 'kitty.png')])
  // The note spans the action only until "publishing" is reported, so both states are checked
  // inside the callback.
  await run(async () => {
    report('uploading', 1, 2)
    expect(JSON.parse(note()!)).toEqual(['tom.png, kitty.png (to "Cats")'])
    report('publishing', 2, 2)
    expect(note()).toBeNull()
  })
})
