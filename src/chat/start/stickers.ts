/*
 * Connects the sticker pack service to the chats. A pack lives in a chat of its own, an open
 * channel with basic encryption, and the service gets a set of functions that create, read, write
 * and join such chats. Its creator writes through a seat in that chat, whereas somebody who
 * installs the pack joins with the keys from an invite and without a seat. Joining checks the pool
 * and the kind of chat before it changes anything, then stores the keys, adds or revives the chat
 * row, and lastly subscribes and syncs.
 */
import { logError } from '@/base/errors'
import { stickersDescription } from '@/collections/rules/kinds'
import { getPersonalState } from '@/collections/personal/personal-state'
import { relayTimeOf } from '@/protocol/events/envelope'
import type { PackInvite } from '@/protocol/events/sticker-packs'
import { PackInstallRefusal } from '@/stickers/errors'
import { PACK_TITLE_PREFIX } from '@/stickers/pack-chats'
import type { StickerPackDeps } from '@/stickers/service/deps'
import { StickerPackService } from '@/stickers/service/sticker-pack-service'
import { STICKERS_COLLECTION } from '@/stickers/sticker-records'
import { chatIsLeft } from '@/storage/log/events'
import { newChatRow } from '@/storage/new-chat-row'
import type { CollectionValue } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import { announceChatMembership } from '../devices/chat-list-sync'
import { ACCEPTED } from '../membership/membership-context'
import { readPackChat } from '../membership/pack-chat'
import { markUnapplied } from '../participation/mark-unapplied'
import { materializeBacklog } from '../receive/backlog'
import { keySharingConfirmed } from '@/keys/epochs/sharing-consent'
import { createChatWithGenesis } from '../send/creation'
import { sendFile } from '../send/files'
import { checkReturn, erasePack, returnToChat } from '../send/leaving'
import { publishOwnEnvelope } from '../send/publish'
import { subscribeAndSyncChats } from './connecting'

/** Starts the sticker packs, once for all of the user's identities. */
export function startStickers(context: ChatContext): void {
  if (context.stickers) return
  const service = new StickerPackService(stickerPackDeps(context))
  // The service is handed out before the repair has run, so nobody waits for it. A failure there
  // is only logged and leaves the service usable.
  context.stickersReady.set(service)
  // The relay may have been reached before there was a service to publish anything.
  service
    .retryPendingManifests()
    .then(() => service.repairInstalledPacks())
    .catch((error: unknown) => {
      console.warn('[ChatService] Sticker pack repair failed:', error)
    })
}

function stickerPackDeps(context: ChatContext): StickerPackDeps {
  const { db, collections, ports } = context
  return {
    db,
    getCurrentDid: () => ports.identity.current()?.did,
    // Gives the identity that takes part in this chat, which may be another one than the current
    // identity above. An edit of an older pack depends on that difference.
    getDidIn: async (chatId) =>
      (await context.identities.participantOf(await db.chats.get(chatId)))?.did,
    packChatFacts: (chatId) => readPackChat(context, chatId),

    async createChat({ name, ...place }) {
      const { chatId, genesis } = await createChatWithGenesis(context, {
        chatName: PACK_TITLE_PREFIX + name,
        chatType: 'channel',
        encryptionMode: 'basic',
        inviteMode: 'open',
        ...place,
      })
      // The mark is a second write, made only after the chat exists with its genesis.
      await db.chats.update(chatId, { metadata: { isStickerPack: true } })
      return { chatId, creatorDid: genesis.S }
    },
    dropChat: (chatId) => erasePack(context, chatId),
    sendFileToChat: (chatId, file) => sendFile(context, file, { chatId, silent: true }),
    async sendEnvelope(manifest, chatId) {
      // Our own manifest goes through the same handler as one that arrives from others, with a
      // time taken from the sent envelope. So both are ordered by one rule, and an older manifest
      // cannot win just because it is ours.
      await publishOwnEnvelope(context, manifest, chatId, undefined, async (own) => {
        const at = relayTimeOf(own.sent, own.transport.ts)
        await context.stickers?.handleStickerPackManifest(own.sent, chatId, at)
        return ACCEPTED
      })
    },
    collectionWriter: {
      declare: (chatId, name, title) =>
        collections.declare(chatId, { name, description: stickersDescription(), title }),
      async write(chatId, name, key, body) {
        // Records belong to a seat. A reader who joined without one has no owner to write under,
        // so the write fails loudly instead of storing a record for nobody.
        const owner = await collections.ownDid(chatId)
        if (!owner) throw new Error('набор пака: своего места нет, записывать некому')
        await collections.write(chatId, { owner, name, key, body })
      },
      flush: () => collections.flush(),
    },
    // Answers one list per place, in the order of the places, and an empty list where nothing is
    // stored. For places A and B with records only in B, the result is an empty list followed by
    // B's records.
    collectionStickers: async (places) => {
      const names = places.map(({ chatId, owner }) => [chatId, owner, STICKERS_COLLECTION])
      const values = await db.collectionValues.where('[chatId+owner+name]').anyOf(names).toArray()
      const byChat = new Map(places.map(({ chatId }) => [chatId, [] as CollectionValue[]]))
      for (const value of values) byChat.get(value.chatId)?.push(value)
      return places.map(({ chatId }) => byChat.get(chatId) ?? [])
    },
    chatAccess: (chatId) => readChatAccess(context, chatId),
    joinChat: (invite) => joinPackChat(context, invite),
    async fetchFile(fileId, chatId) {
      // A pack may ask for its files before the file service has started, so this waits for it.
      const files = await context.fileServiceReady.when()
      await files.ensureFile(fileId, chatId, undefined, { background: true })
    },
    // Noting the ownership is a side matter: if it fails, the warning is all that happens and the
    // pack operation goes on.
    noteOwned(chatId, isOwned) {
      try {
        getPersonalState()?.writeOwnedPack(chatId, isOwned)
      } catch (error) {
        console.warn('[StickerPackService] факт учётки о наборе не записан:', error)
      }
    },
  }
}

