import { createPinia, defineStore, type Pinia, setActivePinia } from 'pinia'
import { chatState } from '@/chat/chat-state'
import type { ContractClient } from '@/client/contract/types'
import { callStorePorts } from '@/stores/calls'
import { pageCalls } from '@/stores/calls/page-calls'
import { db } from '@/storage/database'
import { type ChatEngine, setUpChatStore } from '@/stores/chat'
import { chatStorePorts } from '@/stores/chat/ports'
import { setUpParticipants } from '@/stores/participants'
import { type FakeContract, fakeContract } from './contract'

/** A fake engine whose operations succeed immediately and do nothing. */
export const fakeEngine = (): ChatEngine => ({
  ready: async () => {},
  open: async () => {},
  close() {},
  forget: async () => {},
  requireColdKey: async () => {},
  acceptOfferOf: async () => undefined,
  updateContacts: async () => true,
  reissueJoinProof: async () => undefined,
  switchAvatar: async () => {},
  inviteOwnAvatar: async () => ({ ok: true }),
  focus() {},
  loadCursor: async () => {},
  subscribe() {},
  loadMembers: async () => {},
  follow() {},
  introduce: async () => {},
  sendSticker: async () => '',
  announceProfile: async () => {},
  runHousekeeping: async () => {},
})

const unsupported = async (): Promise<never> => {
  throw new Error('The fake engine has no keepers')
}
const keeperEngine = { requestBuddyFromLobby: unsupported, inviteBuddyToChat: unsupported }

/**
 * Creates the page's stores over a fake contract, which the screens then use as well. Later
 * `use…Store()` calls, including those in components, get these stores.
 */
export const fakeStores = (contract: FakeContract = fakeContract(), engine = fakeEngine()) => ({
  ...createStores(contract.client, engine),
  contract,
})

/** Like `fakeStores`, for any contract client. */
export function createStores(contract: ContractClient, engine = fakeEngine()) {
  const pinia: Pinia = createPinia()
  setActivePinia(pinia)
  chatStorePorts.fill({
    contract,
    loadEngine: async () => ({ pageEngine: engine, keeperEngine }),
    storedChat: (chatId) => db.chats.get(chatId),
  })
  callStorePorts.fill({ calls: pageCalls })
  // Pinia creates one store per id, so defining these first overrides the real ones.
  const participants = defineStore('participants', () => setUpParticipants(contract))(pinia)
  const store = defineStore('chat', () =>
    setUpChatStore({
      contract,
      state: chatState(),
      engine: async () => engine,
      loadParticipants: participants.loadParticipants,
    }),
  )(pinia)
  return { pinia, engine, store, participants }
}
