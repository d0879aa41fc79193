/*
 * Exercises the files view end to end: rows go into the database, LocalClient's watch delivers
 * lists, and the assertions look at the newest one. The whole test is one sequence, so each step
 * relies on the rows and deliveries left by those before it. A shared `values` array records each
 * delivery, which lets later steps compare object identity and count deliveries.
 */
import { expect, test } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { ChatDatabase } from '@/storage/database'
import type { FileMetadataRow } from '@/storage/schema'
import type { FileEntry } from '../../contract/types'
import { LocalClient } from '../local-client'

const db = new ChatDatabase()

const file = (id: string, more: Partial<FileMetadataRow> = {}): FileMetadataRow =>
  fileRow({ id, chatId: 'c', senderDid: 'anna', createdAt: new Date(1), ...more })

function watch(includeParts: boolean, holding: Record<string, string> = {}) {
  const values: FileEntry[][] = []
  // The lookup happens at call time, so a test can change the stall reason by editing `holding`
  // while the watch runs.
  const files = { db, stalledOf: (_: string, id: string) => holding[id] }
  const stop = new LocalClient({ files }).watch('files', { chat: 'c', includeParts }, (value) =>
    values.push(value.files),
  )
  const expectSoon = (check: (files: FileEntry[]) => void) => until(() => check(values.at(-1)!))
  return { values, stop, expectSoon }
}

test("lists a chat's files and updates their entries as a download progresses", async () => {
  await db.fileMetadata.bulkPut([
    file('song', {
      createdAt: new Date(2),
      name: 'a.mp3',
      mime: 'audio/mpeg',
      size: 9,
      hash: 'h',
      chunks: ['1', '2'],
      downloadStatus: 'none',
      info: [{ t: 'id3', v: { TIT2: 'Song', TPE1: 'Anna' } }],
      duration: 3,
      coverFileId: 'cover',
    }),
    file('cover', { role: 'cover', partOf: 'song', downloadStatus: 'complete' }),
    file('old', { isDeleted: true, downloadStalled: 'no-answer' }),
    file('elsewhere', { chatId: 'd' }),
  ])
  // Filled only later: the first list must show no stall reason for the song.
  const holding: Record<string, string> = {}
  const whole = watch(true)
  const { values, stop, expectSoon } = watch(false, holding)
  await expectSoon((files) =>
    expect(files).toEqual([
      {
        id: 'song',
        chatId: 'c',
        name: 'a.mp3',
        mime: 'audio/mpeg',
        size: 9,
        hash: 'h',
        state: 'announced',
        chunksHave: 0,
        chunksTotal: 2,
        deleted: false,
        author: { id: 'anna' },
        info: [{ t: 'id3', v: { TIT2: 'Song', TPE1: 'Anna' } }],
        title: 'Song',
        artist: 'Anna',
        duration: 3,
        coverId: 'cover',
        createdAt: new Date(2),
      },
      expect.objectContaining({ id: 'old', deleted: true, stalled: 'no-answer', name: '' }),
    ]),
  )
  // The song has the later date. The cover and the old file share date 1, so sorting leaves them
  // in the order they were read.
  await whole.expectSoon((files) =>
    expect(files.map(({ id }) => id)).toEqual(['song', 'cover', 'old']),
  )
  whole.stop()

  // Many chunks arrive in quick succession, also for another chat.
  const [[song, old] = []] = values
  // The count runs past the song's two chunks, and the view passes it on as it is: 20 of 2.
  for (let downloadedChunks = 1; downloadedChunks <= 20; downloadedChunks++) {
    await db.fileMetadata.update('song', { downloadStatus: 'partial', downloadedChunks })
    await db.fileMetadata.update('elsewhere', { downloadedChunks })
  }
  await expectSoon((files) => expect(files[0]).toMatchObject({ state: 'partial', chunksHave: 20 }))
  expect(values.at(-1)![0]).not.toBe(song)
  // The row of the old file was not written, so its entry must still be the same object as in the
  // first list.
  expect(values.at(-1)![1]).toBe(old)

  // A stalled download no longer updates its row, so the reason must come from the source.
  await db.fileMetadata.update('song', { downloadActive: true })
  await expectSoon((files) => expect(files[0]).toMatchObject({ downloading: true }))
  // This edit triggers nothing by itself. Deleting another row starts the rebuild, which reads the
  // song again because its shown entry is downloading.
  holding.song = 'idle-holder'
  await db.fileMetadata.delete('old')
  await expectSoon((files) => expect(files).toMatchObject([{ id: 'song', stalled: 'idle-holder' }]))

  await db.fileMetadata.update('song', { downloadActive: undefined })
  await expectSoon((files) => expect(files[0]).not.toHaveProperty('downloading'))
  const { length } = values
  await db.fileMetadata.update('elsewhere', { downloadedChunks: 21 })
  // Longer than the 100 ms between rebuilds, so an unwanted delivery would have time to show up.
  await sleep(150)
  expect(values).toHaveLength(length)
  stop()
  await db.fileMetadata.clear()
  await sleep(150)
  expect(values).toHaveLength(length)
})
