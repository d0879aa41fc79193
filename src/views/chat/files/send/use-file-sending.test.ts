import { effectScope, nextTick } from 'vue'
import { expect, it, onTestFinished, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'
import { pickedFromFile } from '@/files/describe/picked-file'
import { useFileSending } from './use-file-sending'

it('keeps a note of the picked files until they are sent or dismissed, in case the page closes', async () => {
  const storage = new MemoryStorage()
  vi.stubGlobal('localStorage', storage)
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.unstubAllGlobals()
  })
  const sending = scope.run(useFileSending)!
  const notes = () =>
    Array.from({ length: storage.length }, (_, at) => storage.getItem(storage.key(at)!))

  const picked = ['plan.txt', 'map.png'].map((name) => pickedFromFile(new File(['a'], name)))
  const whenSent = sending.add(picked, 'tea')
  await nextTick()
  expect(notes()).toEqual(['["plan.txt","map.png"]'])
  sending.remove(0)
  await nextTick()
  expect(notes()).toEqual(['["map.png"]'])
  sending.clear()
  expect(await whenSent).toBe(false)
  expect(notes()).toEqual([])
})
