import type { ValueFields } from '@/protocol/events/collection-events'
import type { TransportEnvelope } from '@/protocol/types'
import { watchIndex } from '@/storage/db/watch-table'
import type { CollectionValue } from '@/storage/schema'
import type { StateDigests } from '@/sync/wire/frames'
import type { CollectionState } from '../rules/fold'
import { valueId, writeSlot } from '../rules/records'
import { CollectionChanges, type ValueChange } from './changes'
import type { CollectionPlace, CollectionServiceDeps } from './deps'
import { Digests, envelopesByIds, partitionIds } from './digests'
import { CollectionIntake } from './intake'
import { allCollections, collectionsOf, readFold, rowsOf } from './tables'
import { WriteBatchWindow } from './write-batch-window'
import { declare, mayWrite, type OwnDeclaration, sealWrite } from './writing'

/** Membership changes come in bursts, and a seat changes shortly before its timeline row. */
const MEMBERSHIP_SETTLE_MS = 200

/** Keeps the collections of all chats: small key-value maps that end equal for all members. */
export class CollectionService {
  /** Where the receive path and state sync deliver declarations and records. */
  readonly intake: CollectionIntake
  readonly #digests: Digests
  readonly #changes: CollectionChanges
  readonly #window: WriteBatchWindow<{ slot: string; transport: TransportEnvelope }>
  readonly #roleTimers = new Map<string, ReturnType<typeof setTimeout>>()
  readonly #stops: (() => void)[]

  constructor(private readonly deps: CollectionServiceDeps) {
    const { db } = deps
    this.#digests = new Digests(db)
    this.#changes = new CollectionChanges(db)
    this.intake = new CollectionIntake(deps, this.#digests)
    this.#window = new WriteBatchWindow(
      (items) => items.forEach(({ transport }) => deps.send(transport)),
      (error) => console.warn('[Collections] The batch waits for the next window:', error),
    )
    const forgetDigests = (chatIds?: string[]) => this.#digests.forget(chatIds)
    this.#stops = [
      ...this.#changes.follow(),
      watchIndex('collectionRecords', 'chatId', forgetDigests, db.name),
      watchIndex('collectionDeclarations', 'chatId', forgetDigests, db.name),
    ]
  }

  // ── Reading ──

  async collection(chatId: string, owner: string, name: string): Promise<CollectionState> {
    const { db, roles, now } = await this.intake.context(chatId)
    return (await readFold(db, { chatId, owner, name }, roles, now)).current
  }

  value = (
    chatId: string,
    owner: string,
    name: string,
    key: string,
  ): Promise<CollectionValue | undefined> =>
    this.deps.db.collectionValues.get(valueId(chatId, owner, name, key))

  values = (chatId: string, owner: string, name: string): Promise<CollectionValue[]> =>
    rowsOf(this.deps.db.collectionValues, { chatId, owner, name }).toArray()

  collectionsIn = (chatId: string) => collectionsOf(this.deps.db, chatId)
  allCollections = () => allCollections(this.deps.db)
  onChange = (listener: (change: Partial<CollectionPlace>) => void) =>
    this.#changes.collections.add(listener)
  onValue = (listener: (change: ValueChange) => void) => this.#changes.values.add(listener)
  /** Calls the listener whenever a state exchange with a peer has left nothing to ask for. */
  onSettled = (listener: (chatId: string) => void) => this.intake.settled.add(listener)

  // ── Writing ──

  ownDid = (chatId: string) => this.deps.ownDid(chatId)
  mayWrite = (chatId: string, owner: string, name: string) =>
    mayWrite(this.deps, { chatId, owner, name })
  declare = (chatId: string, fields: OwnDeclaration) => declare(this.deps, chatId, fields)
  flush = () => this.#window.flushNow()
  writesIdle = () => this.#window.idle

  /**
   * Resolves once the record is stored. It is sent with the next batch, or at once with `now`. It is
   * dated now, or back to `setAt` (µs).
   */
  async write(
    chatId: string,
    fields: ValueFields,
    { now, setAt }: { now?: boolean | undefined; setAt?: number | undefined } = {},
  ): Promise<void> {
    const transport = await this.intake.serial(chatId, () =>
      sealWrite(this.deps, chatId, fields, setAt),
    )
    this.#window.put({ slot: writeSlot(chatId, fields.owner, fields.name, fields.key), transport })
    if (now) await this.flush()
  }

  // ── State sync ──

  async announce(chatId: string): Promise<StateDigests> {
    this.intake.startExchange(chatId)
    if (!(await this.#digests.hasCollections(chatId))) return {}
    await this.#followRoles(chatId)
    return this.#digests.announce(chatId, await this.intake.context(chatId))
  }

  partitionIds = (chatId: string, keys: readonly string[]) =>
    partitionIds(this.deps.db, chatId, keys)
  envelopesByIds = (chatId: string, ids: readonly string[]) =>
    envelopesByIds(this.deps.db, chatId, ids)

  /** Call when the members or roles of a chat have changed, or without an id if any may have. */
  membershipChanged(changed?: string): void {
    for (const chatId of changed === undefined ? this.intake.chatIds() : [changed]) {
      // The records of a chat that this page has not met yet are judged at its first announce.
      if (!this.intake.has(chatId) || this.#roleTimers.has(chatId)) continue
      const follow = () => {
        this.#roleTimers.delete(chatId)
        void this.#followRoles(chatId)
      }
      this.#roleTimers.set(chatId, setTimeout(follow, MEMBERSHIP_SETTLE_MS))
    }
  }

  /** Call when a record was dropped because its author's seat or key is not known yet. */
  recordDropped(chatId: string): void {
    this.intake.noteGap(chatId)
    // The seat may have arrived while the record was being verified.
    this.membershipChanged(chatId)
  }

  dispose(): void {
    for (const timer of this.#roleTimers.values()) clearTimeout(timer)
    for (const stop of this.#stops) stop()
  }

  async #followRoles(chatId: string): Promise<void> {
    try {
      if (await this.intake.followRoles(chatId)) this.#changes.collections.emit({ chatId })
    } catch (error) {
      console.warn(`[Collections] The records of ${chatId} were not judged again:`, error)
    }
  }
}