/** Returns the keys and the pool of a pack's chat, unless the user does not want to share them. */
async function readChatAccess(
  { keys, wsAdapter }: ChatContext,
  chatId: string,
): ReturnType<StickerPackDeps['chatAccess']> {
  const purpose = 'sticker-pack'
  const pool = wsAdapter.getPoolRouter().getPoolForChat(chatId)
  // A missing pool and a refused consent look the same to the caller: there is no access to give.
  // The consent is asked for before any key is exported.
  if (!pool || !(await keySharingConfirmed(purpose, chatId))) return undefined
  // The consent was checked just above for the same purpose, which is what the confirmed flag
  // states.
  const { metaKey, contentKey } = await keys.chatKeys.exportDualKeys(chatId, {
    purpose,
    confirmed: true,
  })
  return { key: contentKey, metaKey, pool: pool.slug, poolKey: pool.poolKey }
}

/** Joins a pack's chat as a reader: with its keys, and without a seat. */
async function joinPackChat(
  context: ChatContext,
  { chatId, key, metaKey = key, pool }: PackInvite,
): Promise<void> {
  // An invite without a separate meta key uses its one key for both purposes, by the default in
  // the parameters.
  const { db, keys, wsAdapter } = context
  const route = wsAdapter.getPoolRouter().getPoolForChat(chatId)
  // Also refuses when the chat has no pool here at all, as undefined never equals the invited one.
  if (route?.slug !== pool)
    throw new PackInstallRefusal('pool-missing', `The pool ${pool} is not set up on this device`)
  const chat = await db.chats.get(chatId)
  // An invite could name a chat that the user already has for another purpose. It is refused
  // before any keys are imported into that chat.
  if (chat && (await readPackChat(context, chatId)).kind === 'other')
    throw new PackInstallRefusal('bad-invite', `${chatId} is no sticker pack`)
  try {
    // The invite of a stranger must not replace the key that we encrypt with.
    await keys.chatKeys.importMissingDualKeys(chatId, metaKey, key, { keepCurrent: true })
  } catch (error) {
    // Whatever goes wrong with the keys counts as a bad invite, and no chat row has been added or
    // revived by then.
    throw new PackInstallRefusal('bad-invite', String(error))
  }

  // A chat that is here and not left needs neither step. Installing a pack twice therefore only
  // imports missing keys, syncs and announces again.
  if (!chat) await addPackChat(context, chatId)
  else if (chatIsLeft(chat)) await revivePackChat(context, chatId)
  subscribeAndSyncChats(context, [chatId])
  announceChatMembership(context, chatId).catch(
    logError('[ChatService] The pack was not announced to the other devices:'),
  )
}

/**
 * Adds a provisional row, as the genesis has not arrived yet. The class hint stands in for it
 * meanwhile: it says that the chat is encrypted, so sync frames are held back rather than sent in
 * the clear should the keys be lacking.
 */
async function addPackChat({ db, identities }: ChatContext, id: string): Promise<void> {
  const chat = newChatRow(id, {
    name: 'Sticker Pack',
    createdBy: '',
    participantAvatarId: identities.current()?.id ?? '',
    metadata: { isStickerPack: true },
    assemblyMissing: 'genesis',
    classHint: { form: 'channel', encryption: 'basic', invite: 'open' },
  })
  await db.chats.put(chat)
}

async function revivePackChat(context: ChatContext, chatId: string): Promise<void> {
  // The creator takes her seat again, and can then edit the pack.
  if (!(await checkReturn(context, chatId))) await returnToChat(context, chatId)
  else {
    // Without a way back to a seat, the chat is revived for reading only, under the current
    // identity.
    const { db, identities } = context
    const participantAvatarId = identities.current()?.id ?? ''
    await db.reviveChat(chatId, { participantAvatarId, isSeatless: true })
  }
  // The log still holds the pack's manifests.
  await markUnapplied(context, chatId, 'stickers')
  // Has to follow the marking, because the backlog run applies what is marked as unapplied. In the
  // other order the old manifests would stay untouched and the revived pack would lack its
  // content.
  await materializeBacklog(context, chatId, { whenBusy: 'rerun' })
}
