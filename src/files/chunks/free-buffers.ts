import type { Bytes } from '@/protocol/encoding'

let discardingPort: MessagePort | undefined

/**
 * Frees the memory of these arrays at once, and leaves them empty. During a long run of large
 * allocations Chromium collects garbage ever more rarely, so memory would grow with the file.
 */
export function freeBuffers(...arrays: Bytes[]): void {
  // `ArrayBuffer.transfer(0)` does not help: Chromium keeps what its own APIs have allocated.
  discardingPort ??= openDiscardingPort()
  const buffers = arrays.map(({ buffer }) => buffer)
  discardingPort.postMessage(null, buffers)
}

/** Returns a port whose other end is closed, so that whatever is transferred to it is dropped. */
function openDiscardingPort(): MessagePort {
  const { port1, port2 } = new MessageChannel()
  port2.close()
  return port1
}
