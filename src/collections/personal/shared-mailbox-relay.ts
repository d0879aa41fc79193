/*
 * Keeps the relay of the pool that holds the storage chat in step between devices, through a
 * single settings record. When the pools change, the time of this device's last move is compared
 * with that of the published record, and a later move is written. In the other direction, a
 * snapshot's record is handed to the router together with its time.
 */
import { logError } from '@/base/errors'
import { SharedRuns } from '@/base/shared-runs'
import { fieldsOf } from '@/protocol/encoding'
import type { PoolRouter } from '@/relay/router'
import type { AccountRecords, AccountSnapshot, SharedThing } from './account-records'
import { SETTINGS } from './shared-settings'

const RELAY_KEY = 'mailbox:relay'

/**
 * Publishes to which relay this device has moved the account's mailbox, and follows the other devices.
 * They read this in the storage chat, which is in the pool of the mailbox.
 */
export class SharedMailboxRelay implements SharedThing {
  readonly name = SETTINGS
  readonly #publishing = new SharedRuns(() => this.#publish())

  constructor(private readonly deps: { router: PoolRouter; records: AccountRecords }) {}

  start = (): (() => void) =>
    this.deps.router.onPoolsChanged(
      () => void this.publish().catch(logError('[AccountRecords] Mailbox relay not published:')),
    )

  publish = (): Promise<void> => this.#publishing.run('')

  async apply({ place, values }: AccountSnapshot): Promise<void> {
    const record = values.find(({ key }) => key === RELAY_KEY)
    const url = fieldsOf(record?.state).v
    if (!record || typeof url !== 'string' || !/^wss?:\/\//.test(url)) return
    await this.deps.router.initialize()
    const mailbox = this.#mailboxOf(place.chat)
    if (mailbox) await this.deps.router.followMailbox(mailbox.id, url, record.ts)
  }

  async #publish(): Promise<void> {
    const { chat, owner } = this.deps.records.target ?? {}
    const { serverUrl: v, movedAt: setAt = 0 } = this.#mailboxOf(chat) ?? {}
    const published = await this.deps.records.read(this.name, RELAY_KEY)
    // A mailbox that was never moved has time 0, which is not later than anything, so nothing is
    // written for it.
    if (!owner || setAt <= (published?.ts ?? 0)) return
    const body = { t: { y: 'account', i: owner }, s: { v } }
    // Passes the time of the move, not of the writing, so that a late publication does not pass
    // for a newer move.
    await this.deps.records.write(this.name, RELAY_KEY, body, { owner, setAt, origin: 'auto' })
  }

  #mailboxOf = (storageChat = '') => this.deps.router.getPoolForChat(storageChat)
}
