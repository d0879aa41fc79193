/*
 * Lets three chat clients share one file over a test relay and then free their space, to see that
 * the group keeps a full copy. Each test starts from `threeHolders`, which returns only once the
 * sender's row says that another device has the file.
 */
import { expect, test } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { chatOf, filesOf, randomFile, untilRow } from '@test/support/files/file-members'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'
import { whileFreeing } from '@/files/service/other-holders'

/** Anna has sent a file of two chunks to a group, and Boris and Clara have fetched it. */
async function threeHolders() {
  useVirtualTime()
  const relay = await testRelay()
  const named = (name: string) => ChatClient.named(name, relay)
  const [anna, boris, clara] = [await named('anna'), await named('boris'), await named('clara')]
  const chat = await chatOf([anna, boris, clara])
  const id = await filesOf(anna).sendFile(chat, randomFile(300_000))
  for (const member of [boris, clara]) {
    await untilRow(member, id)
    await filesOf(member).ensureFile(id, chat)
  }
  // Until this mark arrives, the file may still count as held by Anna alone, and her device would
  // keep it.
  await untilRow(anna, id, { isHeldElsewhere: true })
  return [anna, boris, clara] as const
}

const freeUp = ({ service }: ChatClient) => service.space!.reclaim(300_000)
const heldChunks = (members: readonly ChatClient[]) =>
  Promise.all(members.map(async ({ db }) => (await db.fileChunks.hashes()).length))

test('a file is freed by all but the last member who holds it', async () => {
  const members = await threeHolders()
  for (const member of members.slice(0, 2))
    await until(async () => expect(await freeUp(member)).toMatchObject({ short: 0 }))
  // Nobody else holds the file by now, so this call must leave Clara's two chunks.
  await freeUp(members[2])
  expect(await heldChunks(members)).toEqual([0, 0, 2])
})

test('one device keeps a file if all who hold it free space at the same time', async () => {
  const members = await threeHolders()
  await Promise.all(members.map(freeUp))
  // Which member keeps the file is left open, but it must be exactly one, with both chunks.
  const held = await heldChunks(members)
  expect(held).toContain(2)
  expect(held.filter((chunks) => chunks > 0)).toEqual([2])
})

test('a file is kept if the others hold only a part of it', async () => {
  const [anna, ...others] = await threeHolders()
  // Drops the second of two hashes, so Boris and Clara are left with one chunk each.
  for (const { db } of others) await db.fileChunks.delete((await db.fileChunks.hashes()).slice(1))
  // Half a copy elsewhere does not count, so nothing goes.
  expect(await freeUp(anna)).toMatchObject({ bytes: 0, chunks: [] })
})

test('a file is freed if its other holders take a moment to answer', async () => {
  const [anna, ...others] = await threeHolders()
  // As another tab does that answers at the same time.
  for (const { db } of others) void whileFreeing(db, () => sleep(500))
  expect(await freeUp(anna)).toMatchObject({ short: 0 })
})
