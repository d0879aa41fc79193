/*
 * Pins which translation key and values are chosen for zero, one, two and three active members.
 */
import { expect, test } from 'vitest'
import type { ActivityKind } from '@/chat/signals/activity'
import { activityText } from './activity-text'

test('activityText describes one, two or many active members', () => {
  // The stub translator joins key, named values in insertion order and plural, so an omitted
  // plural shows as 0.
  const line = (...people: [name: string, kind: ActivityKind][]) =>
    activityText(
      people.map(([senderName, activity]) => ({ senderName, activity })),
      (key, named, plural = 0) => [key, ...Object.values(named), plural].join(' '),
    )
  expect(line()).toBe('')
  expect(line(['A', 'note'])).toBe('activity.note_one A 0')
  expect(line(['A', 'typing'], ['B', 'typing'])).toBe('activity.typing_two A B 0')
  expect(line(['A', 'typing'], ['B', 'note'])).toBe('activity.active_two A B 0')
  expect(line(['A', 'typing'], ['B', 'note'], ['C', 'note'])).toBe('activity.active_many A 2 2')
})
