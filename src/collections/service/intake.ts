import { Dexie } from 'dexie'
import { groupBy } from '@/base/group-by'
import { inGroups } from '@/base/in-groups'
import { ConcurrencyLimiter } from '@/base/limiter'
import { Listeners } from '@/base/listeners'
import {
  isBoundToChat,
  isBoundToEnvelope,
  parseDeclaration,
  parseValue,
} from '@/protocol/events/collection-events'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { CollectionDeclarationRow } from '@/storage/schema'
import { ADMIN_LEVEL } from '../rules/fold'
import { isCollectionName } from '../rules/kinds'
import {
  applyRecords,
  placeId,
  type IncomingRecord,
  type RecordValidationContext,
} from './apply-records'
import type { CollectionServiceDeps } from './deps'
import type { Digests } from './digests'
import { findMisjudged, reconcile } from './reconcile'
import { changeCollections, pendingByIds } from './tables'

/** How many synced envelopes are opened at once. Live messages get their turn in between. */
const OPENED_AT_ONCE = 100
const MAX_REFUSED_IDS = 20_000

/** What we remember of one chat's state exchange. */
class ChatExchange {
  /** Runs the chat's changes one at a time. */
  readonly queue = new ConcurrencyLimiter(1)
  /** Ids not to fetch again until the chat's members or declarations change. */
  readonly refused = new Set<string>()
  /** Ids that a peer listed and that have not reached us yet. */
  awaited = new Set<string>()
  /** Ids requested since the last announce. Every member answers a request, so one is enough. */
  readonly requested = new Set<string>()
  /** Set if a record was dropped that we may accept once we know more. */
  hasGaps = false
  /** The fingerprint of the roles by which the stored records were last judged. */
  judgedBy: string | undefined
  /** Records that wait for their turn in the queue. */
  arrived: IncomingRecord[] = []
  /** Declarations that wait for their turn in the queue. */
  declared: CollectionDeclarationRow[] = []
}

/** Takes in the declarations and records of all chats, and keeps the stored ones valid. */
export class CollectionIntake {
  readonly settled = new Listeners<[chatId: string]>('[Collections] Settle listener failed:')
  readonly #chats = new Map<string, ChatExchange>()
  /** The batch that each envelope of a sync response joins once it has been verified. */
  readonly #batches = new Map<TransportEnvelope, IncomingRecord[]>()

  constructor(
    private readonly deps: CollectionServiceDeps,
    private readonly digests: Digests,
  ) {}

