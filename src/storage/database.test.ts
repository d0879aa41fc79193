/*
 * Checks that databases created side by side keep their ports apart, and that a rejected write
 * leaves a database usable. Each client has its own name and so its own tables, while `db` stands
 * for the page.
 */
import { expect, it, vi } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import { ChatDatabase, db } from './database'

it('names the database of the page "ChatDB"', () => {
  expect(db.name).toBe('ChatDB')
})

it("uses the ports passed to its constructor instead of the page's", async () => {
  const erased = vi.fn(async () => {})
  const anna = new ChatDatabase('anna', {
    locale: () => 'ru',
    fileChunks: (store) => Object.assign(store, { delete: erased }),
  })
  const boris = new ChatDatabase('boris')
  const owners = await Promise.all([anna, boris].map((client) => client.ensureLocalUser()))
  expect(owners.map(({ settings }) => settings['language'])).toEqual(['ru', 'en'])

  for (const client of [anna, boris]) {
    await client.fileChunks.put('h1', new Uint8Array(1))
    await client.fileMetadata.add(
      fileRow({ id: 'f1', chatId: 'c1', createdAt: new Date(), chunks: ['h1'] }),
    )
    await client.retireChatData('c1')
  }
  expect(erased).toHaveBeenCalledExactlyOnceWith(['h1'])
  // Anna's replaced `delete` records the call but removes nothing, so her blob still counts 1,
  // while boris's own store did remove his.
  expect([await anna.fileBlobs.count(), await boris.fileBlobs.count()]).toEqual([1, 0])
})

it('rejects a duplicate invite code and stays usable afterwards', async () => {
  const { invites } = new ChatDatabase('invites')
  const invite = (code: string) => ({
    code,
    data: { chatId: 'c1' },
    createdAt: new Date(),
    usedCount: 0,
  })
  await invites.add(invite('ABC'))
  // Outside an explicit transaction each `add` runs in one of its own, so this failure aborts
  // nothing but itself.
  await expect(invites.add(invite('ABC'))).rejects.toMatchObject({ name: 'ConstraintError' })
  await invites.add(invite('DEF'))
  expect((await invites.toArray()).map(({ code }) => code)).toEqual(['ABC', 'DEF'])
})
