/*
 * Checks that a FrameRecord over its limit sheds old frames but keeps the newest.
 */
import { expect, test } from 'vitest'
import { readMessage } from './message'
import { FrameRecord } from './record'

test('FrameRecord drops the oldest frames when its size limit is exceeded', () => {
  const record = new FrameRecord(100)
  // Each text is 10 characters long, so the eleventh frame exceeds 100 and dropping stops at 90,
  // which leaves 9 frames.
  for (let n = 0; n < 50; n++) record.add('anna', 'in', readMessage(String(n).padStart(10)))
  const texts = record.frames.map(({ text }) => Number(text))
  expect(texts.at(-1)).toBe(49)
  expect(texts.length).toBeGreaterThanOrEqual(9)
  expect(texts.length).toBeLessThanOrEqual(10)
})
