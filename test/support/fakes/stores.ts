import { createPinia, defineStore, type Pinia, setActivePinia } from 'pinia'
import { chatState } from '@/chat/state'
import type { ContractClient } from '@/client/contract/types'
import { type ChatEngine, setUpChatStore } from '@/stores/chat'
import { setUpParticipants } from '@/stores/participants'
import { type FakeContract, fakeContract } from './contract'

/** An engine that opens every chat at once. */
export const fakeEngine = (): ChatEngine => ({
  ready: async () => {},
  open: async () => {},
  close() {},
  focus() {},
  loadCursor: async () => {},
  follow() {},
  introduce: async () => {},
  tidy: async () => {},
})

/**
 * Gives the page's stores a fake contract. What asks for them from now on, components included, gets
 * these.
 */
export const fakeStores = (contract: FakeContract = fakeContract(), engine = fakeEngine()) => ({
  ...storesOver(contract.client, engine),
  contract,
})

/** The same with any contract. */
export function storesOver(contract: ContractClient, engine = fakeEngine()) {
  const pinia: Pinia = createPinia()
  setActivePinia(pinia)
  // A store is made once for each name, and this comes first.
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
