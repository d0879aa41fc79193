import { defineStore } from 'pinia'
import { computed, shallowRef } from 'vue'
import { currentIdentity } from '@/account/current-user'
import type {
  ContractClient,
  MemberEntry,
  MembersValue,
  PresenceEntry,
  StopWatch,
  ViewValues,
} from '@/client/contract/types'
import { chatContract } from './chat/chat-contract'
import { watchView } from './chat/watch-view'

/** One member of the chat on screen. */
export interface ParticipantView {
  avatarId: string
  avatarDid: string
  currentName: string
  presence: PresenceEntry['state']
  joinedAt: Date
}

const NO_MEMBERS: MembersValue = { chatId: '', active: [], former: [], loaded: false }
const NO_PRESENCE: ViewValues['presence'] = { chatId: '', presence: [] }

/** The members of the chat on screen, and their presence. */
export const useParticipantsStore = defineStore('participants', () =>
  setUpParticipants(chatContract()),
)

export function setUpParticipants(contract: ContractClient) {
  const currentChatId = shallowRef<string | null>(null)
  const members = shallowRef(NO_MEMBERS)
  const presence = shallowRef(NO_PRESENCE)
  /** While no relay serves the chat, the last known presence is out of date. */
  const isRouteDown = shallowRef(false)
  let stops: StopWatch[] = []

  const states = computed(() => {
    const known = isRouteDown.value ? [] : presence.value.presence
    return new Map(known.map(({ id, state }) => [id, state]))
  })

  const rowOf = ({ avatarId, did, name = '', joinedAt }: MemberEntry): ParticipantView => ({
    avatarId,
    avatarDid: did,
    currentName: name,
    presence: did === currentIdentity()?.did ? 'here' : (states.value.get(did) ?? 'unknown'),
    joinedAt,
  })

  const participants = computed(() => members.value.active.map(rowOf))

  return {
    currentChatId: computed(() => currentChatId.value),
    participants,
    membersLoaded: computed(() => members.value.loaded),
    participantsCount: computed(() => participants.value.length),
    /** Number of members whose presence is known, including the user. */
    heardCount: computed(
      () => participants.value.filter((each) => each.presence !== 'unknown').length,
    ),

    loadParticipants(chat: string): void {
      if (chat === currentChatId.value) return
      for (const stop of stops) stop()
      currentChatId.value = chat
      members.value = NO_MEMBERS
      presence.value = NO_PRESENCE
      isRouteDown.value = false
      stops = [
        watchView(contract, 'route', { chat }, undefined, ({ serving }) => {
          isRouteDown.value = !serving.length
        }),
        watchView(contract, 'members', { chat }, undefined, (value) => (members.value = value)),
        watchView(contract, 'presence', { chat }, undefined, (value) => (presence.value = value)),
      ]
    },
  }
}
