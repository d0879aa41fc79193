import { logError } from '@/base/errors'
import { SharedRuns } from '@/base/shared-runs'
import type { ChatService } from '@/chat/chat-service'
import { openUndecrypted } from '@/chat/receive/open-undecrypted'
import { adoptHotKeys } from '@/keys/identity/hot-key-handoff'
import { followSeatHotKey } from '@/keys/identity/hot-key-lifecycle'
import type { HotKeyEntry } from '@/keys/ports'
import { opaqueId } from '@/protocol/encoding'
import { firstLocalUser } from '@/storage/user/local-user'

/**
 * Follows a hot key rotation that another device made. The key and the change of the seats arrive
 * separately, in either order.
 */
export class HotKeyFollower {
  #entries: readonly HotKeyEntry[] = []
  /** Chats that had to wait for our new key. Members have refused them history meanwhile. */
  readonly #waited = new Set<string>()
  readonly #runs = new SharedRuns(() => this.#follow())

  constructor(
    private readonly chats: Pick<
      ChatService,
      | 'db'
      | 'holdSignedWithOldKey'
      | 'identities'
      | 'keys'
      | 'opening'
      | 'ports'
      | 'seatWaits'
      | 'signAgain'
      | 'sync'
    >,
  ) {}

  /** Returns a stop function. */
  start(): () => void {
    const { db, keys } = this.chats
    const follow = () => void this.#runs.run('').catch(logError('[HotKeys] Key not followed:'))
    keys.hotKeyPending.setSeatKeyListener(async (chatId, did) => {
      if (!(await db.avatars.where({ did }).count())) return
      // Stored, because the page may close before the other device hands its key over.
      const seats = db.chatIntroductions.where({ avatarDid: did })
      await seats.and((seat) => seat.chatId === chatId).modify({ hotKeyChangeId: opaqueId() })
      follow()
    })
    const stopUnlocks = keys.keyStore.onOpened(() => this.#entries.length && follow())
    return () => {
      keys.hotKeyPending.setSeatKeyListener()
      stopUnlocks()
    }
  }

  adopt = (entries: readonly HotKeyEntry[]): Promise<void> => {
    this.#entries = entries
    return this.#runs.run('')
  }

  async #follow(): Promise<void> {
    const { db, keys, ports } = this.chats
    const identity = ports.identity.current()
    if (!identity?.did) return
    const deps = { db, cold: keys.coldKeys, store: keys.keyStore, pending: keys.hotKeyPending }
    const entries = this.#entries
    const { adopted, refused } = await adoptHotKeys(deps, identity, entries)
    // Refused entries are kept: they may open once the keys are unlocked.
    if (refused) console.warn(`[HotKeys] ${refused} keys of other devices were refused`)
    else if (entries === this.#entries) this.#entries = []
    const onSwitched = () => keys.avatarKeys.loadFromDB(db, [identity.id])
    await followSeatHotKey({ ...deps, onSwitched }, identity)
    if (adopted) openUndecrypted(this.chats).catch(logError('[HotKeys] Messages stay closed:'))
    await this.#signAgain(identity.did)
  }

  /** Signs again what members have refused since our key changed, wherever this device has the key. */
  async #signAgain(did: string): Promise<void> {
    const { db, keys, seatWaits, sync } = this.chats
    const seats = await db.chatIntroductions.where({ avatarDid: did }).toArray()
    for (const { id, chatId, hotKeyChangeId } of seats) {
      if (!hotKeyChangeId) continue
      if (keys.hotKeyPending.has(chatId)) {
        const isFirst = !this.#waited.size
        this.#waited.add(chatId)
        if (!keys.hotKeyPending.awaitsOtherDevice(chatId)) continue
        if (isFirst) this.#fetchKey().catch(logError('[HotKeys] The new key was not fetched:'))
        await this.chats.holdSignedWithOldKey(chatId, did)
        continue
      }
      if (await this.chats.signAgain(chatId, did))
        await db.chatIntroductions.where({ id }).modify((seat) => {
          // The key may have changed once more.
          if (seat.hotKeyChangeId === hotKeyChangeId) delete seat.hotKeyChangeId
        })
      // What was encrypted for the new key had to wait for it.
      await seatWaits.wake(chatId)
      if (this.#waited.delete(chatId))
        sync?.requestSync(chatId).catch(logError('[HotKeys] No sync with the new key:'))
    }
  }

  /** Syncs the storage chat, where the other device has put the new key: a silent line may have lost that, too. */
  async #fetchKey(): Promise<void> {
    const { db, opening } = this.chats
    const { syncChatId } = (await firstLocalUser(db)) ?? {}
    if (syncChatId) await opening.requestSync(syncChatId, { byHand: true })
  }
}
