type Listener = (detail: unknown) => unknown

/** A plugin's events. One that comes before its listener is kept for the first listener. */
export class PluginEvents {
  readonly #listeners = new Map<string, Set<Listener>>()
  #waiting: { event: string; detail: unknown }[] = []

  readonly addListener = async (event: string, listener: Listener) => {
    const listeners = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, listeners.add(listener))
    const kept = this.#waiting.filter((waiting) => waiting.event === event)
    this.#waiting = this.#waiting.filter((waiting) => waiting.event !== event)
    for (const { detail } of kept) this.emit(event, detail)
    return { remove: () => void listeners.delete(listener) }
  }

  emit(event: string, detail: unknown = {}): void {
    const listeners = this.#listeners.get(event)
    if (!listeners?.size) return void this.#waiting.push({ event, detail })
    for (const listen of listeners) void callPage(listen, detail)
  }
}

/** A listener fails if its page has been closed. */
async function callPage(listen: Listener, detail: unknown): Promise<void> {
  try {
    await listen(detail)
  } catch {}
}
