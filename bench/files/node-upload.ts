/*
 * Times the upload of a 1 GiB file to a local HTTP server against a plain `fetch`, and samples how
 * far the heap grows during such an upload. The set-up writes the file to disk and opens it as a
 * blob that reads from there, so its bytes need not sit in memory. A server thread throws away
 * what it receives, and both ways of uploading go to its port.
 */
import { once } from 'node:events'
import { openAsBlob } from 'node:fs'
import { mkdtemp, open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { Worker } from 'node:worker_threads'
import { uploadToNode } from '@/client/node/files/upload-to-node'
import { bench } from '../bench'

const SIZE = 2 ** 30
const SAMPLE_MS = 20

// Not the system's temp folder, which may be in memory.
const folder = await mkdtemp('node_modules/.cache/bench-upload-')
const path = join(folder, 'data.bin')
const written = await open(path, 'w')
// Writes 64 blocks of 16 MiB, so the set-up never holds the whole file.
for (let at = 0; at < SIZE; at += 2 ** 24) await written.write(new Uint8Array(2 ** 24))
await written.close()
const file = new File([await openAsBlob(path)], 'data.bin')

/** Takes uploads in a thread of its own, so that its memory does not count. */
const server = new Worker(
  `const { createServer } = require('node:http')
  const { parentPort } = require('node:worker_threads')
  const server = createServer((request, response) =>
    request.on('data', () => {}).on('end', () => response.writeHead(204).end()))
  server.listen(0, '127.0.0.1', () => parentPort.postMessage(server.address().port))`,
  { eval: true },
)
/**
 * The server listens on port 0, which lets the system choose a free port. The number is known only
 * once this message arrives.
 */
const [port] = (await once(server, 'message')) as [number]

const ticket = { id: 'id', url: '/bytes/id', token: 'token', expiresAt: '' }
const client = {
  command: async () => ({ ok: true, value: ticket }) as never,
  onReopen: () => () => {},
}
/**
 * The ticket's own URL is just a path, so this address is the only place from which the upload can
 * learn the port.
 */
const upload = () => uploadToNode(client, async () => ({ url: `ws://127.0.0.1:${port}/` }), file)

// The flag has to be set before the new context is created, because only contexts made afterwards
// have a `gc` function.
setFlagsFromString('--expose-gc')
const collectGarbage = runInNewContext('gc') as () => void

export default bench({
  in: 'node',
  async close() {
    await server.terminate()
    await rm(folder, { recursive: true })
  },
  measures: [
    {
      name: 'uploading 1 GiB to the local node',
      atMost: 1.1,
      async bare() {
        const response = await fetch(`http://127.0.0.1:${port}/`, { method: 'POST', body: file })
        if (!response.ok) throw new Error('The upload failed')
      },
      async ours() {
        await upload()
      },
    },
    {
      name: 'growth of the heap while 1 GiB is uploaded',
      atMost: 20,
      unit: 'MB',
      async ours() {
        // Garbage from the set-up or an earlier run would raise the starting figure and hide
        // growth.
        collectGarbage()
        const before = process.memoryUsage().heapUsed
        let peak = before
        // The peak is the highest of samples taken 20 ms apart. A heap that starts at 30 MB and is
        // seen at 42 MB gives 12.
        const timer = setInterval(() => {
          peak = Math.max(peak, process.memoryUsage().heapUsed)
        }, SAMPLE_MS)
        await upload()
        clearInterval(timer)
        return (peak - before) / 1e6
      },
    },
  ],
})
