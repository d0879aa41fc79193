/*
 * Accepts knocks and answers texts with stickers. A live query hands over the stored texts,
 * `#read` takes up those not yet answered, and `#sendSticker` sends the first sticker of the pack
 * that `packOf` publishes on demand. The packs and the answered ids are kept in memory only, so a
 * new instance starts without them. `setFault` changes how later knocks and texts are handled.
 */
import { sendOwnMessage } from '@/chat/send/messages'
import { newOutgoingMessage } from '@/chat/send/new-outgoing-message'
import { acceptKnock } from '@/knocks/accept-knock'
import type { PeerCard } from '@/protocol/contact/cards'
import { buildParticipantCard } from '@/protocol/contact/cards'
import { liveQuery } from '@/storage/db/live-query'
import type { MessageView } from '@/protocol/types'
import { Bot } from '../bot'
import { publishStoredPack, type PublishedPack } from './publish-stored-pack'
import { packNames } from './read-pack'
import { type Spoil, SPOILS, STICKER_FAULTS } from './spoil-sticker'

/**
 * Stands in for the service that brings sticker packs from elsewhere. It joins every direct chat that
 * it is offered, and answers a text that ends in a pack's name with a sticker of that pack.
 */
export class StickerBot {
  /**
   * Holds promises, not finished packs, so that two texts that name a pack while it is being
   * published share one publication.
   */
  readonly #packs = new Map<string, Promise<PublishedPack>>()
  readonly #answered = new Set<string>()
  readonly #stopFollowing: () => void
  #isSilent = false
  #spoil: Spoil | undefined

  private constructor(
    readonly bot: Bot,
    /** The card that the page finds in its configuration. */
    readonly card: PeerCard,
  ) {
    const { db } = bot.service
    bot.service.onKnock(({ id }) => {
      if (!this.#isSilent) acceptKnock(bot.service, id).catch(report)
    })
    // Each result carries all stored texts, not just the new ones, so `#read` must skip what it
    // has seen.
    this.#stopFollowing = liveQuery(() =>
      db.messagesView.where({ type: 'text' }).toArray(),
    ).subscribe((messages) => {
      for (const message of messages) this.#read(message).catch(report)
    }).unsubscribe
  }

  static async start(relayUrl: string): Promise<StickerBot> {
    const bot = await Bot.start('Sticker Bot', relayUrl, 'stickers')
    const { keys, mailboxPublicKey, service, avatar } = bot
    const card = await buildParticipantCard({
      coldPublicKey: keys.cold.publicKey,
      hotPublicKey: keys.hot.publicKey,
      mailboxPublicKey,
      name: avatar.name,
      prove: async (did, hotPublicKey) =>
        (await service.keys.coldKeys.proveOwnership(avatar.id, did, hotPublicKey)).signature,
    })
    return new StickerBot(bot, card)
  }

  /** Makes the bot misbehave. See `STICKER_FAULTS` for the names. */
  setFault(fault: string | undefined): void {
    // The check comes before any assignment, so an unknown name leaves the current fault in place.
    if (fault !== undefined && !STICKER_FAULTS.some((known) => known === fault))
      throw new Error(`Unknown fault "${fault}". Known: ${STICKER_FAULTS.join(', ')}`)
    this.#isSilent = fault === 'silent'
    // A name without an entry in `SPOILS` clears the earlier spoil.
    this.#spoil = new Map<string, Spoil>(Object.entries(SPOILS)).get(fault ?? '')
  }

  async stop(): Promise<void> {
    this.#stopFollowing()
    await this.bot.stop()
  }

  /** Publishes a pack at the first call, and returns the same one afterwards. */
  packOf(name: string): Promise<PublishedPack> {
    const pack = this.#packs.get(name) ?? publishStoredPack(this.bot, name)
    this.#packs.set(name, pack)
    return pack
  }

  async #read({ id, chatId, senderAvatarId, content }: MessageView): Promise<void> {
    const { service, did, avatar } = this.bot
    // The bot's own list of packs ends in a pack's name, so without the sender check it would
    // answer itself. Texts skipped while silent are not marked, so a later result of the query can
    // still bring them an answer.
    if ([did, avatar.id].includes(senderAvatarId) || this.#answered.has(id) || this.#isSilent)
      return
    // Marked before the first await, or a result that arrives during publishing would cause a
    // second answer.
    this.#answered.add(id)
    // Only the text is lowercased: for a pack "cats", " Send CATS " matches and "cats!" does not.
    const name = packNames.find((each) => content.trim().toLowerCase().endsWith(each))
    if (name) await this.#sendSticker(await this.packOf(name), chatId)
    else await service.sendMessage(`I have these packs: ${packNames.join(', ')}`, chatId)
  }

  async #sendSticker({ packChatId, stickers }: PublishedPack, chatId: string): Promise<void> {
    const { service } = this.bot
    const [sticker] = stickers
    if (!sticker || !service.stickers || !service.fileService) return
    // The spread comes first, so the file's id replaces the sticker's own.
    const file = { ...sticker, id: sticker.fileId }
    const fileRefs = [await service.fileService.sendStickerAsFile(chatId, file, packChatId)]
    const meta = await service.stickers.buildStickerMeta(packChatId, sticker)
    const stickerMeta = (await this.#spoil?.({ meta, chatId, bot: this.bot })) ?? meta
    const message = { type: 'sticker', content: '', fileRefs, stickerMeta }
    await sendOwnMessage(service, newOutgoingMessage(service, chatId, message))
  }
}

const report = (error: unknown): void => console.error('[sticker bot]', error)
