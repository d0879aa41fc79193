/*
 * Keeps a live list of the stored keepers and passes requests and invitations to the messaging
 * engine, which is loaded only when one of them is made. Data flows one way: actions write to the
 * database, and the live query started by `initialize` brings the rows back into `buddyBots`.
 * Until `initialize` has been called, the list stays empty.
 */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import type { KeeperInviteOptions } from '@/knocks/keepers/invite-keeper'
import { saveKeeper } from '@/knocks/keepers/keeper-records'
import { getBuddyLobby } from '@/relay/runtime-config'
import { db } from '@/storage/database'
import { liveQuery } from '@/storage/db/live-query'
import type { BuddyBotRecord } from '@/storage/schema'
import { chatStorePorts } from './chat/ports'

const loadEngine = async () => (await chatStorePorts.get().loadEngine()).keeperEngine

/** The user's keepers, which the screens call history bots. */
export const useBuddyBotStore = defineStore('buddyBot', () => {
  // Replaced as a whole with each result; changing a row in place would not update the screens.
  const buddyBots = shallowRef<readonly BuddyBotRecord[]>([])
  // Stays false if the first read fails, although `initialize` resolves then too.
  const isInitialized = ref(false)
  const requestStatus = ref('')
  /** The running request to the lobby, if any. */
  const request = shallowRef<Promise<BuddyBotRecord> | null>(null)
  // Kept for good, so that repeated calls share one subscription.
  let loading: Promise<void> | undefined

  /** Loads the keepers, and then follows their table, which other tabs change too. */
  const initialize = (): Promise<void> =>
    (loading ??= new Promise((resolve) => {
      // The rows are set before the promise resolves, so whoever awaits it finds them. For later
      // results, `resolve` has no effect.
      liveQuery(() => db.buddyBots.orderBy('createdAt').toArray()).subscribe({
        next(rows) {
          buddyBots.value = rows
          isInitialized.value = true
          resolve()
        },
        error(error) {
          console.error('[BuddyBot] The bots were not read:', error)
          resolve()
        },
      })
    }))

  /** Asks the lobby for a keeper, and resolves once the keeper has access to the account. */
  function requestBuddyFromLobby(): Promise<BuddyBotRecord> {
    if (request.value) return Promise.reject(new Error('Buddy request already in progress'))
    const onStatus = (text: string) => void (requestStatus.value = text)
    // Set before anything is awaited, so a second call made right after this one is refused. It is
    // cleared on failure too, which allows another try.
    request.value = loadEngine()
      .then((engine) => engine.requestBuddyFromLobby({ onStatus }))
      .finally(() => (request.value = null))
    return request.value
  }

  return {
    buddyBots,
    isInitialized,
    request,
    requestStatus,
    isRequesting: computed(() => request.value !== null),
    autoInviteBuddies: computed(() => buddyBots.value.filter(({ autoInvite }) => autoInvite)),
    isLobbyAvailable: computed(() => getBuddyLobby() !== null),

    initialize,
    requestBuddyFromLobby,
    // None of these three touches `buddyBots` itself; the list follows once the live query sees
    // the table change.
    addBuddy: (did: string, name?: string) => saveKeeper(db, did, name),
    removeBuddy: (id: string) => db.buddyBots.delete(id),
    updateBuddy: (id: string, changes: Partial<Pick<BuddyBotRecord, 'name' | 'autoInvite'>>) =>
      db.buddyBots.update(id, changes),

    async inviteBuddyToChat(
      keeperId: string,
      chatId: string,
      options?: KeeperInviteOptions,
    ): Promise<void> {
      const engine = await loadEngine()
      await engine.inviteBuddyToChat(keeperId, chatId, options)
    },
  }
})
