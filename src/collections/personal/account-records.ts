import { errorMessageOf, logError } from '@/base/errors'
import { Listeners } from '@/base/listeners'
import { plainCopy } from '@/base/plain-copy'
import { SharedRuns } from '@/base/shared-runs'
import { canonicalJson } from '@/protocol/encoding'
import type { PersonalRecordBody, PersonalValue, StorageTarget } from './record-store'

const RETRY_MS = 1000

type Stop = () => void

/** The account as this device knows it. */
export interface SharedAccount {
  /** Undefined until there is an identity with a storage chat. */
  target: StorageTarget | undefined
  /** Whether this device takes up what the account's other devices publish. */
  syncing: boolean
  /**
   * Whether this device has synced everything that the account's other devices wrote. Only then
   * does a missing record mean that the account does not have it.
   */
  isCaughtUp: boolean
}

/** One collection of an identity in the account's storage chat. */
export interface AccountPlace extends StorageTarget {
  name: string
}

export interface WriteOptions {
  /** When the value was set (µs), if that was earlier. */
  setAt?: number | undefined
  /** Writes and sends at once, or rejects. Otherwise the write can wait for the account's keys. */
  now?: boolean | undefined
  /** The DID of the identity whose record it is, if that is not the current one. */
  owner?: string | undefined
  /** "auto" for what the user has not done just now. A local node counts only "user" as activity. */
  origin?: 'user' | 'auto' | undefined
}

/** The collections that hold the account's records: in the page's engine, or in a local node. */
export interface AccountCollections {
  /** Calls the listener as soon as the collection can be read, and after every change of its values. */
  watch(place: AccountPlace, listener: () => void): Stop
  /** Calls the listener after every change of the removals, also of keys that had no value here. */
  watchRemovals(place: AccountPlace, listener: () => void): Stop
  value(place: AccountPlace, key: string): Promise<PersonalValue | undefined>
  values(place: AccountPlace): Promise<readonly PersonalValue[]>
  /** Maps each key whose newest record is a removal to that record's time (µs). */
  removals(place: AccountPlace): Promise<Map<string, number>>
  /** Whether the owner's seat and hot key have arrived. */
  canWrite(target: StorageTarget): Promise<boolean>
  /** Writes a record, or removes the value if there is no body. Rejects if that is refused. */
  store(
    place: AccountPlace,
    key: string,
    body: PersonalRecordBody | undefined,
    options: WriteOptions,
  ): Promise<void>
}

/** All that one of the account's collections holds at one moment. */
export interface AccountSnapshot extends Omit<SharedAccount, 'target' | 'syncing'> {
  place: AccountPlace
  /** Whether it is the first since this device began to follow the collection. */
  isFirst: boolean
  values: readonly PersonalValue[]
  removals: () => Promise<Map<string, number>>
}

/** One kind of thing that an account's devices share through a collection of its own. */
export interface SharedThing {
  /** The name of the collection. */
  readonly name: string
  /** Set if a removal matters even if it is the only record of a key that ever arrives. */
  readonly followsRemovals?: boolean
  /** Takes over what the collection holds. Called at first, and after every change. */
  apply(snapshot: AccountSnapshot): unknown
  /** Writes what this device adds to the collection. Called whenever the account has changed. */
  publish?(): unknown
  /** Starts to write what changes on this device. Returns a stop function. */
  start?(): Stop
}

/** A body, or a function of the owner's DID, which may not be known yet. */
type Body = PersonalRecordBody | ((owner: string) => PersonalRecordBody) | undefined

interface QueuedWrite {
  name: string
  key: string
  body: Body
  options: WriteOptions
}

/**
 * The records through which an account's devices share what belongs to the account: settings, folders,
 * contacts, pins and more. Records can be written before the account is known.
 */
export class AccountRecords {
  #collections: AccountCollections | undefined
  #account: SharedAccount | undefined
  /** The things that are followed, and whether each was applied since this device has caught up. */
  readonly #inStep = new Map<Pick<SharedThing, 'name'>, boolean>()
  readonly #accountChanged = new Listeners('[AccountRecords] A listener failed:')
  /** The last write for each key, by owner. Those made before any identity is known wait under ''. */
  readonly #waiting = new Map<string, Map<string, QueuedWrite>>()
  readonly #flushes = new SharedRuns(() => this.#flush())
  #retry: ReturnType<typeof setTimeout> | undefined

