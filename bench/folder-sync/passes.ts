/*
 * Measures folder sync in two situations: a pass over a large folder in which nothing changed, and
 * a pass that uploads new files. While the module loads, it fills a folder of 10,000 files and
 * writes the database rows that make each of them count as already synced. The bare sides read the
 * same sources once, or send the same number of files one by one through the local client. The
 * idle folder is shared by all runs, while each sending run links a folder of its own.
 */
import { LocalClient } from '@/client/local/local-client'
import { pickedFromFile } from '@/files/describe/picked-file'
import { FolderItemIndex, folderItemKey } from '@/folder-sync/links/folder-item-index'
import { sendFilesAwaitingOutcome, sendFilesTo } from '@/stores/chat/file-sending'
import { contractDeps } from '@test/support/chat/contract'
import { fileRow } from '@test/support/files/file-row'
import { bench } from '../bench'
import { timed } from '../support/timed'
import { folderOwner } from '../support/folder-owner'

const IDLE_FILES = 10_000
const SENT_FILES = 500
const SENT_BYTES = 20_000

const { db, service, avatar, linkFolder } = await folderOwner()
const client = new LocalClient(contractDeps(service, () => avatar))

// ── A folder in which nothing has changed ──

const idle = await linkFolder('idle')
// Spreads the files over 100 folders of 100 files each: number 1234 becomes "folder 34/file
// 1234.txt".
for (let at = 0; at < IDLE_FILES; at++)
  idle.put(`folder ${at % 100}/file ${at}.txt`, new Uint8Array(), at)
const entries = await idle.bridge.list('/shared')
/**
 * The first 5,000 entries are seeded as existing items, and the last 5,000 get the rows of files
 * that went through the chat, so an idle pass meets both kinds.
 */
const synced = entries.slice(IDLE_FILES / 2)
await new FolderItemIndex(db).seedExisting('idle', entries.slice(0, IDLE_FILES / 2))
// The hash is an invented string, but the item, the file row and the collection value of one entry
// must carry the same one. If they differed, the pass could find work to do.
await db.folderSyncItems.bulkAdd(
  synced.map((entry) => ({
    linkId: 'idle',
    hash: `hash of ${entry.name}`,
    key: folderItemKey(entry),
    name: entry.name,
    syncedAt: new Date(),
  })),
)
await db.fileMetadata.bulkAdd(
  synced.map(({ name }) =>
    fileRow({ id: name, chatId: idle.chatId, hash: `hash of ${name}`, downloadStatus: 'complete' }),
  ),
)
// The id joins chat, owner, collection and key with a NUL character. The pointer's i is the id of
// the file row added above.
await db.collectionValues.bulkAdd(
  synced.map(({ name: key }) => ({
    id: [idle.chatId, avatar.did, 'files', key].join('\0'),
    chatId: idle.chatId,
    owner: avatar.did,
    name: 'files',
    key,
    pointer: { y: 'file', i: key },
    state: { n: key, z: 0, h: `hash of ${key}`, mt: 0 },
    ts: 1,
    author: avatar.did,
    recordId: key,
  })),
)

// ── Files on their way into the chat ──

let round = 0

/** Returns a linked folder with new files, since known content is not sent again. */
async function folderToSend() {
  // The counter gives each run a link name of its own: "sent 0", then "sent 1".
  const folder = await linkFolder(`sent ${round++}`)
  // 20,000 bytes stay below the 65,536 that one getRandomValues call can fill, so each file is
  // random throughout.
  for (let at = 0; at < SENT_FILES; at++)
    folder.put(`${at}.bin`, crypto.getRandomValues(new Uint8Array(SENT_BYTES)))
  return folder
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `a pass over ${IDLE_FILES} files with nothing to do`,
      atMost: 1.5,
      // Reads the folder list and the three stored sets once each, without comparing them.
      async bare() {
        await idle.bridge.list('/shared')
        await db.folderSyncItems.where({ linkId: 'idle' }).toArray()
        await db.fileMetadata.where({ chatId: idle.chatId }).toArray()
        await service.collections.values(idle.chatId, avatar.did, 'files')
      },
      async ours() {
        const { failed, uploaded, downloaded } = await idle.run()
        // A pass that moved or failed a file did other work than the one being measured, so its
        // figure must not count.
        if (failed || uploaded || downloaded) throw new Error('The pass was not idle')
      },
    },
    {
      name: `sending ${SENT_FILES} files of ${SENT_BYTES / 1000} KB`,
      atMost: 1.5,
      async bare() {
        // Linking and filling the folder happens before the clock starts.
        const { bridge, chatId } = await folderToSend()
        return timed(async () => {
          for (let at = 0; at < SENT_FILES; at++) {
            const name = `${at}.bin`
            const file = new File([await bridge.readChunk('', name, 0, SENT_BYTES)], name)
            const [fileId = ''] = await sendFilesAwaitingOutcome(client, chatId, () =>
              sendFilesTo(client, chatId, [pickedFromFile(file)]),
            )
            // Each file is followed by its entry in the files collection, so the bare side pays
            // for one upload and one collection write per file.
            await client.command('collection.write', {
              chat: chatId,
              owner: avatar.did,
              name: 'files',
              key: name,
              pointer: { y: 'file', i: fileId },
              state: { n: name, z: SENT_BYTES, h: '0'.repeat(64), mt: 1 },
              now: true,
            })
          }
        })
      },
      async ours() {
        const { run } = await folderToSend()
        return timed(async () => {
          if ((await run()).uploaded !== SENT_FILES) throw new Error('A file was not sent')
        })
      },
    },
  ],
})
