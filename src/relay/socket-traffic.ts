interface Line {
  given: number
  acked: number
  /** Milliseconds. */
  ackedAt: number
}

/**
 * How far sockets have come with what they were given. A mark is the count of bytes up to the end of
 * one text.
 */
export class SocketTraffic {
  readonly #lines = new WeakMap<WebSocket, Line>()

  /** Answers the mark of this text. */
  send(socket: WebSocket, text: string): number {
    const line = this.of(socket)
    const before = socket.bufferedAmount
    socket.send(text)
    return (line.given += socket.bufferedAmount - before)
  }

  /** The relay has answered the text with this mark. */
  noteAck(socket: WebSocket, mark: number): void {
    const line = this.of(socket)
    if (mark <= line.acked) return
    line.acked = mark
    line.ackedAt = performance.now()
  }

  /** The mark up to which everything has left the socket's buffer. */
  left(socket: WebSocket): number {
    return this.of(socket).given - socket.bufferedAmount
  }

  of(socket: WebSocket): Line {
    const line = this.#lines.get(socket) ?? { given: 0, acked: 0, ackedAt: -Infinity }
    this.#lines.set(socket, line)
    return line
  }
}
