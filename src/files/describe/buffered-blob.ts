import type { Bytes } from './bytes'

const BUFFER_BYTES = 64 * 1024

/** Reads ranges of a blob through a buffer, because even a tiny read of a file is slow. */
export class BufferedBlob {
  #buffer: Bytes = new Uint8Array()
  #bufferStart = 0

  constructor(private readonly blob: Blob) {}

  get size(): number {
    return this.blob.size
  }

  /** Returns fewer than `length` bytes at the end of the blob. */
  async read(start: number, length: number): Promise<Bytes> {
    const end = Math.min(start + length, this.size)
    if (start >= end) return new Uint8Array()
    if (start < this.#bufferStart || end > this.#bufferStart + this.#buffer.length) {
      const slice = this.blob.slice(start, start + Math.max(length, BUFFER_BYTES))
      this.#buffer = new Uint8Array(await slice.arrayBuffer())
      this.#bufferStart = start
    }
    return this.#buffer.subarray(start - this.#bufferStart, end - this.#bufferStart)
  }
}
