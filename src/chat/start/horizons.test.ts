/*
 * Checks how retention rules become a history cutoff, and how the rules follow the chats table.
 * Rules are fed in directly, by a full refresh and by the table watcher, and each time the cutoff
 * is read back.
 */
import { expect, it } from 'vitest'
import { testClient } from '@test/support/relay/relay-client'
import type { ChatRow, RetentionRule } from '@/storage/schema'
import { ChatHorizons } from './horizons'
import { until } from '@test/support/until'

const DAY = 86_400_000
const NOW = Date.UTC(2024, 5, 1)

// A rule without `horizonDays`, or one that keeps everything forever, gives no cutoff. Otherwise
// the longer period wins: 30 and 90 give 90, 120 and 90 give 120.
it.each<[RetentionRule | undefined, days: number]>([
  [undefined, 0],
  [{ forever: true, horizonDays: 90 }, 0],
  [{ days: 30 }, 0],
  [{ days: 30, horizonDays: 90 }, 90],
  [{ days: 120, horizonDays: 90 }, 120],
])('computes the history cutoff for retention rule %o', (rule, days) => {
  const horizons = new ChatHorizons()
  horizons.updateRetentionMap(new Map([['tea', rule]]))
  expect(horizons.historyHorizonOf('tea', NOW)).toBe(days && NOW - days * DAY)
})

it('reports whether retention rules changed and tracks updates to chat rows', async () => {
  const { db } = testClient()
  const horizons = new ChatHorizons()
  const rules = new Map([['tea', { horizonDays: 1 }]])
  const update = () => horizons.updateRetentionMap(rules)
  // The second call passes equal rules, so it reports no change.
  expect([update(), update()]).toEqual([true, false])

  const chat = (id: string) => ({ id, name: '', createdAt: new Date() }) as ChatRow
  await db.chats.bulkAdd([chat('tea'), { ...chat('old'), retention: { horizonDays: 2 } }])
  await horizons.refreshChatHorizons(db)
  const daysOf = (id: string) =>
    horizons.historyHorizonOf(id, NOW) && (NOW - horizons.historyHorizonOf(id, NOW)) / DAY
  // The row of 'tea' has no retention, so the refresh drops the rule set earlier.
  expect([daysOf('tea'), daysOf('old')]).toEqual([0, 2])
  const stop = horizons.watchChatHorizons(db)
  await db.chats.update('tea', { retention: { horizonDays: 3 } })
  await until(() => expect([daysOf('tea'), daysOf('old')]).toEqual([3, 2]))
  await db.chats.delete('old')
  await until(() => expect(daysOf('old')).toBe(0))
  stop()
})
