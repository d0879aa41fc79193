/*
 * Measures how fast a file whose chunks are already stored locally is written into a linked
 * folder. One film is sent into the chat while the module loads, and each run writes it out again.
 * The bare side goes through the same stages by hand: load, cipher, hash, join and write in
 * slices.
 */
import { chunkSizeFor } from '@/files/chunks/layout'
import { bench } from '../bench'
import { timed } from '../support/timed'
import { folderOwner } from '../support/folder-owner'

const FILM_BYTES = 256 * 2 ** 20
const SLICE_BYTES = 4 * 2 ** 20

const { db, service, linkFolder } = await folderOwner()
const files = await service.whenFileService()
const film = await linkFolder('film')
const block = new Blob([new Uint8Array(2 ** 21)])
/**
 * 256 MiB divide into exactly 128 blocks of 2 MiB, so no slicing is needed.
 */
const filmId = await files.sendFile(
  film.chatId,
  new File(Array<Blob>(FILM_BYTES / block.size).fill(block), 'film.bin'),
)
// A recent file without a path would make the pass wait for one, so the film is made to look old.
await db.fileMetadata.update(filmId, { createdAt: new Date(0) })

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'writing 256 MiB that are here into the folder',
      atMost: 1.4,
      async bare() {
        const row = (await files.getFileMetadata(filmId))!
        const key = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
          'encrypt',
        ])
        const chunkSize = chunkSizeFor(FILM_BYTES)
        const plain: Blob[] = []
        for (const hash of row.chunks) {
          const sealed = (await db.fileChunks.get(hash))!
          // Encrypting takes as long as decrypting, and needs no valid tag.
          const iv = new Uint8Array(12)
          await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, sealed)
          // An empty buffer of chunk size stands for the decrypted bytes: it costs the same to
          // hash and to write.
          const bytes = new Uint8Array(chunkSize)
          await crypto.subtle.digest('SHA-256', bytes)
          plain.push(new Blob([bytes]))
        }
        const bytes = new Blob(plain)
        for (let start = 0; start < bytes.size; start += SLICE_BYTES) {
          const slice = await bytes.slice(start, start + SLICE_BYTES).arrayBuffer()
          // The last argument is false for the first slice and true for those after it.
          await film.bridge.writeChunk('/shared', 'film', new Uint8Array(slice), start > 0)
        }
        await film.bridge.commit('/shared', 'film')
        film.files.clear()
      },
      async ours() {
        // Without its item row the film counts as not yet written, so each run starts afresh. The
        // folder is emptied afterwards even if the pass throws.
        await db.folderSyncItems.where({ linkId: 'film' }).delete()
        return timed(async () => {
          if ((await film.run()).downloaded !== 1) throw new Error('The film was not written')
        }).finally(() => film.files.clear())
      },
    },
  ],
})
