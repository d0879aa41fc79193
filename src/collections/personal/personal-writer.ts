import { errorMessageOf, logError } from '@/base/errors'
import { plainCopy } from '@/base/plain-copy'
import { SharedRuns } from '@/base/shared-runs'
import type { PersonalFacade, PersonalWrite } from './hooks'
import type { PersonalRecordBody, StorageTarget } from './record-store'

const RETRY_MS = 1000

export interface WaitingWrite extends Omit<PersonalWrite, 'body'> {
  /** A function, because the owner may not be known yet. Undefined removes the value. */
  body: ((owner: string) => PersonalRecordBody) | undefined
}

/**
 * Writes personal records. Until the storage chat, the seat and the hot key are there, it keeps the
 * last write for each key.
 */
export class PersonalWriter {
  #target: StorageTarget | undefined
  /** Queued writes by owner. Those made before any identity is known wait under ''. */
  readonly #waiting = new Map<string, Map<string, WaitingWrite>>()
  readonly #flushes = new SharedRuns(() => this.#flush())
  #retry: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly facade: Pick<PersonalFacade, 'canWrite' | 'write'>) {}

  /** Writes that wait for another identity stay queued until it is the target again. */
  setTarget(target: StorageTarget | undefined): void {
    const unowned = [...this.#queueOf('').values()]
    this.#waiting.delete('')
    this.#target = target
    for (const write of unowned) this.write(write)
    this.#flushSoon()
  }

  write(write: WaitingWrite): void {
    this.#queueOf(this.#target?.owner ?? '').set(`${write.name}\0${write.key}`, write)
    this.#flushSoon()
  }

  /** Does not wait for anything that is missing. Resolves to true if the record was written. */
  async writeNow({ body, ...write }: WaitingWrite, target = this.#target): Promise<boolean> {
    if (!target) return false
    try {
      const plain = body && plainCopy(body(target.owner))
      await this.facade.write(target, { ...write, body: plain })
      return true
    } catch (error) {
      // Never log the state: it may hold keys.
      console.warn(`[PersonalState] ${write.name} ${write.key} not written:`, errorMessageOf(error))
      return false
    }
  }

  #queueOf(owner: string): Map<string, WaitingWrite> {
    if (!this.#waiting.has(owner)) this.#waiting.set(owner, new Map())
    return this.#waiting.get(owner)!
  }

  #flushSoon(): void {
    clearTimeout(this.#retry)
    this.#flushes.run('').catch(logError('[PersonalState] Waiting writes:'))
  }

  async #flush(): Promise<void> {
    const target = this.#target
    const queue = target && this.#queueOf(target.owner)
    if (!target || !queue?.size) return
    if (!(await this.facade.canWrite(target))) {
      clearTimeout(this.#retry)
      if (this.#target) this.#retry = setTimeout(() => this.#flushSoon(), RETRY_MS)
      return
    }
    for (const [slot, write] of queue) {
      queue.delete(slot)
      if (await this.writeNow(write, target)) continue
      if (await this.facade.canWrite(target)) continue
      // The hot key changed on another device meanwhile.
      if (!queue.has(slot)) queue.set(slot, write)
      return this.#flushSoon()
    }
  }
}
