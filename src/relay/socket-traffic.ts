/**
 * How far sockets have come with what they were given. Marks are counts of bytes: one that is
 * reached has left the buffer.
 */
export class SocketTraffic {
  readonly #given = new WeakMap<WebSocket, number>()

  /** Answers the mark behind this text. */
  send(socket: WebSocket, text: string): number {
    const before = socket.bufferedAmount
    socket.send(text)
    const mark = (this.#given.get(socket) ?? 0) + socket.bufferedAmount - before
    this.#given.set(socket, mark)
    return mark
  }

  reached(socket: WebSocket): number {
    return (this.#given.get(socket) ?? 0) - socket.bufferedAmount
  }
}
