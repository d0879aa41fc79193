/*
 * Times a patch that replaces all 10,000 file rows, from its sealed text until the listeners are
 * told, against bare decryption, parsing and filling a map. The module plays both ends: `node`
 * seals frames, `page` opens them, and a scripted client hands the records to the watcher. All
 * runs share these channels and the counter `seq`, so each patch must be opened and received in
 * the order in which it was sealed.
 */
import type { FileEntry } from '@/client/contract/types'
import { onNodeFilesChanged } from '@/client/node/files/file-changes'
import { nodeFileRow, watchChatFiles } from '@/client/node/files/file-rows'
import { counterIv, SealedChannel } from '@/client/node/link/sealed-channel'
import type { NodeRecord } from '@/client/node/readers'
import { base64ToUint8Array } from '@/protocol/encoding'
import { scriptedNode } from '@test/support/scripted-node'
import { bench } from '../bench'

const FILE_COUNT = 10_000
const CHAT = 'tea'

const key = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
  'encrypt',
  'decrypt',
])
const newChannel = () => new SealedChannel('', new Uint8Array(), key, key)
const [node, page] = [newChannel(), newChannel()]

let watchTag: unknown
/**
 * The client picks the tag of its watch, and the state and patches sent back have to carry the
 * same one.
 */
const { client, receive } = scriptedNode((frame) => {
  if ('watch' in frame) watchTag = frame.tag
})
watchChatFiles(client, CHAT)
let seq = 1
receive({ view: watchTag, seq, state: { files: nodeRows() } })

export default bench({
  in: 'node',
  measures: [
    {
      name: 'one patch replacing 10,000 of 10,000 files, until the screens are told',
      atMost: 3,
      async bare() {
        // The order inside the array matters, because `sealPatch` raises `seq`. For the first
        // patch `seq` is still 1 here, which gives counter 0 for the first frame that the channel
        // seals.
        const [iv, text] = [counterIv(seq - 1), await sealPatch()]
        const start = performance.now()
        const bytes = base64ToUint8Array(text)
        const opened = await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, bytes)
        const { ops } = JSON.parse(new TextDecoder().decode(opened)) as Patch
        const rows = new Map<string, unknown>()
        for (const row of ops[0]!.rows) rows.set(row.id, row)
        const elapsed = performance.now() - start
        // The page must not miss a frame.
        receive(await openFrame(text))
        return elapsed
      },
      async ours() {
        const text = await sealPatch()
        const stop = onNodeFilesChanged(() => (isTold = true))
        let isTold = false
        const start = performance.now()
        receive(await openFrame(text))
        const elapsed = performance.now() - start
        // The listener goes as soon as `receive` has returned, so a notice that came later would
        // fail the check below.
        stop()
        // Every row of a patch carries the patch's `seq` as `chunksHave`. Finding the current
        // number in a row shows that this patch was applied and not an earlier one.
        if (!isTold || nodeFileRow('file-0')?.chunksHave !== seq)
          throw new Error('The patch was not applied')
        return elapsed
      },
    },
  ],
})

const openFrame = async (text: string) => (await page.open(text)) as NodeRecord

interface Patch {
  ops: { rows: { id: string }[] }[]
}

function sealPatch(): Promise<string> {
  // Raised before the rows are built, so that the frame and its rows carry the same new number.
  seq++
  return node.seal({ patch: watchTag, seq, ops: [{ op: 'replace', rows: nodeRows() }] })
}

function nodeRows(): object[] {
  return Array.from({ length: FILE_COUNT }, (_, index) => ({
    id: `file-${index}`,
    name: `Photo ${index}.jpg`,
    mime: 'image/jpeg',
    size: 3_000_000 + index,
    state: 'partial' satisfies FileEntry['state'],
    chunksHave: seq,
    chunksTotal: 100_000,
    hash: 'a'.repeat(64),
    ts: 1_790_000_000_000_000 + index,
    author: { id: 'did:kiv:avatar-9aqhqqx3ccjqtk3z8r4j0pctv8syhbfa' },
    width: 320,
    height: 240,
  }))
}
