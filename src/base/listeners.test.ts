/*
 * Checks that listeners stay independent of each other: one may throw, or change the list in the
 * middle of an emit, without disturbing the rest. The keyed variant must also forget keys that
 * have no listeners.
 */
import { expect, it, vi } from 'vitest'
import { KeyedListeners, Listeners } from './listeners'

it('logs a listener that throws and still calls the others', () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  const listeners = new Listeners<[number]>('[Test] failed:')
  const next = vi.fn()
  listeners.add(() => {
    throw new Error('broken')
  })
  listeners.add(next)
  listeners.emit(7)
  expect(next).toHaveBeenCalledExactlyOnceWith(7)
  expect(logged).toHaveBeenCalledExactlyOnceWith('[Test] failed:', new Error('broken'))
})

it('calls neither a listener added during an emit nor one removed during it', () => {
  const listeners = new Listeners('')
  const [added, removed] = [vi.fn(), vi.fn()]
  listeners.add(() => {
    listeners.add(added)
    // `remove` is declared below, but this body runs only at the first emit, when it is already
    // set.
    remove()
  })
  const remove = listeners.add(removed)
  listeners.emit()
  expect(added).not.toHaveBeenCalled()
  listeners.emit()
  expect(added).toHaveBeenCalledOnce()
  expect(removed).not.toHaveBeenCalled()
})

it('drops a key with its last listener, and ignores a repeated removal', () => {
  const listeners = new KeyedListeners('')
  const listener = vi.fn()
  const remove = listeners.add('a', listener)
  remove()
  expect(listeners.has('a')).toBe(false)
  listeners.add('a', listener)
  // The old removal function must not take away the same listener added again under the same key.
  remove()
  listeners.emit('a')
  listeners.emit('b')
  expect(listener).toHaveBeenCalledOnce()
})
