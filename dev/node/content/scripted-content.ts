import { Refused, type Frame } from '../frame'
import type { NodeContent } from './content'

type Answer = (params: Frame) => Frame | Promise<Frame>

/**
 * States and answers that a test hands to the node. They go before those of the engine, or stand
 * alone when the node runs without one.
 */
export class ScriptedContent implements NodeContent {
  readonly #states = new Map<string, Frame>()
  readonly #answers = new Map<string, Answer>()
  readonly #watchers = new Map<string, Set<(state: Frame) => void>>()

  readonly #files = new Map<string, { mime: string; bytes: Buffer }>()

  constructor(readonly engine?: NodeContent) {}

  get views(): string[] {
    return [...new Set([...(this.engine?.views ?? []), ...this.#states.keys()])]
  }

  get commands(): string[] {
    return [...new Set([...(this.engine?.commands ?? []), ...this.#answers.keys()])]
  }

  /** Serves this state to all watches of the view, whatever their parameters. */
  setState(view: string, state: Frame): void {
    this.#states.set(view, state)
    for (const watcher of this.#watchers.get(view) ?? []) watcher(state)
  }

  /** Sets the function that handles a command. It throws `Refused` to refuse the command. */
  setAnswer(command: string, answer: Answer): void {
    this.#answers.set(command, answer)
  }

  hasProfile(): boolean {
    const self = this.#states.get('profile')?.self
    return self ? true : (this.engine?.hasProfile() ?? false)
  }

  watch(view: string, params: Frame, onState: (state: Frame) => void): () => void {
    const state = this.#states.get(view)
    if (!state) {
      if (!this.engine) throw new Refused('unsupported', `no view "${view}"`)
      return this.engine.watch(view, params, onState)
    }
    const watchers = this.#watchers.get(view) ?? new Set()
    this.#watchers.set(view, watchers.add(onState))
    onState(state)
    return () => void watchers.delete(onState)
  }

  async command(name: string, params: Frame): Promise<Frame> {
    const answer = this.#answers.get(name)
    if (answer) return answer(params)
    if (!this.engine) throw new Refused('unknown_command')
    return this.engine.command(name, params)
  }

  /** Serves these bytes as a file of any chat. */
  setFile(id: string, mime: string, bytes: Buffer): void {
    this.#files.set(id, { mime, bytes })
  }

  async describeBytes(chat: string, id: string) {
    const file = this.#files.get(id)
    return file
      ? { size: file.bytes.length, mime: file.mime }
      : this.engine?.describeBytes(chat, id)
  }

  async readBytes(id: string, offset: number, length: number): Promise<Buffer> {
    const { bytes } = this.#files.get(id) ?? {}
    if (bytes) return bytes.subarray(offset, offset + length)
    if (!this.engine) throw new Refused('not_found')
    return this.engine.readBytes(id, offset, length)
  }

  async wipe(): Promise<void> {
    this.#states.clear()
    await this.engine?.wipe()
  }
}
