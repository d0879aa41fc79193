/*
 * Checks the viewer's pure rules with plain numbers: zooming and panning, swiping, the text of a
 * size, and the choice of subtitles. Nothing is mounted, so the expected values can be worked out
 * by hand.
 */
import { describe, expect, it } from 'vitest'
import { shallowRef } from 'vue'
import { swipeStep } from './gestures/swipe-rules'
import { usePageTracks } from './tracks/use-page-tracks'
import type { ViewerItem } from './types'
import { viewerSizeText } from './viewer-size-text'
import { clampPan, FITTED, zoomTo } from './zoom/zoom-rules'

const bounds = { picture: { width: 400, height: 200 }, content: { width: 500, height: 600 } }

describe('zoom', () => {
  it('keeps the point under the pointer, and stops at 500 % and 50 %', () => {
    // Without a picture size the pan has no limit, so the bare formula shows.
    const free = { ...bounds, picture: undefined }
    // The point at 30 moves to 60 at double size, so x has to be 30 - 60 = -30. In the same way y
    // is -10 + 20 = 10.
    expect(zoomTo(FITTED, 2, free, { x: 30, y: -10 })).toEqual({ scale: 2, x: -30, y: 10 })
    // A pinch whose fingers move takes the picture along.
    expect(zoomTo(FITTED, 2, free, { x: 30, y: 0 }, { x: 50, y: 0 }).x).toBe(-10)
    expect(zoomTo({ scale: 4.9, x: 0, y: 0 }, 5.15, bounds).scale).toBe(5)
    // 0.1 is raised to 0.5, and at a scale of 1 or less the pan of 90 is dropped.
    expect(zoomTo({ scale: 2, x: 90, y: 0 }, 0.1, bounds)).toEqual({ scale: 0.5, x: 0, y: 0 })
  })

  it('never shows room beside a picture that is larger than the screen', () => {
    // The width allows (400 * 2 - 500) / 2 = 150. The height of 400 fits into 600, so y is
    // centred.
    expect(clampPan({ scale: 2, x: 999, y: -999 }, bounds)).toEqual({ scale: 2, x: 150, y: 0 })
  })
})

it.each([
  ['a slow swipe over 19 % of the width', -95, 400, 0],
  ['one over a fifth', -101, 400, 1],
  ['a flick', 50, 80, -1],
  ['no movement', 0, 0, 0],
])('after %s goes to the right item', (_, travel, elapsedMs, step) => {
  // With a width of 500, 95 pixels are 19 % and 101 are 20.2 %. The flick covers only 10 %, but in
  // 80 ms.
  expect(swipeStep({ travel, elapsedMs, width: 500 })).toBe(step)
})

it.each([
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [3 * 1024 ** 3, '3.0 GB'],
  [5 * 1024 ** 4, '5120.0 GB'],
])('formats %i bytes as %s', (bytes, text) => expect(viewerSizeText(bytes)).toBe(text))

it('shows the subtitles that were picked, even if nothing tells their language', () => {
  const film: ViewerItem = {
    fileId: 'film',
    fileName: 'film.mp4',
    fileSize: 1,
    mime: 'video/mp4',
    kind: 'video',
    info: [{ t: 'user', v: {}, r: [{ k: 'subtitles', id: 'film.srt' }] }],
  }
  const tracks = usePageTracks({ current: shallowRef(film) }, () => undefined)
  expect(tracks.isOn('subtitle')).toBe(false)
  tracks.choose('subtitle', tracks.options('subtitle')[0])
  expect(tracks.wanted('subtitle')?.id).toBe('film.srt')
  tracks.choose('subtitle')
  expect(tracks.isOn('subtitle')).toBe(false)
})
