/*
 * Checks which members count as holders of a file, and how a download finds one when the sender is
 * away, removed, slow or without the file. The tests connect clients to a test relay, wait with
 * untilRow until an announcement has arrived, and then cut connections, disturb frames or change
 * the membership. onlyHereByChat shows what a client believes about other holders, and a stalled
 * ensureFile rejects with a code and a reason. The later groups forward files with reannounceFile,
 * which gives the copy a new id in another chat although its content is the same.
 */
import { describe, expect, test, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { phoneTabletAndBoris } from '@test/support/chat/group'
import {
  chatOf,
  fetchFile,
  filesOf,
  randomFile,
  sha256,
  twoMembers,
  untilRow,
} from '@test/support/files/file-members'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { CHAT_CLASS_GROUP } from '@/files/space/eviction'
import { MediaStorageUsage } from '@/files/space/media-storage-usage'
import { BLOB_MIN_GAP_MS } from '@/files/transfer/pace'
import { getDeviceId } from '@/relay/device-id'

/** Starts a relay and a chat created by Anna, with Boris and Clara as members. */
async function threeMembers() {
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const boris = await ChatClient.named('boris', relay)
  const clara = await ChatClient.named('clara', relay)
  return { relay, anna, boris, clara, chat: await chatOf([anna, boris, clara]) }
}

/** Anna has sent a file of six chunks, and Clara has fetched it. Boris has only its announcement. */
async function twoHolders() {
  const { relay, anna, boris, clara, chat } = await threeMembers()
  // Several chunks allow a test to disturb some of them while others get through.
  const file = randomFile(1_500_000)
  const id = await filesOf(anna).sendFile(chat, file)
  // Boris needs the announcement before a test cuts Anna off, or he would not know of the file at
  // all.
  await Promise.all([untilRow(boris, id), untilRow(clara, id)])
  await fetchFile(clara, id, chat)
  return { relay, boris, chat, file, id }
}

test('another member serves a file while its sender is away', async () => {
  const { relay, boris, chat, file, id } = await twoHolders()
  // Ten minutes outlast the test, so Clara is the one holder who can answer.
  relay.client('anna').cut({ outMs: 600_000 })

  expect(await sha256(await filesOf(boris).downloadFile(id, chat))).toBe(await sha256(file))
})

test('a sent file exists only here until another member has fetched it', async () => {
  const { anna, boris, chat } = await threeMembers()
  const id = await filesOf(anna).sendFile(chat, randomFile(1_500_000))
  await untilRow(boris, id)
  expect(await anna.service.space!.onlyHereByChat()).toMatchObject([{ chat, count: 1 }])
  await fetchFile(boris, id, chat)
  // Anna learns of the new holder some time after Boris has finished, so her row is awaited before
  // the count is checked.
  await untilRow(anna, id, { isHeldElsewhere: true })
  expect(await anna.service.space!.onlyHereByChat()).toEqual([])
  // Boris has fetched the file from Anna and so knows from the start that it exists elsewhere.
  expect(await boris.service.space!.onlyHereByChat()).toEqual([])
})

test('a file that others have fetched exists only here once they have left the chat', async () => {
  const { anna, boris, clara, chat } = await threeMembers()
  const id = await filesOf(anna).sendFile(chat, randomFile(1_000))
  await untilRow(boris, id)
  await fetchFile(boris, id, chat)
  await untilRow(anna, id, { isHeldElsewhere: true })
  // Somebody who was invited and has not come yet holds no files.
  await anna.service.announceInvitee(chat, { inviteeDid: 'did:kiv:guest' })
  // Clara has not fetched the file, but she leaves as well, so that nobody except the invited
  // guest remains beside Anna.
  await boris.service.leaveChat(chat)
  await clara.service.leaveChat(chat)
  const space = anna.service.space!
  // Anna has to hear of both departures first, hence the polling.
  await until(async () => expect(await space.onlyHereByChat()).toMatchObject([{ chat, count: 1 }]))
})

test.each(['was removed', 'has left'])(
  'files exist only here, and are not asked for until the user returns, once he %s',
  async (how) => {
    const { anna, boris, chat } = await threeMembers()
    const id = await filesOf(anna).sendFile(chat, randomFile(1_000))
    await untilRow(boris, id)
    await fetchFile(boris, id, chat)
    const space = boris.service.space!
    // While Boris has a seat, Anna's copy counts for him. The same file becomes the last copy as
    // soon as he is out, though nothing about it has changed.
    expect(await space.onlyHereByChat()).toEqual([])
    if (how === 'was removed') await anna.service.removeParticipant(chat, boris.did)
    else await boris.service.leaveChat(chat)
    await until(async () =>
      expect(await space.onlyHereByChat()).toMatchObject([{ chat, count: 1 }]),
    )
    // What exists only here must not be counted among the bytes of the ordinary group class.
    expect((await space.report()).byClass[CHAT_CLASS_GROUP].bytes).toBe(0)

    // With his copy gone he would have to download the file again. That must fail for want of a
    // seat, not stall as if a holder might still answer.
    await space.media.clearChatCache(chat)
    await expect(filesOf(boris).ensureFile(id, chat)).rejects.toMatchObject({ reason: 'no-seat' })

    // The members may have nothing to announce when the user comes back.
    vi.spyOn(filesOf(boris), 'handlePeerSync').mockResolvedValue()
    vi.spyOn(filesOf(boris), 'holderMayHaveAppeared').mockResolvedValue()
    // Until she knows that he is gone, an invite would not reopen his seat.
    await until(async () => expect(await anna.members(chat)).toHaveLength(2))
    await anna.admit(boris, chat)
    // Both handlers that could wake the download are stubbed and nothing calls ensureFile again,
    // so his return to the chat alone has to restart it.
    await untilRow(boris, id, { downloadStatus: 'complete' })
  },
)

test('a forwarded file is found with a member who had it before, although the original is deleted', async () => {
  const { anna, boris, clara, chat } = await threeMembers()
  const direct = await chatOf([anna, boris])
  const id = await filesOf(clara).sendFile(chat, randomFile(1_000))
  for (const each of [anna, boris]) {
    await untilRow(each, id)
    await fetchFile(each, id, chat)
  }
  const copyId = await filesOf(anna).reannounceFile(id, chat, direct)
  // Boris already has the content from the group, so the copy completes without an explicit fetch.
  await untilRow(boris, copyId, { downloadStatus: 'complete' })
  await filesOf(clara).sendFileDeleted(id, chat)
  for (const each of [anna, boris]) await untilRow(each, id, { isDeleted: true })

  const space = anna.service.space!
  // Anna has not been told that Boris holds the copy, so she counts it as existing only here
  // although he has it.
  expect(await space.onlyHereByChat()).toMatchObject([{ chat: direct, count: 1 }])
  // Looks for other holders, and finds Boris. After that, nothing is left that exists only here.
  await space.findCopies(() => {})
  expect(await space.onlyHereByChat()).toEqual([])
})

test('a download waits for its sender only while that is a member', async () => {
  const { relay, anna, boris, clara, chat } = await threeMembers()
  const id = await filesOf(clara).sendFile(chat, randomFile(1_000))
  await untilRow(boris, id)
  relay.client('clara').cut({ outMs: Infinity })
  // Repeats the whole download, because the first attempts may still fail for another reason than
  // the expected one.
  const untilStalled = (reason: string) =>
    until(() => expect(filesOf(boris).ensureFile(id, chat)).rejects.toMatchObject({ reason }))
  await untilStalled('waiting-sender')
  await anna.service.removeParticipant(chat, clara.did)
  // Clara is as unreachable as before, but without a seat she is no longer worth waiting for. Any
  // other member who has the file would do.
  await untilStalled('waiting-holder')
})

test('a download of a file that the user has sent and cleared does not wait for the sender', async () => {
  const { boris, chat } = await twoMembers()
  const id = await filesOf(boris).sendFile(chat, randomFile(1_000))
  // Boris is the sender himself, so once his copy is cleared there is no sender to wait for, just
  // some other holder.
  await new MediaStorageUsage(boris.db).clearChatCache(chat)
  const reason = 'waiting-holder'
  await until(() => expect(filesOf(boris).ensureFile(id, chat)).rejects.toMatchObject({ reason }))
})

test("a download waits for the user's other device that has sent the file", async () => {
  const relay = await testRelay()
  const { phone, tablet, chat } = await phoneTabletAndBoris(relay)
  const id = await filesOf(phone).sendFile(chat, randomFile(1_000))
  await untilRow(tablet, id)
  relay.client('phone').cut({ outMs: Infinity })
  // The sender is the user here too, but the file came from the phone. The tablet can therefore
  // wait for its sender, unlike the device in the previous test, which had sent the file itself.
  const reason = 'waiting-sender'
  await until(() => expect(filesOf(tablet).ensureFile(id, chat)).rejects.toMatchObject({ reason }))
})

test('a file arrives intact although chunks are damaged, dropped and doubled', async () => {
  const { relay, boris, chat, file, id } = await twoHolders()
  // Each rule applies once, so three frames are disturbed, each in a different way, and repeated
  // requests can succeed.
  for (const mishap of [{ damage: 'b' }, 'drop', 'twice'] as const)
    relay.rule({ client: 'boris', cl: 'b', times: 1 }, mishap)

  expect(await sha256(await filesOf(boris).downloadFile(id, chat))).toBe(await sha256(file))
})

describe('beside a member who denies having the file', () => {
  /** Only Anna holds the file. Clara answers Boris at once that she does not. */
  async function oneHolder() {
    const { relay, anna, boris, chat } = await threeMembers()
    const id = await filesOf(anna).sendFile(chat, randomFile(1_000))
    await untilRow(boris, id)
    // Stands for the user's attempt to open the file, which has to fail while Anna cannot answer.
    const stall = () =>
      expect(filesOf(boris).ensureFile(id, chat)).rejects.toMatchObject({ code: 'stalled' })
    // Only watches the row and does not ask again, so the stalled download has to recover by
    // itself.
    const arrival = () => untilRow(boris, id, { downloadStatus: 'complete' })
    return { relay, anna, stall, arrival }
  }

  test('a holder whose answers always come too late still delivers the file', async () => {
    const { relay, stall, arrival } = await oneHolder()
    relay.client('anna').pause()
    await stall()
    // Set before Anna resumes, so that none of her answers can slip through undelayed. From here
    // on each comes four times the minimum gap late.
    relay.rule({ client: 'anna', type: 'envelope' }, { delay: 4 * BLOB_MIN_GAP_MS })
    relay.client('anna').resume()
    await arrival()
  })

  test('a holder who missed the request is asked again', async () => {
    const { relay, stall, arrival } = await oneHolder()
    // Unlike a pause, a drop loses the envelopes for good. The file can arrive only if Boris asks
    // again after the rule has been lifted by calling the returned function.
    const deliver = relay.rule({ client: 'anna', type: 'envelope' }, 'drop')
    await stall()
    deliver()
    await arrival()
  })
})

test('a file whose holder has answered does not wait behind files that nobody has', async () => {
  const relay = await testRelay()
  const named = (name: string) => ChatClient.named(name, relay)
  const [anna, boris, clara] = [await named('anna'), await named('boris'), await named('clara')]
  const [chat, otherChat] = [await chatOf([anna, boris]), await chatOf([clara, boris])]
  const id = await filesOf(anna).sendFile(chat, randomFile(1_000))
  const missing = [
    await filesOf(clara).sendFile(otherChat, randomFile(1_000)),
    await filesOf(clara).sendFile(otherChat, randomFile(1_000)),
  ]
  for (const each of [id, ...missing]) {
    await untilRow(boris, each)
    // Marks the files as if an earlier attempt had gone unanswered, which gives resumeDownloads
    // something to resume.
    await boris.db.fileMetadata.update(each, { downloadStalled: 'no-answer' })
  }
  relay.client('clara').cut({ outMs: Infinity })

  const files = filesOf(boris)
  // The hopeless downloads are started first, so that the file from Anna has to get past them.
  await files.resumeDownloads([otherChat])
  const givenUp = vi.fn()
  // Attaches to the downloads of the missing files to learn when they fail. The catch also keeps a
  // late failure from becoming an unhandled rejection.
  for (const each of missing)
    files.ensureFile(each, otherChat, undefined, { background: true }).catch(givenUp)
  await files.resumeDownloads([chat])
  // A hand-made answer from Anna's device, handed straight to the file service, so the test does
  // not depend on when her real one arrives.
  const claim = { T: 'BSC', S: anna.did, D: getDeviceId(), fid: id, claim: [] }
  await files.handleBlobFrame(claim, chat)
  await untilRow(boris, id, { downloadStatus: 'complete' })
  // Neither missing file had failed by now, so the wanted one did not get its turn merely because
  // they had given up.
  expect(givenUp).not.toHaveBeenCalled()
})

test('a holder who comes online without showing presence wakes a stalled download', async () => {
  const { anna, boris, chat } = await twoMembers()
  const id = await filesOf(anna).sendFile(chat, randomFile(1_000))
  await untilRow(boris, id)
  anna.fuse.blow()
  // Marked as stalled while Anna is away. Nothing on Boris's side asks for the file afterwards, so
  // her restart has to wake the download.
  await boris.db.fileMetadata.update(id, { downloadStalled: 'no-answer' })

  await anna.restart()
  await untilRow(boris, id, { downloadStatus: 'complete' })
})

test('a member who lacks a file, too, does not wake its download by coming online or announcing the history', async () => {
  const { relay, anna, boris, clara, chat } = await threeMembers()
  const id = await filesOf(anna).sendFile(chat, randomFile(1_000))
  await Promise.all([untilRow(boris, id), untilRow(clara, id)])
  // Takes away the one holder. Clara stays online but has the announcement only.
  relay.client('anna').cut({ outMs: 600_000 })

  // Reads a global counter of woken downloads. It may have been raised before this point, so
  // differences are compared below.
  const woken = () => globalThis.__kivWork?.['file.download.woken'] ?? 0
  // What Clara has sent on connecting may arrive only now, and wakes the download too.
  const before = await until(async () => {
    const count = woken()
    await expect(filesOf(boris).ensureFile(id, chat)).rejects.toThrow('sender has not answered')
    // Accepts the count only if a complete failed attempt has passed without a wake-up. Otherwise
    // until tries again, and late frames cannot spoil the comparison.
    expect(woken()).toBe(count)
    return count
  })
  const [hash] = (await boris.db.fileMetadata.get(id))!.chunks
  // By asking for a chunk, Clara's tablet shows that it lacks the file, so news from that device
  // is no reason to try again.
  const ask = { T: 'BRQ', S: clara.did, D: 'a tablet', fid: id, need: [hash!] } as const
  await filesOf(boris).handleBlobFrame(ask, chat)
  // The expected counts are running totals. The first two devices are known to lack the file and
  // wake nothing, while nothing is known of the new phone, so it wakes the download once.
  for (const [D, count] of [
    [getDeviceId(), 0],
    ['a tablet', 0],
    ['a new phone', 1],
  ] as const) {
    await filesOf(boris).handlePeerSync({ T: 'CSA', S: clara.did, D }, chat)
    expect(woken() - before).toBe(count)
    await filesOf(boris).holderMayHaveAppeared(clara.did)
    // The total stays the same after this second signal, even for the new phone: one appearance
    // must not wake the download twice.
    expect(woken() - before).toBe(count)
  }
})

describe('through another chat', () => {
  /** Anna and Boris share a file. Mallory, who is removed, has its announcement only. */
  async function removedMember() {
    const relay = await testRelay()
    const anna = await ChatClient.named('anna', relay)
    const boris = await ChatClient.named('boris', relay)
    const mallory = await ChatClient.named('mallory', relay)
    const chat = await chatOf([anna, boris, mallory])
    // Mallory keeps her seat here after she is removed from the first chat, which gives her a
    // place to ask from.
    const otherChat = await chatOf([boris, anna, mallory])
    const file = randomFile(1_000)
    const id = await filesOf(anna).sendFile(chat, file)
    // The announcement must reach Mallory before her removal, since the tests need its row in her
    // database.
    await Promise.all([untilRow(mallory, id), untilRow(boris, id)])
    await fetchFile(boris, id, chat)
    await anna.service.removeParticipant(chat, mallory.did)
    return { relay, anna, boris, mallory, chat, otherChat, file, id }
  }

  test('a removed member gets no file by its old id', async () => {
    const { mallory, otherChat, id } = await removedMember()
    // Changes Mallory's own row only. The holders still have the file under the first chat, so her
    // request in the other one must stall.
    await mallory.db.fileMetadata.update(id, { chatId: otherChat })
    await expect(filesOf(mallory).ensureFile(id, otherChat)).rejects.toMatchObject({
      code: 'stalled',
    })
  })

  test('a removed member gets no file that she announces anew', async () => {
    const { anna, boris, mallory, chat, otherChat, id } = await removedMember()
    const copyId = await filesOf(mallory).reannounceFile(id, chat, otherChat)
    // Both holders complete the new copy, so they have the content under its id. That must not be
    // enough to serve Mallory, who announced it without having the file.
    for (const holder of [anna, boris]) {
      await untilRow(holder, copyId)
      await fetchFile(holder, copyId, otherChat)
    }
    await expect(filesOf(mallory).ensureFile(copyId, otherChat)).rejects.toMatchObject({
      code: 'stalled',
    })
  })

  test('a forwarded file is served by those who have it from its first chat', async () => {
    const { relay, boris, mallory, chat, otherChat, file, id } = await removedMember()
    const copyId = await filesOf(boris).reannounceFile(id, chat, otherChat)
    await untilRow(mallory, copyId)
    // Leaves Anna, who has the file from the first chat and has not fetched the copy. She may
    // serve it because Boris, who forwarded it, had the file himself, in contrast to the test
    // above.
    relay.client('boris').cut({ outMs: 600_000 })
    expect(await sha256(await filesOf(mallory).downloadFile(copyId, otherChat))).toBe(
      await sha256(file),
    )
  })

  describe('a file that the user has downloaded', () => {
    /** Anna and Boris share two chats. She has sent a file in the first. */
    async function sharedFile() {
      const { anna, boris, chat: first } = await twoMembers()
      const second = await chatOf([anna, boris])
      const id = await filesOf(anna).sendFile(first, randomFile(1_000))
      // The announcement has arrived but nothing is downloaded yet, so the tests decide in which
      // chat the content comes first.
      await untilRow(boris, id, { downloadStatus: 'none' })
      return { anna, boris, first, second, id }
    }

    test('is also there in the chat that it was forwarded from', async () => {
      const { anna, boris, first, second, id } = await sharedFile()
      const copyId = await filesOf(anna).reannounceFile(id, first, second)
      await untilRow(boris, copyId)
      const { ek: _, ...rest } = (await boris.db.fileMetadata.get(id))!
      // Has the same chunks as the original but another ek. Matching chunks alone must not make a
      // row count as downloaded.
      await boris.db.fileMetadata.put({ ...rest, id: 'forged', ek: 'other' })
      await fetchFile(boris, copyId, second)
      await untilRow(boris, id, { downloadStatus: 'complete' })
      // Checked once the original is complete, when the result of the fetch has already spread to
      // the rows it belongs to.
      await untilRow(boris, 'forged', { downloadStatus: 'none' })
    })

    test('also ends its download in a chat where nobody has it', async () => {
      const { boris, first, id } = await sharedFile()
      // A chat of his own, without anybody who could serve the copy.
      const notes = await boris.create()
      const copyId = await filesOf(boris).reannounceFile(id, first, notes)
      const download = filesOf(boris).ensureFile(copyId, notes)
      // The download must already be running when the file arrives through the first chat, since
      // the test is about ending one that is under way.
      await until(() => expect(filesOf(boris).getDownloadProgress(copyId)).toBeDefined())
      await fetchFile(boris, id, first)
      await download
      const row = await untilRow(boris, copyId, { downloadStatus: 'complete' })
      // Anna has the content, but she is not in this chat, so she does not count as a holder of
      // the copy.
      expect(row.isHeldElsewhere).toBeUndefined()
    })

    test('is there at once in a chat to which it is forwarded later', async () => {
      const { anna, boris, first, second, id } = await sharedFile()
      await fetchFile(boris, id, first)
      const copyId = await filesOf(anna).reannounceFile(id, first, second)
      // Nothing fetches the copy. The 1,000 bytes make up one chunk, and the row must count it as
      // well as show the status.
      await untilRow(boris, copyId, { downloadStatus: 'complete', downloadedChunks: 1 })
    })
  })

  test('a forwarded film brings the subtitles that were attached to it', async () => {
    const relay = await testRelay()
    const named = (name: string) => ChatClient.named(name, relay)
    const [anna, boris, clara] = [await named('anna'), await named('boris'), await named('clara')]
    const [first, second] = [await chatOf([anna, boris]), await chatOf([boris, clara])]
    const [film, subtitles, secret] = [randomFile(1_000), randomFile(100), randomFile(100)]
    const id = await filesOf(anna).sendFile(first, film)
    await filesOf(anna).attachPart(first, id, subtitles, { kind: 'subtitles', lang: 'en' })
    const secretId = await filesOf(anna).sendFile(first, secret)
    const links = (await anna.db.fileMetadata.get(id))!.info![0]!.r!
    // This link is written by hand: it calls an unrelated file subtitles, although that was not
    // attached to the film.
    const r = [...links, { k: 'subtitles', id: secretId }]
    await filesOf(anna).publishInfoBlocks(first, id, [{ t: 'chat', v: {}, r }])
    await until(async () => expect((await boris.db.fileMetadata.get(id))?.info?.[0]?.r).toEqual(r))

    // Boris fetches the real subtitles but not the secret file, so he is able to pass on just the
    // former.
    await fetchFile(boris, links[0]!.id, first)

    const copyId = await filesOf(boris).reannounceFile(id, first, second)
    await untilRow(clara, copyId)
    const { info } = (await clara.db.fileMetadata.get(copyId))!
    // toMatchObject also compares the lengths of arrays, so this shows that the link to the secret
    // file was left behind.
    expect(info).toMatchObject([{ t: 'chat', r: [{ k: 'subtitles', lang: 'en' }] }])
    // The link in the copy must work in the second chat, as Clara has no seat in the first and
    // could not fetch the part by its old id there.
    const part = await filesOf(clara).downloadFile(info![0]!.r![0]!.id, second)
    expect(await sha256(part)).toBe(await sha256(subtitles))
  })

  test('a file that was forwarded twice is served by those who have it from its first chat', async () => {
    const relay = await testRelay()
    const [anna, boris, clara, dora] = [
      await ChatClient.named('anna', relay),
      await ChatClient.named('boris', relay),
      await ChatClient.named('clara', relay),
      await ChatClient.named('dora', relay),
    ]
    const first = await chatOf([anna, boris])
    const second = await chatOf([boris, clara])
    const third = await chatOf([clara, boris, dora])
    const file = randomFile(1_000)
    const id = await filesOf(anna).sendFile(first, file)
    await untilRow(boris, id)
    await fetchFile(boris, id, first)
    const secondId = await filesOf(boris).reannounceFile(id, first, second)
    await untilRow(clara, secondId)
    await fetchFile(clara, secondId, second)
    const thirdId = await filesOf(clara).reannounceFile(secondId, second, third)
    // Boris must know the third copy before Clara goes, because he is the one who will be asked
    // for it.
    await Promise.all([untilRow(dora, thirdId), untilRow(boris, thirdId)])
    // Leaves Boris as the only holder in the third chat. He fetched the file under its first id
    // and neither of the copies, so he has to recognise the content across two forwards.
    relay.client('clara').cut({ outMs: 600_000 })
    expect(await sha256(await filesOf(dora).downloadFile(thirdId, third))).toBe(await sha256(file))
  })

  test('a file that came from the chat to which it was forwarded is also served in its first chat', async () => {
    const relay = await testRelay()
    const named = (name: string) => ChatClient.named(name, relay)
    const [anna, boris] = [await named('anna'), await named('boris')]
    const [clara, dora] = [await named('clara'), await named('dora')]
    const first = await chatOf([anna, boris, clara, dora])
    const second = await chatOf([boris, clara])
    const file = randomFile(1_000)
    const id = await filesOf(anna).sendFile(first, file)
    await Promise.all([untilRow(boris, id), untilRow(clara, id), untilRow(dora, id)])
    await fetchFile(boris, id, first)
    const copyId = await filesOf(boris).reannounceFile(id, first, second)
    await untilRow(clara, copyId)
    await fetchFile(clara, copyId, second)
    // Clara fetched only the copy, yet her row of the original has to become complete too.
    const { chunks } = await untilRow(clara, id, { downloadStatus: 'complete' })
    // A chunk records the chats it belongs to, starting here with the one it was fetched in. The
    // first chat has to be added before Dora asks there, and may be written later than the row,
    // hence the wait.
    await until(async () =>
      expect((await clara.db.chunkChats.get(chunks[0]!))?.chats).toEqual([second, first]),
    )

    // With both of them away, Clara is the only one in the first chat who can serve Dora.
    for (const name of ['anna', 'boris']) relay.client(name).cut({ outMs: 600_000 })
    expect(await sha256(await filesOf(dora).downloadFile(id, first))).toBe(await sha256(file))
  })

  test('a file is still served in its first chat after it was evicted, and fetched in the second', async () => {
    const relay = await testRelay()
    const named = (name: string) => ChatClient.named(name, relay)
    const [anna, boris] = [await named('anna'), await named('boris')]
    const [clara, dora] = [await named('clara'), await named('dora')]
    const first = await chatOf([anna, boris, dora])
    const second = await chatOf([boris, clara])
    const file = randomFile(1_000)
    const id = await filesOf(anna).sendFile(first, file)
    await Promise.all([untilRow(boris, id), untilRow(dora, id)])
    await fetchFile(boris, id, first)
    const copyId = await filesOf(boris).reannounceFile(id, first, second)
    await untilRow(clara, copyId)
    await fetchFile(clara, copyId, second)

    // Without Anna, Boris can get the file back only from Clara, and Dora can get it only from
    // Boris.
    relay.client('anna').cut({ outMs: 600_000 })
    await new MediaStorageUsage(boris.db).clearAllCache()
    // Confirms that the eviction has reached the copy, so that the next fetch really has to
    // transfer it again.
    await untilRow(boris, copyId, { downloadStatus: 'none' })
    await fetchFile(boris, copyId, second)
    // Clara has no seat in the first chat, so this succeeds only if Boris serves there what he has
    // fetched again in the second.
    expect(await sha256(await filesOf(dora).downloadFile(id, first))).toBe(await sha256(file))
  })
})
