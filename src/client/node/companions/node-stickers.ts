/*
 * Adapts the sticker service to a local node: chat, collection and file operations become contract
 * commands and watches, and the node's refusals become errors. The service gets one object of
 * dependencies, whose functions share a single watch of the chat list and one reader of pack
 * records. Writing a record notifies that reader once the node has accepted it. Sending a sticker
 * is a separate function, which looks the sticker up in the service and sends it by reference.
 */
import { currentIdentity } from '@/account/current-user'
import { getPersonalState } from '@/collections/personal/personal-state'
import { stickersDescription } from '@/collections/rules/kinds'
import { PackInstallRefusal, StickerSendRefusal } from '@/stickers/errors'
import { nodeInstalledPacks } from '@/stickers/node/installed-packs'
import { nodePackStickers } from '@/stickers/node/pack-stickers'
import { PACK_TITLE_PREFIX } from '@/stickers/pack-chats'
import type { RecordWriter, StickerDatabase, StickerPackDeps } from '@/stickers/service/deps'
import type { StickerPackService } from '@/stickers/service/sticker-pack-service'
import { STICKER_FILE_TYPES } from '@/stickers/service/sticker-files'
import { STICKERS_COLLECTION } from '@/stickers/sticker-records'
import { once } from '../../contract/once'
import type { CommandAnswer, ContractClient, NodeClient, ViewValues } from '../../contract/types'
import { latestValue } from './latest-value'

export interface NodeStickerOptions {
  client: Pick<NodeClient, 'command' | 'watch'>
  db: StickerDatabase
  sendFile: (chatId: string, file: File) => Promise<CommandAnswer<{ fileIds: readonly string[] }>>
}

/**
 * Marks the watches below as started by the page itself, not by a user's action.
 */
const AUTO = { origin: 'auto' } as const

/** How the sticker service works with packs whose chats are kept by a local node. */
export function nodeStickerDeps({ client, db, sendFile }: NodeStickerOptions): StickerPackDeps {
  // One watch serves both `packChatFacts` and `installedPacks`. It starts with the first read,
  // which waits for the first list; later reads get the latest one.
  const chats = latestValue<ViewValues['chats']>((onRows) =>
    client.watch('chats', {}, onRows, AUTO),
  )
  // The watch and the one-time read must name the same collection, so both get their parameters
  // here.
  const place = (chat: string, owner: string) => ({ chat, owner, name: STICKERS_COLLECTION })
  const records = nodePackStickers({
    watch: (chat, owner, onValues) =>
      client.watch('collection', place(chat, owner), ({ values }) => onValues(values), AUTO),
    read: async (chat, owner) => (await once(client, 'collection', place(chat, owner))).values,
  })
  const ownDid = () => currentIdentity()?.did
  const getDidIn = async () => ownDid()

  return {
    db,
    filesAtNode: true,
    getCurrentDid: ownDid,
    getDidIn,
    async packChatFacts(chatId) {
      const chat = (await chats()).find(({ id }) => id === chatId)
      // A chat that is not listed is 'unproven', not 'other': its absence does not show that it is
      // no pack.
      if (!chat) return { kind: 'unproven', isLeft: false }
      const kind = chat.isStickerPack ? 'pack' : 'other'
      return { kind, creatorDid: chat.createdBy, isLeft: chat.leftAt !== undefined }
    },

    // `options` is spread last, so a caller's choice overrides the type, encryption and invite
    // mode given here.
    async createChat({ name, ...options }) {
      const answer = await client.command('chat.create', {
        name: PACK_TITLE_PREFIX + name,
        type: 'channel',
        encryptionMode: 'basic',
        inviteMode: 'open',
        ...options,
      })
      const { chatId } = accepted(answer, 'узел не завёл чат')
      return { chatId, creatorDid: ownDid() ?? '' }
    },
    // The chat is left before it is purged. If the node refuses the first command, `accepted`
    // throws and the chat is not erased.
    async dropChat(chat) {
      accepted(await client.command('chat.leave', { chat }), 'узел не вышел из чата')
      accepted(await client.command('chat.purge', { chat }), 'узел не стёр чат')
    },
    async sendFileToChat(chatId, file) {
      const { fileIds } = accepted(await sendFile(chatId, file), 'узел не принял картинку')
      // A sticker record needs the file's id, so an accepted picture without one counts as a
      // failure.
      if (fileIds[0]) return fileIds[0]
      throw new Error('набор наклеек: узел принял картинку и не назвал вложение')
    },
    collectionWriter: recordWriter(client, records.written),
    // The results come in the order of `places`, with an empty list for a place without an owner.
    collectionStickers: (places) =>
      Promise.all(
        // The creator of a pack that was just joined is not known yet.
        places.map(async ({ chatId, owner }) => (owner ? records.values(chatId, owner) : [])),
      ),
    installedPacks: () =>
      nodeInstalledPacks({
        chats,
        local: () => db.stickerPacks.orderBy('installedAt').toArray(),
        // Without a personal state, the account counts as owning no packs.
        owned: () => getPersonalState()?.ownedStickerPacks() ?? new Map(),
      }),

    // The node holds the chats' keys, and offers the packs of the stickers that it sends.
    chatAccess: async () => undefined,
    // Joining by invite always fails here; packs are joined through `joinAnnounced`, which passes
    // on the message that announced them.
    async joinChat({ chatId }) {
      throw new PackInstallRefusal('bad-invite', `The node joins ${chatId} by its announcement`)
    },
    async joinAnnounced(chat, from) {
      accepted(await client.command('chat.join', { chat, from }), 'узел не вошёл в чат')
    },
    // Nothing to fetch, as the files stay at the node.
    async fetchFile() {},
    noteOwned: (chatId, isOwned) => getPersonalState()?.writeOwnedPack(chatId, isOwned),
  }
}

