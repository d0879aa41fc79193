import { RawClient } from '@dev/relay/raw-client'
import { base64ToUint8Array, type Bytes, bytesToHex, uint8ArrayToBase64 } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'

// Baselines for the file benchmarks: the least that sending and fetching a file can cost. They keep
// chunks in the same rows as the app does.

const CHAT = 'dev:bare-files'
const IN_FLIGHT = 16
const { subtle } = crypto
// Each chunk has its own IV, so that equal plaintext does not give equal hashes.
const cipher = (index: number) => ({ name: 'AES-GCM', iv: Uint32Array.of(index, 0, 0) })
const key = await subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
  'encrypt',
  'decrypt',
])

const sha256 = async (bytes: BufferSource) =>
  bytesToHex(new Uint8Array(await subtle.digest('SHA-256', bytes)))

function putRow(db: ChatDatabase, hash: string, bytes: Bytes | ArrayBuffer): Promise<unknown> {
  const [data, now] = [new Blob([bytes]), new Date()]
  return db.fileBlobs.put({ hash, data, size: data.size, createdAt: now, usedAt: now })
}

// The cast is safe: `putRow` wrote the row.
const readRow = async (db: ChatDatabase, hash: string) =>
  ((await db.fileBlobs.get(hash))!.data as Blob).arrayBuffer()

/** Hashes, encrypts and stores a file chunk by chunk, and returns the chunks' hashes. */
export async function bareSend(db: ChatDatabase, file: Blob, chunkSize: number): Promise<string[]> {
  const hashes: string[] = []
  for (let start = 0; start < file.size; start += chunkSize) {
    const plain = await file.slice(start, start + chunkSize).arrayBuffer()
    await sha256(plain)
    const encrypted = await subtle.encrypt(cipher(hashes.length), key, plain)
    const hash = await sha256(encrypted)
    await putRow(db, hash, encrypted)
    hashes.push(hash)
  }
  return hashes
}

/** Moves chunks from one database to another over the relay, then decrypts and hashes them. */
export async function bareFetch(
  relay: string,
  from: ChatDatabase,
  to: ChatDatabase,
  hashes: string[],
): Promise<number> {
  const [sender, receiver] = [await connect(relay), await connect(relay)]
  const start = performance.now()
  const arrivals = new Map<string, (data: string) => void>()
  receiver.onmessage = ({ data }: MessageEvent<string>) => {
    const { id, b } = JSON.parse(data) as { id: string; b: string }
    arrivals.get(id)?.(b)
  }
  const queue = hashes.values()
  const moveChunks = async () => {
    for (const id of queue) {
      const arrived = new Promise<string>((resolve) => arrivals.set(id, resolve))
      const b = uint8ArrayToBase64(new Uint8Array(await readRow(from, id)))
      sender.send(JSON.stringify({ v: 3, id, c: CHAT, ts: 1.7e15, e: 'e', cl: 'b', b }))
      const bytes = base64ToUint8Array(await arrived)
      arrivals.delete(id)
      await putRow(to, await sha256(bytes), bytes)
    }
  }
  await Promise.all(Array.from({ length: IN_FLIGHT }, moveChunks))
  for (const [index, hash] of hashes.entries())
    await sha256(await subtle.decrypt(cipher(index), key, await readRow(to, hash)))
  const taken = performance.now() - start
  sender.close()
  receiver.close()
  return taken
}

async function connect(relay: string): Promise<WebSocket> {
  const socket = new WebSocket(relay)
  await (await new RawClient(socket).opened()).enter(CHAT)
  socket.onmessage = null
  return socket
}
