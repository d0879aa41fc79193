/*
 * Feeds a client hand-made file announcements (FA), edits (FI) and deletions (FD), and checks the
 * file rows and chunks that result. Events are sealed under a member's own DID and injected into
 * one client, so a test controls what arrives and in which order; then it waits for a row to reach
 * the expected state. The first group has a hostile member go after other people's files, storage
 * space and the chat's progress. The tests after it cover events that arrive before the
 * announcement they depend on.
 */
import { describe, expect, test, vi } from 'vitest'
import { chatWithHostile, HostileMember, inject, withhold } from '@test/support/chat/hostile'
import { chatOf, filesOf, randomFile, sha256, untilRow } from '@test/support/files/file-members'
import { until } from '@test/support/until'
import { fileRootHash } from '@/files/chunks/hashes'
import { bodyOf } from '@/files/service/file-rows'
import { buildMessageEnvelope } from '@/protocol/events/builders'
import { nowMicroseconds } from '@/protocol/time'

/** A chat created by Anna, in which Boris has sent a file that everybody knows. */
async function chatWithFile() {
  const scene = await chatWithHostile()
  const { chat, anna, boris, mallory } = scene
  const id = await filesOf(boris).sendFile(chat, randomFile(100))
  await untilRow(mallory.client, id)
  return { ...scene, id, row: await untilRow(anna, id) }
}

const announce = (from: HostileMember, f: object) => from.seal({ T: 'FA', S: from.did, f })
const remove = (from: HostileMember, t: unknown) => from.seal({ T: 'FD', S: from.did, t })
/**
 * The time can be set, because the age of an edit decides which one wins, not its arrival.
 */
const edit = (from: HostileMember, t: string, info: unknown, ts = nowMicroseconds()) =>
  from.seal({ T: 'FI', S: from.did, t, info }, { ts })
const titled = (title: string) => [{ t: 'user', v: { title } }]

