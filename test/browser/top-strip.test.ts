/*
 * Registers two real elements as top strips and checks that the custom property on the root
 * element follows their combined height as strips are closed or resized.
 */
import { expect, it } from 'vitest'
import { registerTopStrip } from '@/platform/window/top-strip'

it('keeps the height of the top strips up to date, with the padding that one of them gains', async () => {
  const strips = [40.4, 30.4].map((height) => {
    const strip = document.body.appendChild(document.createElement('div'))
    strip.style.height = `${height}px`
    return { strip, unregister: registerTopStrip(strip) }
  })
  const published = () => document.documentElement.style.getPropertyValue('--kiv-top-strip')
  // The sum is rounded, not each height: 40.4 + 30.4 = 70.8 gives 71.
  expect(published()).toBe('71px')

  strips[0]!.unregister()
  expect(published()).toBe('30px')
  // The notch lies above the topmost strip, which changes when another one is closed.
  strips[1]!.strip.style.paddingTop = '20px'
  // Nothing reports the new padding, so the change is polled for.
  await expect.poll(published).toBe('50px')
  strips[1]!.unregister()
  expect(published()).toBe('')
})
