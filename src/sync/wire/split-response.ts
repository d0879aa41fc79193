/*
 * Fills frames in a fixed order: chunks, `dd` answers, loose events, `srec` records, then `spl`
 * buckets. Each item is measured once and handed to the packer, which starts a new frame when the
 * running total would pass the limit. A chunk, or an answer without `ids`, that is too big even
 * for an empty follow-up frame is broken into its events. `finish` must come last, because it
 * stores the frame still being filled.
 */
import { type ChunkResponse, MAX_SYNC_FRAME_BYTES, type SyncEvent } from './frames'

/**
 * Splits an oversized response into several self-contained frames. Sizes are in characters of JSON.
 */
export function splitResponseFrames(
  response: ChunkResponse,
  limit = MAX_SYNC_FRAME_BYTES,
  onOversize?: (eventId: string, size: number) => void,
): ChunkResponse[] {
  if (sizeOf(response) <= limit) return [response]
  const { chunks, events = [], dd = [], spl = {}, srec = [], more, ...header } = response
  const { T, S, D, rid, rt } = response
  const short = { T, S, D, ...(rid && { rid }), ...(rt && { rt }) }
  const first = { ...header, chunks: [], ...(response.srec && { srec: [] }) }
  const packer = new FramePacker(first, { ...short, chunks: [] }, limit)

  const addEvent = (event: SyncEvent): void => {
    const size = sizeOf(event) + 1
    // An event is not divided further, so an oversized one is reported but still sent, in a frame
    // that exceeds the limit.
    if (!packer.fitsAlone(size)) onOversize?.(event.id, size)
    packer.add(size, (frame) => (frame.events ??= []).push(event))
  }
  for (const chunk of chunks) {
    const size = sizeOf(chunk) + 1
    if (packer.fitsAlone(size)) packer.add(size, (frame) => frame.chunks.push(chunk))
    else chunk.events.forEach(addEvent)
  }
  for (const answer of dd) {
    const size = sizeOf(answer) + 1
    // An id list cannot be split into events, so it is sent whole.
    if (answer.ids || packer.fitsAlone(size))
      packer.add(size, (frame) => (frame.dd ??= []).push(answer))
    else answer.events.forEach(addEvent)
  }
  events.forEach(addEvent)
  for (const record of srec)
    packer.add(sizeOf(record) + 1, (frame) => (frame.srec ??= []).push(record))
  for (const [partition, buckets] of Object.entries(spl))
    for (const [bucket, ids] of Object.entries(buckets))
      packer.add(sizeOf({ [partition]: { [bucket]: ids } }), (frame) => {
        frame.spl = { ...frame.spl, [partition]: { ...frame.spl?.[partition], [bucket]: ids } }
      })
  return packer.finish(more)
}

const sizeOf = (value: unknown): number => JSON.stringify(value).length

/**
 * Packs items into frames up to a size limit. The first frame's extra header fields are not
 * repeated.
 */
class FramePacker {
  readonly #frames: ChunkResponse[] = []
  readonly #baseSize: number
  #size: number

  constructor(
    private frame: ChunkResponse,
    private readonly next: ChunkResponse,
    private readonly limit: number,
  ) {
    this.#size = sizeOf({ ...frame, events: [], dd: [] })
    this.#baseSize = sizeOf({ ...next, events: [], dd: [] })
  }

  fitsAlone = (size: number): boolean => this.#baseSize + size <= this.limit

  add(size: number, put: (frame: ChunkResponse) => unknown): void {
    if (this.#size + size > this.limit) this.#close()
    put(this.frame)
    this.#size += size
  }

  finish(more: true | undefined): ChunkResponse[] {
    // With `more`, even an empty frame is stored, since the flag travels on the last one.
    if (more) this.#frames.push({ ...this.frame, more })
    else this.#close()
    return this.#frames
  }

  #close(): void {
    const { chunks, events, dd, spl, srec } = this.frame
    if (chunks.length || events || dd || spl || srec) this.#frames.push(this.frame)
    // `next` serves every later frame, so each needs its own `chunks` array; a shared one would
    // collect the chunks of all.
    this.frame = { ...this.next, chunks: [] }
    this.#size = this.#baseSize
  }
}
