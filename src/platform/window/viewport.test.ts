/*
 * Drives the viewport watcher and the external link opener with plain fake objects, so no browser
 * window is needed. The watcher runs against a map that records CSS variables. The opener's answer
 * is compared with the addresses it passed on.
 */
import { expect, it } from 'vitest'
import { openExternalUrl } from '../native/open-external-url'
import { watchViewportInsets } from './viewport'

it('sets the keyboard inset for an on-screen keyboard, but not for browser toolbars', () => {
  const set = new Map<string, string>()
  // A real event target, so that dispatching a resize reaches the watcher's own listener.
  const viewport = Object.assign(new EventTarget(), { height: 681, offsetTop: 0.4 })
  const style = {
    setProperty: (name: string, value: string) => void set.set(name, value),
    removeProperty: (name: string) => void set.delete(name),
  }
  const document = { documentElement: { style } }
  const page = { innerHeight: 800, visualViewport: viewport, document }
  const stop = watchViewportInsets(page as unknown as Window) // only the fields that are read
  expect(set.get('--kiv-keyboard-inset')).toBe('0px')
  // Before, 800 - 681.4 = 118.6 is below the limit of 120 and gives 0px. Now 800 - 679.6 = 120.4
  // reaches it and is rounded to 120px.
  viewport.height = 679.2
  viewport.dispatchEvent(new Event('resize'))
  expect(Object.fromEntries(set)).toEqual({
    '--kiv-keyboard-inset': '120px',
    '--kiv-viewport-height': '679px',
    '--kiv-viewport-offset': '0px',
  })
  stop()
  // A listener left behind would set the variables again here.
  viewport.dispatchEvent(new Event('resize'))
  expect(set.size).toBe(0)
})

it.each<[string, string, boolean, Error | undefined]>([
  ['refused', '', false, undefined],
  ['tab', 'https://a.example/', false, undefined],
  ['native', 'https://a.example/', true, undefined],
  ['refused', 'https://a.example/', true, new Error('No browser')],
])('openExternalUrl returns "%s"', async (answer, url, isNative, failure) => {
  const opened: string[] = []
  const openNative = async (address: string) => {
    if (failure) throw failure
    opened.push(address)
  }
  const opener = { isNative, openNative, openTab: (address: string) => void opened.push(address) }
  expect(await openExternalUrl(url, opener)).toBe(answer)
  expect(opened).toEqual(answer === 'refused' ? [] : [url])
})