const recordWriter = (
  client: Pick<ContractClient, 'command'>,
  onWritten: (chatId: string) => void,
): RecordWriter => ({
  async declare(chat, name, title) {
    const order = { chat, name, title, description: stickersDescription() }
    accepted(await client.command('collection.declare', order), 'узел не объявил коллекцию')
  },
  // The record's short names `t` and `s` become `pointer` and `state`, and an absent part is left
  // out of the command.
  async write(chat, name, key, { t: pointer, s: state }) {
    const record = { chat, name, key, ...(pointer && { pointer }), ...(state && { state }) }
    accepted(await client.command('collection.write', record), 'узел не принял запись набора')
    // Reached only if the node took the record, since `accepted` throws otherwise.
    onWritten(chat)
  },
  // Each write already waits for the node's answer, so nothing is left to flush.
  async flush() {},
})

/**
 * Unwraps a successful answer. For a refusal it throws an error with the failed step, the node's
 * code and its message, which keeps the callers above free of checks.
 */
function accepted<Value>(answer: CommandAnswer<Value>, failure: string): Value {
  if (answer.ok) return answer.value
  throw new Error(`набор наклеек: ${failure} (${answer.code}): ${answer.message}`)
}

/** Sends a sticker of an installed pack through the node, and returns the id of its file. */
export async function sendStickerThroughContract(
  client: Pick<ContractClient, 'command'>,
  stickers: Pick<StickerPackService, 'findSticker'>,
  [pack, id, chat]: readonly [pack: string, sticker: string, chat: string],
): Promise<string> {
  const found = await stickers.findSticker(pack, id)
  // Refused before any command is sent, with the ids needed to tell which sticker was meant.
  if (!found.ok) throw new StickerSendRefusal(found, pack, id)
  const { format, size, fileId: file } = found.def
  const { extension, mime } = STICKER_FILE_TYPES[format]
  // Points at the file in the pack's chat, while the command's `chat` is where the sticker goes.
  // No bytes pass through the page.
  const bytes = { kind: 'held', chat: pack, file } as const
  const answer = await client.command('file.send', {
    chat,
    attachments: [{ name: `${id}.${extension}`, mime, size, bytes }],
    sticker: { pack, id, format },
  })
  if (answer.ok) return answer.value.fileIds[0] ?? ''
  throw new Error(`наклейка не отправлена (${answer.code}): ${answer.message}`)
}
