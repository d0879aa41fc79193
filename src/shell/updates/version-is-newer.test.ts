/*
 * Pins that parts compare as numbers, missing parts count as 0, and malformed versions are never
 * newer.
 */
import { expect, it } from 'vitest'
import { versionIsNewer } from './version-is-newer'

it.each([
  ['4.10.0', '4.9.5', true],
  ['5', '4.9.5', true],
  ['4.9.5', '4.9.5', false],
  ['4.9', '4.9.0', false],
  ['4.9.5', '4.10.0', false],
  ['5.0.x', '4.9.5', false],
  ['5..1', '4.9.5', false],
])('whether %s is newer than %s: %s', (a, b, isNewer) => {
  expect(versionIsNewer(a, b)).toBe(isNewer)
})