  /** Whether this page has met any collection of the chat. */
  has = (chatId: string): boolean => this.#chats.has(chatId)
  chatIds = (): string[] => [...this.#chats.keys()]

  /** Runs `work` after the chat's earlier changes have settled. */
  serial<Result>(chatId: string, work: () => Promise<Result>): Promise<Result> {
    return this.#chat(chatId).queue.run(() => work().finally(() => this.digests.forget([chatId])))
  }

  async context(chatId: string): Promise<RecordValidationContext> {
    const { db, roleAt, now } = this.deps
    return { db, roles: await roleAt(chatId), now: now() }
  }

  /**
   * Stores a declaration, and with it all that have arrived before their turn, since each judges the
   * collection's records again. Even an invalid one is stored, because its sender's role may become
   * known later.
   */
  async receiveDeclaration(chatId: string, id: string, event: ProtocolEvent): Promise<void> {
    const { db, declarationsApplied } = this.deps
    const declaration = isBoundToChat(event, chatId) && parseDeclaration(id, event)
    if (!declaration) return declarationsApplied([id])
    const chat = this.#chat(chatId)
    chat.declared.push({ id, chatId, owner: declaration.o, name: declaration.c, declaration })
    await this.serial(chatId, async () => {
      const declared = chat.declared
      chat.declared = []
      if (!declared.length) return
      const context = await this.context(chatId)
      let dropped = false
      for (const rows of groupBy(declared, placeId).values())
        await changeCollections(db, async () => {
          await db.collectionDeclarations.bulkPut(rows)
          if (await reconcile(context, rows[0]!)) dropped = true
        })
      await declarationsApplied(declared.map((row) => row.id))
      this.#rulesChanged(chatId, dropped)
    })
  }

  async receiveValue(chatId: string, transport: TransportEnvelope, event: ProtocolEvent) {
    const { id } = transport
    const isBound = isBoundToEnvelope(event, chatId, transport)
    const parsed = isBound ? parseValue(id, event) : undefined
    if (!parsed || !isCollectionName(parsed.name))
      return this.#refuse(chatId, id, isBound ? 'bad_record' : 'unbound')
    const incoming = { id, chatId, ...parsed, envelope: JSON.stringify(transport) }
    const batch = this.#batches.get(transport)
    if (batch) batch.push(incoming)
    else await this.#apply(chatId, [incoming])
  }

  /**
   * Stores the records of a sync response in one transaction. `open` decrypts and verifies an
   * envelope, and passes it to `receiveValue`.
   */
  async receiveBatch(
    chatId: string,
    envelopes: readonly TransportEnvelope[],
    open: (envelope: TransportEnvelope) => Promise<void>,
  ): Promise<void> {
    const chat = this.#chat(chatId)
    const ids = envelopes.map(({ id }) => id)
    const unknown = new Set(await this.#unknownAmong(chatId, ids))
    const fresh = envelopes.filter(({ id }) => unknown.has(id))
    const batch: IncomingRecord[] = []
    for (const envelope of fresh) this.#batches.set(envelope, batch)
    try {
      for (const group of inGroups(fresh, OPENED_AT_ONCE))
        await Promise.all(group.map((envelope) => open(envelope)))
    } finally {
      for (const envelope of fresh) this.#batches.delete(envelope)
    }
    if (batch.length) await this.#apply(chatId, batch)

    // What remains unknown could not be opened or verified, for lack of a key or a seat.
    for (const { id } of batch) unknown.delete(id)
    const isLost = (id: string) => unknown.has(id) && !chat.refused.has(id)
    chat.hasGaps ||= ids.some(isLost)
    const arrived = ids.filter((id) => !isLost(id) && chat.awaited.delete(id))
    if (arrived.length && !chat.awaited.size) this.settled.emit(chatId)
  }

  /**
   * Stores records of the account's storage chat from a file, except where this device has newer ones. The
   * chat's members are not known yet. Once they are, the records are judged again by their roles.
   */
  restore = async (records: readonly IncomingRecord[]): Promise<void> => {
    const { db, now } = this.deps
    const roles = { levelAt: () => ADMIN_LEVEL, knows: () => true, fingerprint: '' }
    await changeCollections(db, () => applyRecords({ db, roles, now: now() }, records))
    // Devices that have already exchanged their records with this one would not learn of these until later.
    for (const chatId of new Set(records.map((record) => record.chatId)))
      if (this.has(chatId)) Dexie.ignoreTransaction(() => this.deps.announceAgain(chatId))
  }

  /** Picks the ids worth fetching from those that a peer holds and we lack. */
  async wanted(chatId: string, missing: readonly string[]): Promise<string[]> {
    const chat = this.#chat(chatId)
    const ids = missing.length ? await this.#unknownAmong(chatId, missing) : []
    chat.awaited = new Set(ids)
    if (!ids.length) this.settled.emit(chatId)
    const unrequested = ids.filter((id) => !chat.requested.has(id))
    for (const id of unrequested) chat.requested.add(id)
    return unrequested
  }

  /** Allows requesting the missing records again, since the earlier answers may have been lost. */
  startExchange = (chatId: string): void => this.#chats.get(chatId)?.requested.clear()

  /** Makes the next change of the chat's roles or declarations start a state exchange. */
  noteGap(chatId: string): void {
    this.#chat(chatId).hasGaps = true
  }

  /** Judges the chat's records again if its roles have changed. Returns whether they had. */
  async followRoles(chatId: string): Promise<boolean> {
    const { db, roleAt } = this.deps
    const chat = this.#chat(chatId)
    if (chat.judgedBy === (await roleAt(chatId)).fingerprint) return false
    await this.serial(chatId, async () => {
      const context = await this.context(chatId)
      if (chat.judgedBy === context.roles.fingerprint) return
      let dropped = false
      for (const place of await findMisjudged(context, chatId))
        if (await changeCollections(db, () => reconcile(context, place))) dropped = true
      chat.judgedBy = context.roles.fingerprint
      this.#rulesChanged(chatId, dropped)
    })
    return true
  }

  /**
   * Stores records, and with them all that have arrived before their turn. One by one, a flood of
   * them would hold up the chat's history sync for minutes.
   */
  #apply(chatId: string, records: readonly IncomingRecord[]): Promise<void> {
    const { db } = this.deps
    const chat = this.#chat(chatId)
    chat.arrived.push(...records)
    return this.serial(chatId, async () => {
      const incoming = chat.arrived
      chat.arrived = []
      if (!incoming.length) return
      const context = await this.context(chatId)
      const results = await changeCollections(db, () => applyRecords(context, incoming))
      for (const [at, result] of results.entries())
        if (result.outcome === 'rejected') this.#refuse(chatId, incoming[at]!.id, result.reason)
    })
  }

  #refuse(chatId: string, id: string, reason: string): void {
    console.warn(`[Collections] Record ${id} refused: ${reason}`)
    const { refused } = this.#chat(chatId)
    // A record from the future becomes acceptable by waiting, so it is fetched again.
    if (reason !== 'too_far_ahead' && refused.size < MAX_REFUSED_IDS) refused.add(id)
  }

  /** Asks again for what was refused, and for older records that a dropped one had replaced. */
  #rulesChanged(chatId: string, dropped: boolean): void {
    const chat = this.#chat(chatId)
    if (dropped || chat.hasGaps || chat.refused.size) this.deps.announceAgain(chatId)
    chat.hasGaps = false
    chat.refused.clear()
  }

  async #unknownAmong(chatId: string, ids: readonly string[]): Promise<string[]> {
    const { db } = this.deps
    const { refused } = this.#chat(chatId)
    const asked = ids.filter((id) => !refused.has(id))
    const [stored, waiting] = await Promise.all([
      db.collectionRecords.bulkGet(asked),
      pendingByIds(db, asked),
    ])
    return asked.filter((_, at) => !stored[at] && !waiting[at])
  }

  #chat(chatId: string): ChatExchange {
    const chat = this.#chats.get(chatId) ?? new ChatExchange()
    this.#chats.set(chatId, chat)
    return chat
  }
}