describe('a hostile member', () => {
  test("cannot edit, delete, hide or replace somebody else's file, even from a chat she created", async () => {
    const { anna, mallory, chat, id, row } = await chatWithFile()
    await filesOf(anna).ensureFile(id, chat)
    // Taken after the download, which changes the row itself.
    const before = await untilRow(anna, id)
    // Mallory creates this second chat, so the rights of a creator there must not reach a file of
    // the first chat.
    const elsewhere = new HostileMember(mallory.client, await chatOf([mallory.client, anna]))
    // Both rounds send the same claims, with the index keeping their new ids apart. The twin
    // shares its chunks with Boris's file and is deleted at once, so the shared chunks must
    // outlive it.
    for (const [index, from] of [mallory, elsewhere].entries())
      await inject(
        anna,
        await edit(from, id, titled('mine')),
        await remove(from, id),
        await announce(from, { id, name: 'mine' }),
        await announce(from, { id: `owner${index}`, cov: id }),
        await announce(from, { id: `cover${index}`, role: 'cover', of: id }),
        await announce(from, { id: `twin${index}`, size: row.size, ...bodyOf(row) }),
        await remove(from, `twin${index}`),
      )
    // The deletion of twin1 is the last event of the last round. Without waiting for it, an
    // unchanged row could just mean that nothing had been handled yet.
    await untilRow(anna, 'twin1', { isDeleted: true })
    await untilRow(anna, 'owner0', { coverFileId: undefined })
    expect(await anna.db.fileMetadata.get(id)).toEqual(before)
    expect(await anna.db.fileChunks.hashes()).toEqual(row.chunks)
    // Mallory's announcement must not have made the file one of her chat either, so it cannot be
    // announced onwards from there.
    await expect(filesOf(anna).reannounceFile(id, elsewhere.chatId, chat)).rejects.toThrow(
      'unknown',
    )
  })

  test("cannot take the id of somebody else's file by announcing it first", async () => {
    const { relay, anna, boris, mallory, chat } = await chatWithHostile()
    // Keeps the relay's copy from Anna, so the forged announcement is the first she sees of this
    // id.
    withhold(relay, 'anna')
    const id = await filesOf(boris).sendFile(chat, randomFile(100))
    const { size, ...row } = await untilRow(boris, id)
    await inject(
      anna,
      await announce(mallory, { id, name: 'forged' }),
      await announce(new HostileMember(boris, chat), { id, name: 'real', size, ...bodyOf(row) }),
    )
    await untilRow(anna, id, { name: 'real', senderDid: boris.did })
  })

  test("cannot trigger the automatic download of somebody else's file by repeating its id", async () => {
    const { anna, boris, mallory, chat } = await chatWithHostile()
    const evaluateFile = vi.spyOn(anna.service.mediaPreloader!, 'evaluateFile')
    for (const from of [new HostileMember(boris, chat), mallory])
      await inject(anna, await announce(from, { id: 'f' }))
    // The one call belongs to Boris's announcement, which came first. Mallory's repetition of the
    // id adds none.
    expect(evaluateFile).toHaveBeenCalledOnce()
  })

  test('stops nothing with malformed events and frames', async () => {
    const { anna, boris, mallory, chat, id } = await chatWithFile()
    const junk = [5, null, '../x', [[]], { length: 1e9 }, [{ t: 5, v: 1e308, r: 5, h: 1, f: -1 }]]
    for (const [index, value] of junk.entries()) {
      const fields = 'name mime size chunks info wf cov role of need to claim absent'.split(' ')
      const all = Object.fromEntries(fields.map((field) => [field, value]))
      // The value is tried as the id itself and, under a valid id, in the other fields. The second
      // form leaves a row for the edit to hit.
      await inject(
        anna,
        await announce(mallory, { ...all, id: value }),
        await announce(mallory, { ...all, id: `junk${index}` }),
        await edit(mallory, `junk${index}`, value),
        await remove(mallory, value),
      )
      // These frames name Boris's real file in fid, so the junk in the other fields comes with an
      // id that exists.
      for (const T of ['BRQ', 'BRA', 'BSC', 'BRN', 'BRS'])
        await inject(anna, await mallory.seal({ ...all, T, S: mallory.did, fid: id }))
    }
    await filesOf(anna).ensureFile(id, chat)
    await boris.say(chat, 'still here')
    await until(async () => expect(await anna.messages(chat)).toHaveLength(1))
    // Six junk values leave the rows junk0 to junk5, and Boris's file makes seven. The
    // announcements whose id was the junk itself, '../x' included, leave no row.
    expect(await anna.db.fileMetadata.count()).toBe(junk.length + 1)
    expect(await anna.db.chatsWithPendingEvents()).toEqual(new Set())
    await expect(filesOf(anna).ensureFile('junk0', chat)).rejects.toThrow('без тела')
    await expect(anna.service.space!.report()).resolves.toMatchObject({ chunks: { count: 1 } })
  })

  test('cannot reserve space with a false size or swap content with a false hash', async () => {
    const { anna, mallory, chat } = await chatWithFile()
    const real = await untilRow(anna, await filesOf(mallory.client).sendFile(chat, randomFile(100)))
    const annasOwn = randomFile(100)
    const body = { size: 100, ...bodyOf(real) }
    // The three rows point to the same real chunks. The first two lie about the size, with 1 byte
    // and 2 ** 50; the third has the true size but the root hash of Anna's own file.
    await inject(
      anna,
      await announce(mallory, { ...body, id: 'small', size: 1 }),
      await announce(mallory, { ...body, id: 'huge', size: 2 ** 50, chunkSize: 2 ** 50 }),
      await announce(mallory, { ...body, id: 'false', hash: await fileRootHash(annasOwn) }),
    )
    // She serves the chunks under all these ids.
    await mallory.client.db.fileMetadata.bulkPut(await anna.db.fileMetadata.toArray())
    const makeRoom = vi.spyOn(anna.service.space!, 'makeRoom')
    // The stored chunk is 16 bytes longer than the 100 bytes of content. Both false sizes are
    // found out before any room is made, so nothing is evicted for them.
    for (const id of ['small', 'huge'])
      await expect(filesOf(anna).ensureFile(id, chat)).rejects.toThrow('has 116 bytes')
    expect(makeRoom).not.toHaveBeenCalled()

    // Streaming completes a row without checking its root hash.
    await filesOf(anna).ensureChunkDownload('false', chat)
    await untilRow(anna, 'false', { downloadStatus: 'complete' })
    expect(makeRoom.mock.calls).toEqual([[116]])
    // Anna's file really has the root hash that the false row claims, and that row is complete by
    // now. If sending reused its chunks, the assembled content would be Mallory's.
    const sent = await untilRow(anna, await filesOf(anna).sendFile(chat, annasOwn))
    expect(await sha256(await filesOf(anna).assembleAndDecrypt(sent))).toBe(await sha256(annasOwn))

    // A full download does compare the root hash, and its failure resets the row so that it no
    // longer counts as complete.
    await expect(filesOf(anna).downloadFile('false', chat)).rejects.toThrow('integrity check')
    await untilRow(anna, 'false', { downloadStatus: 'none', downloadActive: undefined })
  })

  test('cannot hold up the chat by deleting files, or fill a row with kinds of info', async () => {
    const { anna, mallory, chat, id } = await chatWithFile()
    await filesOf(anna).ensureFile(id, chat)
    const own = await filesOf(mallory.client).sendFile(chat, randomFile(100))
    await untilRow(anna, own)
    const kinds = Array.from({ length: 1000 }, (_, index) => ({ t: `kind${index}`, v: { a: 1 } }))
    await inject(anna, await edit(mallory, own, kinds))
    // Of the 1000 kinds only 64 are kept, which bounds how far one edit can make a row grow.
    expect((await untilRow(anna, own)).infoVersions).toHaveLength(64)

    await filesOf(anna).ensureFile(own, chat)
    let release = () => {}
    const isReleased = new Promise<void>((resolve) => (release = resolve))
    const { fileChunks } = anna.db
    // Bound before the spy replaces the method; otherwise the mock would call itself.
    const drop = fileChunks.delete.bind(fileChunks)
    vi.spyOn(fileChunks, 'delete').mockImplementation(async (hashes) => {
      await isReleased
      return drop(hashes)
    })
    await inject(anna, await remove(mallory, own))
    // The chunks cannot be dropped before release is called, so the row must show the deletion
    // without waiting for them.
    await untilRow(anna, own, { isDeleted: true })
    release()
    await untilRow(anna, own, { downloadedChunks: 0 })
    expect(await anna.db.fileChunks.hashes()).toEqual((await untilRow(anna, id)).chunks)
  })

  test("cannot make the creator delete somebody else's file along with her message", async () => {
    const { anna, mallory, chat, id } = await chatWithFile()
    const own = await filesOf(mallory.client).sendFile(chat, randomFile(1))
    const message = await mallory.client.service.sendMessageWithFiles('', [id, own], chat)
    await untilRow(anna, own)
    await until(async () => expect(await anna.messages(chat)).toHaveLength(1))
    await anna.service.deleteMessage(message)
    // Shows that deleting the message does take attached files along. Without it, the untouched
    // file of Boris would prove nothing.
    await untilRow(mallory.client, own, { isDeleted: true, downloadedChunks: 0 })
    await untilRow(anna, id, { isDeleted: false })
  })
})

