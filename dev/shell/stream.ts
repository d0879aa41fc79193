/*
 * Turns byte ranges of a file into decrypted chunks, sent as they are read. `open` registers a
 * plan under a new path, and a request for that path looks it up and pipes its range out. Chunks
 * that the disk lacks are first requested through the handler given to `onNeed`.
 */
import type { ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import type { StreamBridge } from '@/files/shell/desktop'
import type { StreamPlan } from '@/files/shell/types'
import { readPlainChunk } from './decrypt'
import type { ShellDisk } from './disk'
import { serve } from './serve'

/**
 * Starts a shell's `stream`: it serves plaintext ranges, and asks for the chunks it lacks. Each opening
 * has an address of its own. `respondOtherwise` answers all other requests.
 */
export async function startStream(
  disk: ShellDisk,
  respondOtherwise: (path: string, response: ServerResponse) => Promise<unknown> = async (
    _,
    response,
  ) => response.writeHead(404).end(),
) {
  const plans = new Map<string, { fileId: string; plan: StreamPlan }>()
  let opened = 0
  let need: Parameters<StreamBridge['onNeed']>[0] | undefined

  async function* readRange(fileId: string, plan: StreamPlan, start: number, end: number) {
    for (let index = Math.floor(start / plan.chunkSize); index * plan.chunkSize < end; index++) {
      const hashes = plan.chunks.slice(index, index + 1)
      // The handler is awaited, so that it can store the chunk before the read below.
      if (!disk.heldChunks(hashes).length) await need?.(fileId, hashes)
      const offset = index * plan.chunkSize
      const plain = await readPlainChunk(disk, plan, index)
      // With chunks of 100 bytes, the range 150 to 250 takes 50 to 100 of chunk 1, then 0 to 50 of
      // chunk 2. `subarray` cuts an end beyond the chunk.
      yield plain.subarray(Math.max(0, start - offset), end - offset)
    }
  }

  const server = await serve(async (path, request, response) => {
    const stream = plans.get(path)
    if (!stream) return respondOtherwise(path, response)
    const { fileId, plan } = stream
    // Other forms, such as "bytes=-500", do not match and get the whole file with status 200.
    const [range, from = 0, to] = /^bytes=(\d+)-(\d+)?$/.exec(request.headers.range ?? '') ?? []
    const start = Number(from)
    // The header's last byte is inclusive and `end` is not: "bytes=0-99" gives 100. An open range
    // ends at the file's size.
    const end = Math.min(Number(to ?? Infinity) + 1, plan.size)
    if (range && start >= end) return response.writeHead(416).end()
    response.writeHead(range ? 206 : 200, {
      'Accept-Ranges': 'bytes',
      'Content-Type': plan.mime,
      'Content-Length': end - start,
      ...(range && { 'Content-Range': `bytes ${start}-${end - 1}/${plan.size}` }),
    })
    return pipeline(readRange(fileId, plan, start, end), response)
  })

  const bridge: StreamBridge = {
    async open(fileId, plan) {
      const path = `${fileId}~${++opened}`
      plans.set(path, { fileId, plan })
      return server.url + encodeURIComponent(path)
    },
    async close(fileId) {
      // Drops all openings of the file. A response under way goes on, as it holds its own plan.
      for (const [path, stream] of plans) if (stream.fileId === fileId) plans.delete(path)
    },
    onNeed: (handler) => void (need = handler),
  }
  return { bridge, ...server }
}
