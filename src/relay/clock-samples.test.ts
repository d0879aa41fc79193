/*
 * Connects one client to two relays, one of them with a shifted clock, and checks how far each
 * relay's ping replies move the order keys of chats. Each step changes the shift, asks for new
 * replies through `refreshPresence` and polls until the new lead shows.
 */
import { expect, it, vi } from 'vitest'
import { addressFor, testClient, testPool, testRelay } from '@test/support/relay/relay-client'
import { nowMicroseconds } from '@/protocol/time'
import { clockOffsets, orderKeyNow } from '@/storage/messages/relay-clock'

const HOUR = 3_600_000_000

it('lets a relay set the clock of its own chats only, by answers to our pings, and by a day at most', async () => {
  // The offsets are shared module state, so samples left by other tests have to go first.
  clockOffsets.reset()
  const honest = await testRelay()
  const other = await testRelay({ pools: [{ slug: 'other', key: 'k' }] })
  other.set({ clockShift: HOUR })
  const { router } = testClient()
  // The other relay's pool is named like the honest one's chats.
  const pools = [
    await testPool(addressFor(honest, 'anna')),
    await testPool(addressFor(other, 'anna'), { slug: 'other', key: 'k' }, { name: 'dev' }),
  ]
  for (const pool of pools) {
    router.registerPool(pool)
    await router.connectToServer(pool.serverUrl, [pool.id])
  }
  /** Returns how many hours a chat's clock is ahead of ours. */
  const lead = (chat: string) => Math.floor((orderKeyNow(chat) - nowMicroseconds()) / HOUR + 0.5)
  await expect.poll(() => lead('other:tea')).toBe(1)
  // `chatPrefixes` leaves out the name `dev` because another pool already uses it, so the shifted
  // clock does not reach this chat.
  expect(lead('dev:tea')).toBe(0)

  const reportDispute = vi.fn()
  clockOffsets.onDisputed(reportDispute)
  const t1 = nowMicroseconds()
  // No ping of ours preceded this reply. If it counted, its 48 hours would exceed the limit of a
  // day and report a dispute.
  const unasked = { t1, t2: t1 + 48 * HOUR, t3: t1 + 48 * HOUR }
  other.client('anna').send({ type: 'pong', payload: unasked })
  other.set({ clockShift: 2 * HOUR })
  router.refreshPresence()
  await expect.poll(() => lead('other:tea')).toBe(2)
  expect(reportDispute).not.toHaveBeenCalled()

  // At 25 hours the clock is disputed, and the lead falls back to 0 instead of staying at 2.
  other.set({ clockShift: 25 * HOUR })
  router.refreshPresence()
  await expect.poll(() => clockOffsets.isDisputed('other:tea')).toBe(true)
  expect(reportDispute).toHaveBeenCalledOnce()
  expect([lead('other:tea'), lead('dev:tea')]).toEqual([0, 0])
  expect(clockOffsets.isDisputed('dev:tea')).toBe(false)
})