test('edits wait for their file; per info block the newest wins, and empty deletes', async () => {
  const { anna, mallory } = await chatWithHostile()
  const now = nowMicroseconds()
  const notes = { t: 'notes', v: { a: 1 } }
  // The edit comes first and has to wait for its row. It then replaces the announced title.
  await inject(
    anna,
    await edit(mallory, 'f', titled('second'), now + 2),
    await announce(mallory, { id: 'f', info: titled('announced') }),
  )
  await untilRow(anna, 'f', { info: titled('second') })
  // This edit is older than the one at now + 2, so its title loses. Its notes block has no newer
  // version and is added: ages are compared per block, not per edit.
  await inject(anna, await edit(mallory, 'f', [...titled('first'), notes], now + 1))
  await untilRow(anna, 'f', { info: [...titled('second'), notes] })

  await inject(anna, await edit(mallory, 'f', [{ t: 'user', v: {} }], now + 3))
  await untilRow(anna, 'f', { info: [notes] })
})

test('a chat list row names a file that is announced after its message', async () => {
  const { anna, mallory, chat } = await chatWithHostile()
  const files = async () => (await anna.db.chats.get(chat))?.lastMessage?.files
  // The message names a file without a row yet, so the chat list first holds an empty entry, which
  // the announcement fills in later.
  await inject(anna, await mallory.seal(buildMessageEnvelope(mallory.did, '', { fileRefs: ['f'] })))
  await until(async () => expect(await files()).toEqual([{}]))
  await inject(anna, await announce(mallory, { id: 'f', name: 'song.mp3' }))
  await until(async () => expect(await files()).toMatchObject([{ name: 'song.mp3' }]))
})

test('an edit that waits in one tab is applied by the tab that gets the announcement', async () => {
  const { relay, anna, mallory } = await chatWithHostile()
  const tab = await anna.tab('tab', relay)
  // The second tab sees only what is injected into it, so it can learn of the edit only from what
  // the first tab stored.
  withhold(relay, 'tab')
  await inject(anna, await edit(mallory, 'f', titled('edited')))
  await inject(tab, await announce(mallory, { id: 'f' }))
  await untilRow(tab, 'f', { info: titled('edited') })
})

// In the last case a deletion without the right to it arrives first and must not keep the sender's
// own from counting.
test.each([
  { deletedBy: ['sender'], isDeleted: true },
  { deletedBy: ['creator'], isDeleted: true },
  { deletedBy: ['bystander'], isDeleted: false },
  { deletedBy: ['bystander', 'sender'], isDeleted: true },
] as const)(
  'a deletion by $deletedBy that precedes the announcement holds: $isDeleted',
  async ({ deletedBy, isDeleted }) => {
    const { anna, boris, mallory, chat } = await chatWithHostile()
    const members = {
      creator: new HostileMember(anna, chat),
      sender: new HostileMember(boris, chat),
      bystander: mallory,
    }
    for (const who of deletedBy) await inject(anna, await remove(members[who], 'f'))
    await inject(anna, await announce(members.sender, { id: 'f' }))
    // The pending mark must be gone whether or not the deletion took effect.
    await untilRow(anna, 'f', { isDeleted, pendingDelete: undefined })
  },
)
