import { computed, shallowRef } from 'vue'
import type { BlockedEntry, ContractClient } from '@/client/contract/types'
import { translate } from '@/locales'
import { useChatStore } from './chat'
import { chatContract } from './chat/chat-contract'
import { watchView } from './chat/watch-view'

/** The times of blocking, by DID and by chat id. */
const people = shallowRef<ReadonlyMap<string, number>>(new Map())
const chats = shallowRef<ReadonlyMap<string, number>>(new Map())
/** The names that the blocked chats had, by chat id. */
const chatNames = shallowRef<ReadonlyMap<string, string>>(new Map())
let watched: ContractClient | undefined

/** False for everybody until `useBlockedList` has been called and the list has arrived. */
export const isPersonBlocked = (did: string | undefined): boolean => people.value.has(did ?? '')
export const isChatBlocked = (chatId: string | undefined): boolean => chats.value.has(chatId ?? '')

/** Whether people can be blocked and unblocked here. A local node can only block chats. */
export const mayBlockPeople = (): boolean => chatContract().supportsOption('block.add', 'did')

/** The people and chats that the user has blocked. The first call starts following the list. */
export function useBlockedList() {
  const { facade } = useChatStore()
  if (watched !== facade) {
    watched = facade
    watchView(facade, 'blocked', {}, ({ blocked }) => replaceList(blocked))
  }

  return {
    people: computed(() => people.value),
    chats: computed(() => chats.value),
    chatNames: computed(() => chatNames.value),
    /** The number of blocked people. */
    count: computed(() => people.value.size),
    isPersonBlocked,
    isChatBlocked,
    /** Returns the refusal, if any. The list changes with the view's next snapshot. */
    async setPersonBlocked(did: string, blocked: boolean) {
      const answer = await facade.command(blocked ? 'block.add' : 'block.remove', { did })
      return answer.ok ? undefined : answer
    },
  }
}

function replaceList(entries: readonly BlockedEntry[]): void {
  people.value = new Map(entries.flatMap(({ did, ts }) => (did ? [[did, ts]] : [])))
  chatNames.value = new Map(
    entries.flatMap(({ chat, name }) => (chat && name ? [[chat, name]] : [])),
  )
  chats.value = new Map(entries.flatMap(({ did, chat, ts }) => (chat && !did ? [[chat, ts]] : [])))
}

/** Returns a function that gives the name shown in place of a blocked person's own. */
export const useBlockedPersonName = () => (did: string) =>
  `${translate('blocked.person_name')}-${did.slice(-6)}`
