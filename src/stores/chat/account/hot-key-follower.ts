import { logError } from '@/base/errors'
import { SharedRuns } from '@/base/shared-runs'
import type { ChatService } from '@/chat/chat-service'
import { adoptHotKeys } from '@/keys/identity/hot-key-handoff'
import { followSeatHotKey } from '@/keys/identity/hot-key-lifecycle'
import type { HotKeyEntry } from '@/keys/ports'

/**
 * Follows a hot key rotation that another device made. The key and the change of the seats arrive
 * separately, in either order.
 */
export class HotKeyFollower {
  #entries: readonly HotKeyEntry[] = []
  /** Chats where our key has changed, and where this device may have written with the old one since. */
  readonly #changedIn = new Set<string>()
  /** Those of them that had to wait for the key. Members have refused them history meanwhile. */
  readonly #waited = new Set<string>()
  readonly #runs = new SharedRuns(() => this.#follow())

  constructor(
    private readonly chats: Pick<
      ChatService,
      'db' | 'keys' | 'ports' | 'seatWaits' | 'signAgain' | 'sync'
    >,
  ) {}

  /** Returns a stop function. */
  start(): () => void {
    const { keys, ports } = this.chats
    const follow = () => void this.#runs.run('').catch(logError('[HotKeys] Key not followed:'))
    keys.hotKeyPending.setSeatKeyListener((chatId, did) => {
      if (did !== ports.identity.current()?.did) return
      this.#changedIn.add(chatId)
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
    const { refused } = await adoptHotKeys(deps, identity, entries)
    // Refused entries are kept: they may open once the keys are unlocked.
    if (refused) console.warn(`[HotKeys] ${refused} keys of other devices were refused`)
    else if (entries === this.#entries) this.#entries = []
    const onSwitched = () => keys.avatarKeys.loadFromDB(db, [identity.id])
    await followSeatHotKey({ ...deps, onSwitched }, identity)
    // A copy, because a chat that must wait for a key is added again.
    const changed = [...this.#changedIn]
    for (const chatId of changed) {
      if (keys.hotKeyPending.has(chatId)) {
        this.#waited.add(chatId)
        continue
      }
      this.#changedIn.delete(chatId)
      if (!(await this.chats.signAgain(chatId, identity.did))) this.#changedIn.add(chatId)
      // What was encrypted for the new key had to wait for it.
      await this.chats.seatWaits.wake(chatId)
      if (this.#waited.delete(chatId))
        this.chats.sync?.requestSync(chatId).catch(logError('[HotKeys] No sync with the new key:'))
    }
  }
}
