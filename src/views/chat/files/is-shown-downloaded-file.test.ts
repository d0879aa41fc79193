/*
 * Checks that a finished download from a blocked person is left out of the gallery, and that being
 * the requested file overrides the block. Each row's id equals its sender's DID, so one string
 * names both the person and the file.
 */
import { expect, it } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { fileRow } from '@test/support/files/file-row'
import { useBlockedList } from '@/stores/blocked-list'
import { isShownDownloadedFile } from './is-shown-downloaded-file'

it('leaves the photos of a blocked person out of the gallery, unless one is asked for', () => {
  const { contract } = fakeStores()
  contract.push('blocked', { blocked: [{ did: 'did:boris', ts: 1 }] })
  useBlockedList()
  const [his, hers] = ['did:boris', 'did:clara'].map((senderDid) =>
    fileRow({ id: senderDid, chatId: 'tea', senderDid, downloadStatus: 'complete' }),
  )
  const shown = (requested: string) =>
    [his!, hers!].map((file) => isShownDownloadedFile(file, requested))
  expect(shown('did:clara')).toEqual([false, true])
  expect(shown('did:boris')).toEqual([true, true])
})
