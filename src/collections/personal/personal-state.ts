/*
 * Ties the things that an account's devices share to the account's records for as long as the
 * state is bound. Binding makes each thing publish on account changes, start its own writing if it
 * has any, and follow its collection. Data from other devices comes in through `apply` and is then
 * read from memory, while local changes go out through the records. Unbinding runs the collected
 * stop functions. At the end of the module, one instance is kept for the whole page.
 */
import { errorMessageOf, logError } from '@/base/errors'
import type { HotKeyEntry } from '@/keys/ports'
import type { AccountRecords, SharedThing } from './account-records'
import { parseReadingSpot } from './reading-spots'
import type { PersonalPointer, StorageTarget } from './record-store'
import { type DeviceRecord, publishHotKey, SharedDevice } from './shared-devices'
import { SharedHits, SharedPacks, type StickerHit } from './shared-stickers'

/**
 * Keeps what this device has in step with the records of the account. Each kind of thing that is shared
 * has a module of its own. This class starts them, and offers those that other parts read.
 */
export class PersonalState {
  readonly #device: SharedDevice
  readonly #packs: SharedPacks
  readonly #hits: SharedHits
  readonly #things: readonly SharedThing[]
  #spots = new Map<string, number | undefined>()
  #stops: (() => void)[] = []

  constructor(
    private readonly records: AccountRecords,
    device: () => Promise<DeviceRecord | null>,
    things: readonly SharedThing[],
  ) {
    this.#device = new SharedDevice(records, device)
    this.#packs = new SharedPacks(records)
    this.#hits = new SharedHits(records)
    const spots: SharedThing = {
      name: 'longread',
      apply: ({ values }) => {
        // Builds a new map from each snapshot, so a key whose record was removed drops out. A
        // record without a readable spot keeps its key, with undefined as the value.
        this.#spots = new Map(values.map((value) => [value.key, parseReadingSpot(value)?.spot]))
      },
    }
    this.#things = [this.#device, ...things, this.#packs, this.#hits, spots]
  }

  bind(): void {
    for (const thing of this.#things) {
      // The async wrapper turns a synchronous throw into a rejection, so the catch in `follow`
      // logs both kinds and the other things go on. A thing without `publish` resolves at once.
      const publish = async () => thing.publish?.()
      const follow = () =>
        void publish().catch(logError(`[PersonalState] ${thing.name} not published:`))
      this.#stops.push(this.records.onAccountChanged(follow))
      const stop = thing.start?.()
      if (stop) this.#stops.push(stop)
      this.#stops.push(this.records.watch(thing))
      // The listener above hears only later changes, so an account that is known already has to be
      // published for here.
      if (this.records.target) follow()
    }
  }

  unbind(): void {
    // Empties the list before the stop functions run, so a second call finds nothing to stop and a
    // later `bind` starts with a fresh list.
    for (const stop of this.#stops.splice(0)) stop()
  }

  async storageTarget(): Promise<StorageTarget> {
    if (this.records.target) return this.records.target
    throw new Error("The profile has not named the account's storage yet")
  }

  deviceId = (): string => this.#device.id
  publishDevice = (): Promise<void> => this.#device.publish()

  /** Sends the sealed key at once. Resolves to false if it cannot be written right now. */
  async publishHotKey(entry: HotKeyEntry): Promise<boolean> {
    try {
      // Calls the imported function, not this method. The await keeps a rejection inside the try
      // block, where it becomes false.
      await publishHotKey(this.records, entry)
      return true
    } catch (error) {
      console.warn('[PersonalState] A hot key was not written:', errorMessageOf(error))
      return false
    }
  }

  readingSpot = (key: string): number | undefined => this.#spots.get(key)

  writeReadingSpot(key: string, pointer: PersonalPointer, spot: number): void {
    if (!key) return
    // Set before the write, so `readingSpot` answers with the new spot even while the record waits
    // for the account's keys. If spots 3 and 7 are written for one key during that wait, only 7 is
    // stored.
    this.#spots.set(key, spot)
    void this.records.write('longread', key, { t: pointer, s: { c: spot } })
  }

  ownedStickerPacks = (): Map<string, number> => this.#packs.owned()
  writeOwnedPack = (chatId: string, isOwned: boolean): void => this.#packs.write(chatId, isOwned)

  stickerHits = (): StickerHit[] => this.#hits.all()
  writeStickerHit = (...hit: Parameters<SharedHits['write']>): void => this.#hits.write(...hit)
}

let pageState: PersonalState | null = null

/** Creates and binds the page's instance. Later calls return the same one. */
export function initPersonalState(
  ...parameters: ConstructorParameters<typeof PersonalState>
): PersonalState {
  // Assigned before `bind` runs, so whatever binding calls can already get the instance.
  // Parameters of later calls are ignored until a reset.
  if (!pageState) (pageState = new PersonalState(...parameters)).bind()
  return pageState
}

export const getPersonalState = (): PersonalState | null => pageState

export function resetPersonalState(): void {
  // Has to come before the reference is dropped: the records hold this instance's listeners, and
  // it would go on publishing and applying beside a new one.
  pageState?.unbind()
  pageState = null
}
