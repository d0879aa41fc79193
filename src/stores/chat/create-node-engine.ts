import type { ChatState } from '@/chat/chat-state'
import type { ContractClient, MembersValue, StopWatch } from '@/client/contract/types'
import { sendStickerThroughContract } from '@/client/node/companions/node-stickers'
import { whenStickerPackService } from '@/stickers/current-service'
import type { NodeCalls } from '../calls/node-calls'
import { nodeFiles } from '../files/ports'
import type { ChatEngine } from './types'
import { watchView } from './watch-view'

const MEMBERS_WAIT_MS = 5000

interface OpenedChat {
  stops: StopWatch[]
  /** Resolves once the members are known, or after a while. */
  loaded: Promise<void>
}

export interface NodeEngineDeps {
  contract: ContractClient
  state: Pick<ChatState, 'membershipCache' | 'activityService'>
  calls: Pick<NodeCalls, 'watchChat' | 'forgetChat'>
}

/**
 * The engine that the chat store uses behind a local node. The node opens, syncs and joins chats by
 * itself, so this only brings their members, what those are doing, and their files to the page.
 */
export function createNodeEngine({ contract, state, calls }: NodeEngineDeps): ChatEngine {
  const { membershipCache, activityService } = state
  const opened = new Map<string, OpenedChat>()

  function follow(chat: string): OpenedChat {
    const known = opened.get(chat)
    if (known) return known
    let settle = (): void => {}
    const loaded = new Promise<void>((resolve) => (settle = resolve))
    const timer = setTimeout(settle, MEMBERS_WAIT_MS)
    const stops = [
      watchView(contract, 'members', { chat }, (members) => {
        if (!members.loaded) return
        membershipCache.showMembers(chat, listedMembers(members))
        clearTimeout(timer)
        settle()
      }),
      watchView(contract, 'activity', { chat }, ({ busy }) => activityService.setBusy(chat, busy)),
      nodeFiles()?.watchChat(chat) ?? (() => {}),
    ]
    opened.set(chat, { stops, loaded })
    return { stops, loaded }
  }

  function close(chat: string): void {
    for (const stop of opened.get(chat)?.stops ?? []) stop()
    opened.delete(chat)
  }

  const nothing = async (): Promise<void> => {}

  return {
    ready: nothing,
    open: async (chat) => void follow(chat),
    close,
    async forget(chat) {
      close(chat)
      calls.forgetChat(chat)
    },
    focus() {},
    // The chat list carries the read marks.
    loadCursor: nothing,
    subscribe() {},
    loadMembers: (chat) => follow(chat).loaded,
    follow: (chats) => chats.forEach(calls.watchChat),
    introduce: nothing,
    announceProfile: nothing,
    runHousekeeping: nothing,
    reissueJoinProof: async () => undefined,
    // The node knows its contacts' keys.
    requireColdKey: nothing,
    // The node does not tell of declined offers.
    acceptOfferOf: async () => undefined,
    updateContacts: async () => false,
    // A node holds one identity.
    switchAvatar: nothing,
    inviteOwnAvatar: async () => ({ ok: true }),
    sendSticker: async (...sticker) =>
      sendStickerThroughContract(contract, await whenStickerPackService(), sticker),
  }
}

const listedMembers = ({ active, former }: MembersValue) => [
  ...active,
  ...former.map((member) => ({ ...member, isFormer: true })),
]