  /**
   * Starts to use these collections. `watchAccount` calls its listener at once, and whenever the account
   * may have changed. Returns a stop function.
   */
  connect(
    collections: AccountCollections,
    watchAccount: (listener: (account: SharedAccount) => void) => Stop,
  ): Stop {
    this.#collections = collections
    const stop = watchAccount((account) => {
      if (JSON.stringify(account) !== JSON.stringify(this.#account)) this.#accountIs(account)
    })
    return () => {
      stop()
      this.#accountIs(undefined)
    }
  }

  /** Undefined until the account has a storage chat. */
  get target(): StorageTarget | undefined {
    return this.#account?.target
  }

  /** Calls the listener whenever another identity, storage chat or sync state holds. */
  onAccountChanged = (listener: () => void): Stop => this.#accountChanged.add(listener)

  /** Whether this device has caught up with the account, and has applied all that the collection holds. */
  isInStep(name: string): boolean {
    const following = [...this.#inStep].filter(([thing]) => thing.name === name)
    return following.length > 0 && following.every(([, isInStep]) => isInStep)
  }

  /** Returns the value of a key in one of the current identity's collections. */
  async read(name: string, key: string): Promise<PersonalValue | undefined> {
    return this.target && this.#collections?.value({ ...this.target, name }, key)
  }

  /** Whether the current identity's collection has this state under the key already. */
  async holds(name: string, key: string, state: unknown): Promise<boolean> {
    const held = await this.read(name, key)
    return held !== undefined && canonicalJson(held.state) === canonicalJson(state)
  }

  /**
   * Applies each state of a collection of the current identity, one at a time, while this device takes
   * part in the sync. Of the states that arrive meanwhile, only the newest matters.
   */
  watch(thing: Pick<SharedThing, 'name' | 'followsRemovals' | 'apply'>): Stop {
    let stopCollection: Stop | undefined
    this.#inStep.set(thing, false)
    const follow = () => {
      stopCollection?.()
      stopCollection = this.#watchNow(thing)
    }
    const stopAccount = this.onAccountChanged(follow)
    follow()
    return () => {
      stopAccount()
      stopCollection?.()
      this.#inStep.delete(thing)
    }
  }

  /**
   * Writes a record into one of the current identity's collections, or removes the value if there is no
   * body. Resolves once the record is stored, or has to wait for the account's keys.
   */
  async write(name: string, key: string, body: Body, options: WriteOptions = {}): Promise<void> {
    if (!options.now) {
      this.#queueOf(options.owner ?? this.target?.owner ?? '').set(`${name}\0${key}`, {
        name,
        key,
        body,
        options,
      })
      return this.#flushSoon()
    }
    if (!this.target) throw new Error('The account has no storage chat yet')
    await this.#store({ ...this.target, name }, key, body, options)
  }

  async #store(place: AccountPlace, key: string, body: Body, options: WriteOptions): Promise<void> {
    const written = typeof body === 'function' ? body(place.owner) : body
    // The account is only known once the collections are connected.
    await this.#collections!.store(place, key, written && plainCopy(written), options)
  }

  #accountIs(account: SharedAccount | undefined): void {
    this.#account = account
    for (const thing of this.#inStep.keys()) this.#inStep.set(thing, false)
    const owner = account?.target?.owner
    if (owner) {
      const queue = this.#queueOf(owner)
      for (const [slot, write] of this.#queueOf('')) queue.set(slot, write)
      this.#waiting.delete('')
    }
    this.#accountChanged.emit()
    void this.#flushSoon()
  }

  #watchNow(thing: Pick<SharedThing, 'name' | 'followsRemovals' | 'apply'>): Stop | undefined {
    const { name, followsRemovals } = thing
    const [collections, account] = [this.#collections, this.#account]
    if (!collections || !account?.target || !account.syncing) return undefined
    const { isCaughtUp } = account
    const place = { ...account.target, name }
    let [isFirst, isStopped] = [true, false]
    const runs = new SharedRuns(async () => {
      if (isStopped) return
      const values = await collections.values(place)
      const removals = () => collections.removals(place)
      if (!isStopped) await thing.apply({ place, isCaughtUp, isFirst, values, removals })
      isFirst = false
      if (isCaughtUp && !isStopped) this.#inStep.set(thing, true)
    })
    const applyNewest = () =>
      void runs.run('').catch(logError(`[AccountRecords] ${name} not applied:`))
    const stops = [collections.watch(place, applyNewest)]
    if (followsRemovals) stops.push(collections.watchRemovals(place, applyNewest))
    return () => {
      isStopped = true
      for (const stop of stops) stop()
    }
  }

  // ── Writing ──

  #queueOf(owner: string): Map<string, QueuedWrite> {
    if (!this.#waiting.has(owner)) this.#waiting.set(owner, new Map())
    return this.#waiting.get(owner)!
  }

  #flushSoon(): Promise<void> {
    clearTimeout(this.#retry)
    return this.#flushes.run('').catch(logError('[AccountRecords] Waiting writes:'))
  }

  async #flush(): Promise<void> {
    const [target, collections] = [this.target, this.#collections]
    const queue = target && this.#queueOf(target.owner)
    if (!target || !collections || !queue?.size) return
    if (!(await collections.canWrite(target))) {
      clearTimeout(this.#retry)
      if (this.target) this.#retry = setTimeout(() => void this.#flushSoon(), RETRY_MS)
      return
    }
    for (const [slot, write] of queue) {
      const { name, key, body, options } = write
      queue.delete(slot)
      try {
        await this.#store({ ...target, name }, key, body, options)
      } catch (error) {
        if (await collections.canWrite(target)) {
          // Never log the state: it may hold keys.
          const message = errorMessageOf(error)
          console.warn(`[AccountRecords] ${name} ${key} not written:`, message)
          continue
        }
        // The hot key changed on another device meanwhile.
        if (!queue.has(slot)) queue.set(slot, write)
        return void this.#flushSoon()
      }
    }
  }
}

/** The page's records. */
export const accountRecords = new AccountRecords()
