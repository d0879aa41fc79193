/*
 * Starts the file service, the space manager and the automatic downloads, and gives them access to
 * rosters, settings and the sending of events. The service is published first; the space manager
 * asks it which chunks are pinned, and the preloader is built on both. The service in turn reaches
 * the other two through the context when it needs them, which is how the circular dependency is
 * resolved. Access questions are answered from rosters, which some callers load first and others
 * read only from the cache.
 */
import { logError } from '@/base/errors'
import { hasOtherDevices } from '@/collections/personal/other-devices'
import { createMediaPreloader } from '@/files/auto/create-media-preloader'
import type { FileServiceDeps } from '@/files/service/deps'
import { FileService } from '@/files/service/file-service'
import { getStorageBridge } from '@/platform/native/storage'
import type { ChatRow } from '@/storage/schema'
import type { ApplyOwnEvent, ChatContext } from '../chat-context'
import { handleServiceFile } from '../devices/chat-list-sync'
import { isPublicChannel } from '@/storage/is-public-channel'
import { ACCEPTED } from '../membership/membership-context'
import { readPackChat } from '../membership/pack-chat'
import { BLOB_HIGH_WATER, sendFileEnvelope } from '../send/publish'
import { deleteUnfinishedBatches } from '../send/unfinished-batches'
import { chooseSpaceSource } from '../space/choose-space-source'
import { ChatSpace } from '../space/space'

/** Starts the file service and automatic downloads, once for all of the user's identities. */
export function startFiles(context: ChatContext, deviceId: string): void {
  // Makes repeated calls harmless: a second service would sweep and download beside the first.
  if (context.fileService) return
  const { db, state } = context
  const { membershipCache } = state
  const service = new FileService(fileServiceDeps(context, deviceId))
  service.onFileAdded((...file) => void handleServiceFile(context, ...file))
  context.fileServiceReady.set(service)
  const space = new ChatSpace({
    db,
    // Gives 0 for a roster that is not in the cache, so counts mean something only after
    // `loadMembers` has run.
    membersOf: (chatId) => membershipCache.get(chatId)?.activeCount() ?? 0,
    loadMembers: () => membershipCache.warmAll(db),
    hasLostAccess: (chat) => hasLostAccess(context, chat),
    isDeserted: (chatId) => !hasOtherDevices.value && hasOnlyFormerPeers(context, chatId),
    // A budget that is missing or not a number becomes null, while 0 stays 0.
    budget: () => numberOrNull(context.ports.identity.settings()?.spaceBudgetBytes),
    pinned: (hash) => service.isPinned(hash),
    heldElsewhere: (files) => service.heldElsewhere(files),
  })
  context.spaceReady.set(space)
  context.spaceViewReady.set(chooseSpaceSource({ db, space }))
  context.mediaPreloaderReady.set(
    createMediaPreloader({
      files: service,
      storage: space.media,
      settings: () => context.ports.identity.settings(),
      getActiveChatId: () => context.currentChatId,
    }),
  )
  // Both clean-ups run in the background. A failure is logged and does not undo the start.
  service.sweepUnsentChunks().catch(logError('[ChatService] Unsent chunks were not dropped:'))
  deleteUnfinishedBatches(context).catch(
    logError('[ChatService] Files of a batch that was not finished were not deleted:'),
  )
}

/** Whether the chat had other members, and all of them have left. */
function hasOnlyFormerPeers({ state, identities }: ChatContext, chatId: string): boolean {
  // A roster that is not cached, or that nobody has left, gives false. With Boris gone and only
  // the user's own identities joined the result is true; if Anna is still joined it is false.
  const roster = state.membershipCache.get(chatId)
  if (!roster?.getFormer().length) return false
  const ownDids = identities.all().map(({ did }) => did)
  return roster.getJoinedDids().every((did) => ownDids.includes(did))
}

/**
 * Whether the user has left the chat or was removed from it, so that its members send them none of its files.
 * A public channel and a sticker pack are open to readers too.
 */
async function hasLostAccess(context: ChatContext, chat: ChatRow | undefined): Promise<boolean> {
  const { db, state, identities } = context
  const own = chat && (await identities.participantOf(chat))
  // Without a chat row or an identity in it there was no access to lose.
  if (!own) return false
  const roster = await state.membershipCache.ensureLoaded(chat.id, db)
  // Compares with false strictly: somebody the roster does not list has not lost access, only a
  // member marked inactive has.
  return roster.get(own.did)?.isActive === false && !(await mayRead(context, own.did, chat.id))
}

/**
 * Asks in order whether the did is an active member, whether the chat is a public channel and
 * whether it is a pack. The pack is read only when the first two say no.
 */
async function mayRead(context: ChatContext, did: string, chatId: string): Promise<boolean> {
  const { db, state } = context
  if ((await state.membershipCache.ensureLoaded(chatId, db)).get(did)?.isActive) return true
  if (isPublicChannel(await db.chats.get(chatId))) return true
  return (await readPackChat(context, chatId)).kind !== 'other'
}

function fileServiceDeps(context: ChatContext, instanceId: string): FileServiceDeps {
  const { db, state } = context
  const rosters = state.membershipCache
  return {
    db,
    instanceId,
    sending: context.sendingRows,
    // Throws when no identity takes part, so a file is never handled under an empty did.
    async getMyDid(chatId) {
      const identity = await context.identities.participantOf(await db.chats.get(chatId))
      if (!identity) throw new Error(`No identity takes part in chat ${chatId}`)
      return identity.did
    },
    noCrossChatDedup: () => context.ports.identity.settings()?.noCrossChatDedup === true,
    sendEnvelope(event, chatId, onLogged) {
      // Passes the final id and time to the file service and waits for it before accepting. If
      // `onLogged` rejects, the event is not reported as accepted.
      const apply: ApplyOwnEvent = async ({ transport: { id, ts } }) => {
        await onLogged?.({ eventId: id, ts })
        return ACCEPTED
      }
      return sendFileEnvelope(context, event, chatId, apply)
    },
    waitForRoom: (chatId) => context.wsAdapter.waitForDrain(chatId, BLOB_HIGH_WATER),
    // Answers at once from the cache, with an empty list for a roster that is not loaded.
    // `isChatCreator` below loads the roster first.
    getMembership: (chatId) => rosters.get(chatId)?.getActiveDids() ?? [],
    mayRead: (did, chatId) => mayRead(context, did, chatId),
    hasLostAccess: async (chatId) => hasLostAccess(context, await db.chats.get(chatId)),
    getChatRetention: async (chatId) => (await db.chats.get(chatId))?.retention,
    isChatCreator: async (did, chatId) => (await rosters.ensureLoaded(chatId, db)).isCreator(did),
    // False until the preloader has been set, since nothing can be downloaded automatically before
    // then.
    willAutoDownload: (file) => Boolean(context.mediaPreloaderReady.current?.accepts(file)),
    // The file service is published before the space manager exists, so an early call waits here
    // for `spaceReady`.
    async makeRoom(bytes) {
      // The desktop shell manages its own disk space.
      if (!getStorageBridge()) await (await context.spaceReady.when()).makeRoom(bytes)
    },
  }
}

const numberOrNull = (value: unknown): number | null => (typeof value === 'number' ? value : null)
