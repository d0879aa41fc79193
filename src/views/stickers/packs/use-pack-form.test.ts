import { effectScope } from 'vue'
import { expect, it, onTestFinished, vi } from 'vitest'
import { usePackForm } from './use-pack-form'

it('makes the browser ask before it closes the page while a pack is being created', async () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.unstubAllGlobals()
  })
  const asks = () => !page.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  const { run } = scope.run(() => usePackForm({ failureKey: 'common.error', logTag: '' }))!
  expect(await run(async () => asks())).toBe(true)
  expect(asks()).toBe(false)
})
