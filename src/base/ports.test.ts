/*
 * Checks a registry with one required function port and one optional port, covering reads before
 * and after partial fills.
 */
import { expect, it } from 'vitest'
import { definePorts, REQUIRED, UnfilledPortError } from './ports'

interface TestPorts {
  clock(): number
  files: { name: string } | null
}

const define = () => definePorts<TestPorts>('test', { clock: REQUIRED, files: null })

it('returns null for an unfilled optional port and throws for a required one', () => {
  const ports = define()
  expect(ports.get().files).toBeNull()
  // The throwing getter for `clock` is not enumerable, so the spread in `fill` skips it and the
  // declaration supplies `REQUIRED` again.
  ports.fill({ files: { name: 'disk' } })
  expect(() => ports.get().clock()).toThrow(UnfilledPortError)
  expect(() => ports.get().clock()).toThrow('The test port "clock" has not been filled')
})

it('keeps earlier ports when more are filled, and shares none with a separate set', () => {
  const ports = define()
  ports.fill({ clock: () => 1 })
  ports.fill({ files: { name: 'disk' } })
  const separate = ports.create({ clock: () => 2 })
  expect([ports.get().clock(), ports.get().files]).toEqual([1, { name: 'disk' }])
  // `create` starts from the declaration, so `files` is null here although the page's set has it.
  expect([separate.clock(), separate.files]).toEqual([2, null])
})
