/*
 * Follows one chat while its rows in the database are deleted and added, and counts how often the
 * whole chat is read through the file service.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import { until } from '@test/support/until'
import type { FileService } from '@/files/service/file-service'
import { db } from '@/storage/database'
import { fileStorePorts } from './ports'
import { followChatFiles } from './follow-chat-files'

test("lists a chat's new files, drops deleted ones, and reads the whole chat only once", async () => {
  const getChatFiles = vi.fn<FileService['getChatFiles']>((chatId) =>
    db.fileMetadata.where({ chatId }).toArray(),
  )
  const service: Pick<FileService, 'getChatFiles'> = { getChatFiles }
  fileStorePorts.fill({ whenFileService: async () => service as FileService })
  await db.fileMetadata.bulkAdd([
    fileRow({ id: 'rules', chatId: 'tea' }),
    fileRow({ id: 'budget', chatId: 'tea' }),
  ])
  let listed: string[] = []
  const fail = vi.fn()
  // The returned function becomes the test's cleanup, so it runs even if an assertion fails.
  // Sorting makes the order of the files irrelevant.
  onTestFinished(
    followChatFiles('tea', (files) => (listed = files.map(({ id }) => id).toSorted()), fail),
  )
  await until(() => expect(listed).toEqual(['budget', 'rules']))

  await db.fileMetadata.update('budget', { isDeleted: true })
  // Only song may join the list: cover is a part of song, and other belongs to another chat.
  await db.fileMetadata.bulkAdd([
    fileRow({ id: 'song', chatId: 'tea' }),
    fileRow({ id: 'cover', chatId: 'tea', role: 'cover', partOf: 'song' }),
    fileRow({ id: 'other', chatId: 'work' }),
  ])
  await until(() => expect(listed).toEqual(['rules', 'song']))
  expect(getChatFiles).toHaveBeenCalledOnce()
  expect(fail).not.toHaveBeenCalled()
})
