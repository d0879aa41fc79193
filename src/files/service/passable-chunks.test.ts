import { expect, test } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import { until } from '@test/support/until'
import { opaqueId } from '@/protocol/encoding'
import { ChatDatabase } from '@/storage/database'
import { recordPassable } from './passable-chunks'

test.each([
  ["the user's other device", 'did:uma', true],
  ['a member of the chat that the chunks came from', 'did:vera', true],
  ['somebody who only names the file', 'did:mallory', false],
])('a claim that a file was shared from its chat: %s', async (_, holder, isBelieved) => {
  const db = new ChatDatabase(opaqueId())
  const body = { hash: 'root', chunks: ['chunk'], eventId: 'event' }
  const sent = fileRow({ ...body, id: 'sent', chatId: 'other', announcedAtMs: 2 })
  const photo = fileRow({ ...body, id: 'photo', chatId: 'photos', announcedAtMs: 1 })
  const late = fileRow({ ...body, id: 'late', chatId: 'photos', announcedAtMs: 3 })
  const open = fileRow({ ...body, id: 'open', chatId: 'public channel', announcedAtMs: 1 })
  await db.fileMetadata.bulkAdd([sent, photo, late, open])
  await db.chunkChats.add({ hash: 'chunk', chats: ['other'] })
  const verdicts: [file: string, isBelieved: boolean][] = []
  const deps = {
    db,
    getMyDid: async () => 'did:uma',
    mayRead: async (did: string, chat: string) => did === 'did:vera' || chat === 'public channel',
    otherHolders: {
      async isServedBy({ id }: { id: string }, trusts: (did: string) => Promise<boolean>) {
        verdicts.push([id, await trusts(holder)])
        return false
      },
    },
  }

  // Other holders are asked about `photo` only. The sender of `late` may have been removed from the other chat,
  // and the question would tell her that this device has the file. In the public channel of `open`, anybody
  // could forge an answer.
  for (const file of [late, open, photo]) expect(await recordPassable(deps, file)).toBe(false)
  await until(() => expect(verdicts).toEqual([['photo', isBelieved]]))
})
