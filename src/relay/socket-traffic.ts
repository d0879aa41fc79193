interface SocketProgress {
  queued: number
  acked: number
  /** When the last ack arrived, from `performance.now()`. */
  ackedAt: number
}

/**
 * Tracks how much of each socket's data has been written and acknowledged. A "mark" is the byte
 * offset at the end of one message.
 */
export class SocketTraffic {
  readonly #lines = new WeakMap<WebSocket, SocketProgress>()

  /** Sends the text and returns its mark: the socket's byte offset at the end of the text. */
  send(socket: WebSocket, text: string): number {
    const line = this.of(socket)
    const before = socket.bufferedAmount
    socket.send(text)
    return (line.queued += socket.bufferedAmount - before)
  }

  /** Records that the relay has acknowledged the message with this mark. */
  noteAck(socket: WebSocket, mark: number): void {
    const line = this.of(socket)
    if (mark <= line.acked) return
    line.acked = mark
    line.ackedAt = performance.now()
  }

  /** Returns how many bytes have left the socket's buffer so far. */
  bytesFlushed(socket: WebSocket): number {
    return this.of(socket).queued - socket.bufferedAmount
  }

  of(socket: WebSocket): SocketProgress {
    const line = this.#lines.get(socket) ?? { queued: 0, acked: 0, ackedAt: -Infinity }
    this.#lines.set(socket, line)
    return line
  }
}
