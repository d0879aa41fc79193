/*
 * Runs the space source that `chooseSpaceSource` picks against a `ChatDatabase`, in a plain
 * browser page and inside two shells. The first test fills three chats, compares the figures, and
 * then reclaims twice, checking the files' statuses after each step, so the order of its calls
 * matters. The second drops one chat's copies in the page alone. Random database names keep the
 * rows of the tests apart.
 */
import { expect, it, vi } from 'vitest'
import { startDesktopShell } from '@dev/shell/desktop'
import { startPhoneShell } from '@dev/shell/phone'
import type { Shell } from '@dev/shell/types'
import { chooseChunkStore } from '@/files/chunks/choose-chunk-store'
import { reportChatClass, reportChatRetention } from '@/files/space/eviction'
import { ChatDatabase } from '@/storage/database'
import { chatRow } from '@test/support/files/chat-row'
import { fileRow, heldElsewhere } from '@test/support/files/file-row'
import { enterShell } from '@test/support/files/shells'
import { chooseSpaceSource } from './choose-space-source'
import { ChatSpace } from './space'

it.each<[string, (() => Promise<Shell>) | undefined]>([
  ['browser', undefined],
  ['desktop shell', startDesktopShell],
  ['phone shell', startPhoneShell],
])('measures and frees space in the %s, and marks the files it took', async (_, start) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // The bridge is looked up at the time of a call, so the shell must be there before the reports
  // and before `chooseSpaceSource`.
  if (start) await enterShell(start)
  const db = new ChatDatabase(`space-${Math.random()}`, { fileChunks: chooseChunkStore })
  const membersOf = (chat: string) => (chat === 'direct' ? 2 : 3)
  // One id serves as chat, file and chunk hash. The sizes show which chats are in a sum: 321 is
  // all three, and 301 leaves out the direct chat.
  for (const [id, size] of Object.entries({ album: 1, direct: 20, group: 300 })) {
    const chat = chatRow(id, { forever: id === 'album' })
    await db.chats.add(chat)
    reportChatClass(id, membersOf(id))
    reportChatRetention(id, chat.retention)
    await db.fileChunks.put(id, new Uint8Array(size), id)
    await db.fileMetadata.add(fileRow({ id, chatId: id, chunks: [id], downloadStatus: 'complete' }))
  }
  const source = chooseSpaceSource({ db, space: new ChatSpace({ db, membersOf, heldElsewhere }) })
  const statuses = async () => (await db.fileMetadata.toArray()).map((f) => f.downloadStatus)

  expect(await source.view()).toMatchObject({
    usage: 321,
    recoverable: 301,
    onlyHere: 20,
    budget: null,
    chunks: { bytes: 321, count: 3 },
    heldForever: [{ chat: 'album', bytes: 1, count: 1 }],
  })
  expect(await source.onlyHereByChat()).toEqual([{ chat: 'direct', bytes: 20, count: 1 }])
  // The album's byte is kept forever and the direct chat's 20 are only here, so 300 can go and 700
  // are short.
  expect(await source.reclaim(1000)).toEqual({ bytes: 300, short: 700 })
  expect(await statuses()).toEqual(['complete', 'complete', 'none'])
  // Chunks go whole, so a need of 10 takes all 20 bytes.
  expect(await source.reclaim(10, { includeOnlyHere: true })).toEqual({ bytes: 20, short: 0 })
  expect(await statuses()).toEqual(['complete', 'none', 'none'])
})

it("removes one chat's only copies, and leaves pinned chunks and other chats' files whole", async () => {
  const db = new ChatDatabase(`space-${Math.random()}`)
  const files = { direct: ['own', 'pinned', 'shared'], group: ['shared'], other: ['older'] }
  for (const hash of ['older', 'own', 'pinned', 'shared'])
    await db.fileChunks.put(hash, new Uint8Array(10), hash)
  for (const [id, chunks] of Object.entries(files)) {
    await db.chats.add(chatRow(id))
    await db.fileMetadata.add(fileRow({ id, chatId: id, chunks, downloadStatus: 'complete' }))
  }
  const membersOf = (chat: string) => (chat === 'group' ? 3 : 2)
  const space = new ChatSpace({ db, membersOf, heldElsewhere, pinned: (hash) => hash === 'pinned' })

  // Only `own` goes: the callback holds `pinned`, and the group's file also uses `shared`.
  expect(await chooseSpaceSource({ db, space }).dropOnlyHere('direct')).toBe(10)
  expect((await db.fileChunks.hashes()).sort()).toEqual(['older', 'pinned', 'shared'])
  const statuses = (await db.fileMetadata.toArray()).map(({ downloadStatus }) => downloadStatus)
  expect(statuses).toEqual(['none', 'complete', 'complete'])
})
