import { defineStore } from 'pinia'
import { computed, shallowRef } from 'vue'
import { currentIdentity } from '@/account/current-user'
import type {
  ContractClient,
  MemberEntry,
  MembersValue,
  PresenceEntry,
  StopWatch,
} from '@/client/contract/types'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { textFilter } from '@/text/text-filter'
import { chatContract } from './chat/chat-contract'
import { removeMemberUntilDone } from './chat/unfinished-commands'
import { watchView } from './chat/watch-view'
import { useContacts } from './contacts'
import { useNodeAway } from './node/use-node-away'
import { type ParticipantView, participantView } from './participant-view'

export type { ParticipantView }

const NO_MEMBERS: MembersValue = { chatId: '', active: [], former: [], loaded: false }
/** A last-heard time above this value is in microseconds, as a local node reports it. */
const MAX_MILLISECONDS = 1e14

/** The members of the chat on screen, and their presence. */
export const useParticipantsStore = defineStore('participants', () =>
  setUpParticipants(chatContract()),
)

export function setUpParticipants(contract: ContractClient) {
  const currentChatId = shallowRef<string | null>(null)
  const searchQuery = shallowRef('')
  const { nicknames } = useContacts()
  const members = shallowRef(NO_MEMBERS)
  const presence = shallowRef<ReadonlyMap<string, PresenceEntry>>(new Map())
  // While no relay serves the chat or the local node is away, the last known presence is out of date.
  const isRouteDown = shallowRef(false)
  const isNodeAway = useNodeAway()
  let stops: StopWatch[] = []
  let stopPresence: StopWatch | undefined

  function loadParticipants(chat: string): void {
    if (chat !== currentChatId.value) loadMembers(chat)
    stopPresence?.()
    // The view only tells when somebody comes or goes. A new watch also tells when those who have
    // stayed were last heard.
    stopPresence = watchView(contract, 'presence', { chat }, (value) => {
      presence.value = new Map(value.presence.map((entry) => [entry.id, entry]))
    })
  }

  function loadMembers(chat: string): void {
    for (const stop of stops) stop()
    currentChatId.value = chat
    searchQuery.value = ''
    members.value = NO_MEMBERS
    presence.value = new Map()
    isRouteDown.value = false
    stops = [
      watchView(contract, 'route', { chat }, ({ serving }) => {
        isRouteDown.value = !serving.length
      }),
      watchView(contract, 'members', { chat }, (value) => (members.value = value)),
    ]
  }

  const myDid = () => currentIdentity()?.did

  const presenceOf = (did: string): PresenceEntry['state'] =>
    (!isRouteDown.value && !isNodeAway.value && presence.value.get(did)?.state) || 'unknown'

  function lastSeenOf(did: string): Date | undefined {
    const time = presence.value.get(did)?.lastHeard
    if (time === undefined) return undefined
    return new Date(time > MAX_MILLISECONDS ? Math.round(time / 1000) : time)
  }

  /** Rows are reused while their presence is unchanged, so that only changed rows re-render. */
  const rows = new WeakMap<MemberEntry, ParticipantView>()

  function rowOf(entry: MemberEntry, isActive: boolean): ParticipantView {
    const state = entry.did === myDid() ? 'here' : presenceOf(entry.did)
    const lastSeen = lastSeenOf(entry.did)
    const known = rows.get(entry)
    if (known?.presence === state && known.lastSeen?.getTime() === lastSeen?.getTime()) return known
    const row = participantView(
      members.value.chatId,
      entry,
      { presence: state, lastSeen },
      isActive,
    )
    rows.set(entry, row)
    return row
  }

  const participants = computed(() => members.value.active.map((entry) => rowOf(entry, true)))
  const former = computed(() => members.value.former.map((entry) => rowOf(entry, false)))
  const heard = computed(() => participants.value.filter((row) => row.presence !== 'unknown'))

  const filteredParticipants = computed(() => {
    if (!searchQuery.value.trim()) return participants.value
    const isWanted = textFilter(searchQuery.value)
    return participants.value.filter(({ currentName, avatarDid }) =>
      // The row shows the nickname, and the name beside it.
      isWanted(currentName, avatarDid, nicknames.value.get(avatarDid)),
    )
  })

  /** The key rotation that is still outstanding in the chat, if any. */
  const keyRotation = computed(() => {
    const { keyRotation: state, keyRotationCause: cause } = members.value
    const { keyRotationCauseTarget: causeTarget, keyRotationReason: reason } = members.value
    return state && { state, cause, causeTarget, reason }
  })

  return {
    currentChatId: computed(() => currentChatId.value),
    membersLoaded: computed(() => members.value.loaded),
    isLoading: computed(() => currentChatId.value !== null && !members.value.loaded),
    participants,
    participantsCount: computed(() => participants.value.length),
    formerParticipants: former,
    /** The members whose presence is known, including the user. */
    heardParticipants: heard,
    heardCount: computed(() => heard.value.length),
    keyRotation,
    myDid,
    presenceOf,
    lastSeenOf,
    loadParticipants,

    searchQuery: computed(() => searchQuery.value),
    filteredParticipants,
    setSearchQuery: (text: string): void => void (searchQuery.value = text),
    clearSearch: (): void => void (searchQuery.value = ''),

    /** Finds a current or former member of the loaded chat by DID or avatar id. Reactive. */
    getParticipant(chat: string, id: string): ParticipantView | null {
      if (chat !== currentChatId.value) return null
      const all = [...participants.value, ...former.value]
      // A member chooses their own avatar id, so it must not shadow another member's DID.
      const byDid = all.find(({ avatarDid }) => avatarDid === id)
      return byDid ?? all.find(({ avatarId }) => avatarId === id) ?? null
    },

    /** Rejects with a `RefusedError` if the command is refused, as does `grantRole`. */
    async removeParticipant(chat: string, did: string): Promise<void> {
      const find = () => members.value.active.find((member) => member.did === did)
      const joinedAt = Number(find()?.joinedAt)
      const answer = await removeMemberUntilDone(contract, { chat, did, joinedAt })
      // The command is refused if the person is no longer a member: another admin may have removed them first, or a
      // local node may have restarted after removing them and received the command again.
      const isGone = members.value.loaded && members.value.chatId === chat && !find()
      if (!isGone) valueOrThrow(answer)
    },

    async grantRole(chat: string, did: string, role: string): Promise<string> {
      return valueOrThrow(await contract.command('member.grant', { chat, did, role })).role
    },
  }
}
