/*
 * Connects the account's personal records to the chat service's collections engine. Plain reads
 * and change notices are passed straight through, with only `chat` and `chatId` exchanged in the
 * places. Writing needs a seat in the storage chat, so `store` and `canWrite` both go through
 * `takeSeat`, which lets another identity on the device act as host. Removals are not read from a
 * table of their own: they are worked out by comparing the stored records with the values that are
 * present, and `watchRemovals` repeats that comparison.
 */
import { logError } from '@/base/errors'
import type {
  AccountCollections,
  AccountPlace,
  WriteOptions,
} from '@/collections/personal/account-records'
import type { PersonalRecordBody, StorageTarget } from '@/collections/personal/record-store'
import { liveQuery } from '@/storage/db/live-query'
import type { CollectionValue } from '@/storage/schema'
import type { ChatService } from '../chat-service'
import type { AccountValue } from '../ports'
import type { Identity } from './chat-list-sync'

/** The account's collections in the page's own engine. */
export class PageCollections implements AccountCollections {
  constructor(private readonly chats: ChatService) {}

  value = (
    { chat, owner, name }: AccountPlace,
    key: string,
  ): Promise<CollectionValue | undefined> => this.chats.collections.value(chat, owner, name, key)

  values = ({ chat, owner, name }: AccountPlace): Promise<CollectionValue[]> =>
    this.chats.collections.values(chat, owner, name)

  onValue = (listener: (place: AccountPlace, value: AccountValue) => void): (() => void) =>
    this.chats.collections.onValue(({ chatId: chat, owner, name, key, value }) =>
      listener({ chat, owner, name }, { key, state: value?.state }),
    )

  watch(place: AccountPlace, listener: () => void): () => void {
    const { chat, owner, name } = place
    // A field that a change leaves undefined matches whatever is watched. A change that names only
    // the chat therefore calls the listeners of each owner and name in it.
    const mayBe = (changed: string | undefined, watched: string) => (changed ?? watched) === watched
    const stop = this.chats.collections.onChange((change) => {
      const isHere = mayBe(change.chatId, chat) && mayBe(change.owner, owner)
      if (isHere && mayBe(change.name, name)) listener()
    })
    // The listener runs once before this method returns, so it must not depend on the returned
    // stop function yet.
    listener()
    return stop
  }

  removals = ({ chat, owner, name }: AccountPlace): Promise<Map<string, number>> => {
    const { db } = this.chats
    const { collectionRecords: records, collectionValues: values } = db
    const place = [chat, owner, name]
    // Both tables are read in one transaction. If a new key were written between the two reads, it
    // would have a record but no value in `keys`, and would be reported as removed.
    return db.transaction('r', records, values, async () => {
      const present = await values.where('[chatId+owner+name]').equals(place).toArray()
      const keys = new Set(present.map(({ key }) => key))
      const removals = new Map<string, number>()
      await records
        .where('[chatId+owner+name]')
        .equals(place)
        .each(({ key, ts }) => {
          // A key can have several records, and the latest time counts: with records at 5 and 9
          // and no value, the key maps to 9.
          if (!keys.has(key)) removals.set(key, Math.max(ts, removals.get(key) ?? 0))
        })
      return removals
    })
  }

  /**
   * Calls the listener when the removed keys or their removal times change. Watching the values is
   * not enough: it misses the removal of a key that had no value here.
   */
  watchRemovals(place: AccountPlace, listener: () => void): () => void {
    // An empty map serializes to this string, so the first result calls the listener only if
    // something is already removed.
    let known = '[]'
    return liveQuery(async () => JSON.stringify([...(await this.removals(place))])).subscribe({
      next(removals) {
        if (removals !== known) listener()
        known = removals
      },
      error: logError('[AccountStorage] Removals are not followed:'),
    }).unsubscribe
  }

  async store(
    { chat, owner, name }: AccountPlace,
    key: string,
    body: PersonalRecordBody | undefined,
    { now, setAt }: WriteOptions,
  ): Promise<void> {
    // An owner without an identity on this device gets no seat here, yet the write is still handed
    // to the engine.
    const identity = await this.chats.db.avatars.where({ did: owner }).first()
    if (identity) await this.takeSeat(identity, chat)
    const record = { owner, name, key, body: { ...body } }
    await this.chats.collections.write(chat, record, { now, setAt })
  }

  /** Whether the owner has a seat in the storage chat, and can sign with that seat's hot key. */
  async canWrite({ chat, owner }: StorageTarget): Promise<boolean> {
    const { db, keys, permissions, servicesUp } = this.chats
    if (!servicesUp || keys.hotKeyPending.has(chat)) return false
    const identity = await db.avatars.where({ did: owner }).first()
    if (!identity) return false
    const { sealed } = (await db.hotKeys.get(identity.currentHotKeyId)) ?? {}
    // A key sealed with the user's own password has to be open by now. One sealed by the default
    // password, or not sealed at all, passes.
    if (sealed && !sealed.byDefaultPassword && !keys.keyStore.canOpen(sealed)) return false
    // The seat has to be sought before the check below, which would otherwise refuse an identity
    // that another one could have let in.
    await this.takeSeat(identity, chat)
    return Boolean(await permissions.getActiveIntroduction(chat, owner))
  }

  /** If the identity has no seat in the storage chat, another one on this device lets it in. */
  async takeSeat({ id, did }: Identity, chatId: string): Promise<void> {
    const { db, keys, permissions, ensureIntroduced } = this.chats
    if (await permissions.getActiveIntroduction(chatId, did)) return
    const avatars = await db.avatars.toArray()
    const guest = avatars.find((avatar) => avatar.id === id)
    for (const host of avatars) {
      // A host needs an active seat of its own, so the guest can never invite itself. If no
      // identity has one, the loop ends without an error, and callers have to check the seat
      // themselves.
      if (!guest || !(await permissions.getActiveIntroduction(chatId, host.did))) continue
      const inviteToken = await keys.hotKeys.signInviteToken(host.id, chatId, host.did)
      return ensureIntroduced(guest, chatId, { inviterDid: host.did, inviteToken })
    }
  }
}
