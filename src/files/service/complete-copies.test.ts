/*
 * Checks that completeFromCopy starts no `where` query on the file table when no chunk of the
 * announced file is stored here.
 */
import { expect, it, vi } from 'vitest'
import { opaqueId } from '@/protocol/encoding'
import { ChatDatabase } from '@/storage/database'
import { completeFromCopy } from './complete-copies'
import { rowFromDescriptor } from './file-rows'

it('does not read the other announcements of a file that is not here, however many there are', async () => {
  // The random name gives the test an empty database of its own, so the chunk named below cannot
  // be present.
  const db = new ChatDatabase(opaqueId())
  const body = { chunks: ['chunk'], chunkSize: 1, ek: 'key', iv: 'iv', hash: 'root' }
  const file = { id: 'file', name: 'film.mp4', mime: 'video/mp4', size: 1, ...body }
  const reads = vi.spyOn(db.fileMetadata, 'where')
  const deps = { db, getMyDid: async () => 'did:anna', mayRead: async () => true }
  const otherHolders = { isServedBy: async () => false }
  await completeFromCopy({ ...deps, otherHolders }, rowFromDescriptor(file, 'chat', 'did:eve'))
  expect(reads).not.toHaveBeenCalled()
})
