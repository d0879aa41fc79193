/*
 * Runs one history bot for one owner. `Keeper.start` opens a direct management chat, and
 * `introduce` knocks at the owner's mailbox until they join it. From then on the owner's messages
 * in that chat are the commands: a grant leads into their vault pool and its sync chat, a join
 * link into another chat, and both end in `#joinChat`. A live query over the stored messages
 * delivers the commands, and a set of ids makes sure that each is carried out once.
 */
import { untilMembership } from '@/chat/membership/membership-changed'
import { parseBootstrap, collectBootstrap } from '@/invites/bootstrap'
import { joinChatWithInvite } from '@/invites/join'
import { type InviteData, readInvite } from '@/invites/link'
import { answerFromDb, knockUntilAnswered } from '@/knocks/beacon'
import { peerJoined } from '@/knocks/direct-knocks'
import { buildKnock, KNOCK_CONTENT_MAX_BYTES, knockContentBytes } from '@/knocks/send-knock'
import type { PeerCard } from '@/protocol/contact/cards'
import type { BuddyAssignment } from '@/protocol/contact/keepers'
import {
  buildDirectRequest,
  type DirectInvite,
  isBuddyGrantMessage,
  openBuddyGrant,
} from '@/protocol/contact/knock-messages'
import { computeMailboxChatId } from '@/protocol/crypto/vault-keys'
import { liveQuery } from '@/storage/db/live-query'
import { Bot } from './bot'
import type { KeeperSwitches } from './switches'

/**
 * One minute, the limit for a reserved seat to show up after joining without a token.
 */
const SEAT_WAIT_MS = 60_000

export interface KeeperDeps {
  /**
   * The lobby passes its own object rather than a copy, so a switch changed later also reaches
   * keepers that are already running. Only `crowded` has its effect once, at the start.
   */
  switches: KeeperSwitches
  /** Returns the lobby's statement that this keeper serves the owner. */
  assign(buddyDid: string): Promise<BuddyAssignment>
}

/** Keeps the history of its owner's chats, and serves it to the other members. */
export class Keeper {
  /**
   * Resolves after the sync chat has been joined. It never rejects: with `neverJoins`, or after a
   * failed join, it stays pending.
   */
  readonly whenInStorage: Promise<void>
  /**
   * Set inside the promise's executor, which runs at once in the constructor, before any message
   * can be taken.
   */
  #enterStorage!: () => void
  #isKnocking = false
  /**
   * Ids of the owner's messages already acted upon. The live query returns the whole chat at each
   * change, so without this set every new message would repeat all earlier commands.
   */
  readonly #taken = new Set<string>()
  readonly #stopFollowing: () => void

  private constructor(
    readonly bot: Bot,
    private readonly owner: PeerCard,
    private readonly managementChat: string,
    private readonly deps: KeeperDeps,
  ) {
    this.whenInStorage = new Promise((resolve) => (this.#enterStorage = resolve))
    const { db } = bot.service
    // The first result holds the messages that are already stored, so a command that came before
    // this subscription is not lost.
    this.#stopFollowing = liveQuery(() =>
      db.messagesView.where({ chatId: managementChat }).toArray(),
    ).subscribe((messages) => {
      for (const { id, senderAvatarId, content } of messages) {
        if (senderAvatarId !== owner.did || this.#taken.has(id)) continue
        // Marked before the work starts, because the query can fire again while it is still
        // running. As a result a command that fails is logged and not tried again.
        this.#taken.add(id)
        this.#take(content).catch((error: unknown) => console.error('[keeper]', error))
      }
    }).unsubscribe
  }

  static async start(relayUrl: string, owner: PeerCard, deps: KeeperDeps): Promise<Keeper> {
    const bot = await Bot.start('History Bot', relayUrl, `keeper-of-${owner.name ?? 'somebody'}`)
    const { service, avatar } = bot
    const { chatId } = await service.createChatWithGenesis({
      // Short names, so that the chat's first events fit into a knock.
      chatName: 'Bot',
      chatSlug: 'bot',
      chatType: 'direct',
      encryptionMode: 'enhanced',
      targetDid: owner.did,
      poolSlug: 'dev',
      creatorAvatarId: avatar.id,
    })
    if (deps.switches.crowded) {
      const inviteeDid = 'did:kiv:avatar-somebody-else'
      await service.announceInvitee(chatId, { inviteeDid, inviteeName: 'Eve' })
    }
    return new Keeper(bot, owner, chatId, deps)
  }

  /**
   * The query reads the database that `bot.stop` deletes, so it has to end first.
   */
  async stop(): Promise<void> {
    this.#stopFollowing()
    await this.bot.stop()
  }

  /** Knocks at the owner's mailbox until they join the management chat. */
  async introduce(): Promise<void> {
    // Returns once knocking has begun, not when the owner has joined. Calling it again is fine: it
    // does nothing while knocks are under way or after the owner has joined.
    const { db, wsAdapter } = this.bot.service
    const { did } = this.owner
    if (this.#isKnocking || (await peerJoined(db, this.managementChat, did))) return
    this.#isKnocking = true
    // The flag is already set during this delay, so a request repeated meanwhile doesn't start a
    // second series of knocks.
    await new Promise((resolve) => setTimeout(resolve, this.deps.switches.slowMs))
    const mailboxChatId = computeMailboxChatId(this.owner.mailboxPublicKey)
    const router = wsAdapter.getPoolRouter()
    // Deliberately not awaited. When it ends, also by an error, the flag is cleared, and the next
    // request from the owner can start over.
    knockUntilAnswered<true>({
      // Builds a new knock at each attempt, so the assignment in it carries a recent time however
      // long the owner takes.
      knock: async () => router.sendTransportEnvelope(await this.#buildKnock(mailboxChatId)),
      answers: answerFromDb(async () => (await peerJoined(db, this.managementChat, did)) || null),
      whenReady: (signal) => router.whenChatRoutable(mailboxChatId, signal),
    })
      .catch((error: unknown) => console.warn('[keeper] Not let in:', error))
      .finally(() => (this.#isKnocking = false))
  }

  async #buildKnock(mailboxChatId: string) {
    const { service, avatar } = this.bot
    const chatId = this.managementChat
    const { hotKeys, chatKeys } = service.keys
    const options = { purpose: 'direct-knock', confirmed: true } as const
    const invite: DirectInvite = {
      chatId,
      chatName: 'Bot',
      ...(await chatKeys.exportDualKeys(chatId, options)),
      inviteToken: await hotKeys.signInviteToken(avatar.id, chatId, avatar.did),
      encryptionMode: 'enhanced',
    }
    const assignment = await this.deps.assign(avatar.did)
    const contentWith = (more: Partial<DirectInvite>) => ({
      ...buildDirectRequest({ invite: { ...invite, ...more }, name: avatar.name }),
      assignment,
    })
    // The bootstrap lets the invite carry the chat's first events. If the content then exceeds the
    // limit, the knock goes out without them, still with the keys, the token and the assignment;
    // content of exactly the limit is sent whole.
    const whole = contentWith({ bootstrap: await collectBootstrap(service, chatId) })
    const isTooLarge = knockContentBytes(whole) > KNOCK_CONTENT_MAX_BYTES
    return buildKnock(service, {
      sender: avatar,
      mailboxChatId,
      hotPublicKey: this.owner.hotPublicKey,
      content: isTooLarge ? contentWith({}) : whole,
    })
  }

  // ── Messages from the owner ──

  async #take(text: string): Promise<void> {
    // Text that is neither a grant nor a link with a `/join/` path is ignored, so the owner can
    // write anything here. `canParse` comes first because `new URL` throws on ordinary text.
    if (isBuddyGrantMessage(text)) await this.#joinStorage(text)
    else if (URL.canParse(text) && new URL(text).pathname.startsWith('/join/'))
      await this.#joinChat(inviteFrom(new URL(text)))
  }

  async #joinStorage(text: string): Promise<void> {
    if (this.deps.switches.neverJoins) return
    const hotPrivateKey = this.bot.keys.hot.privateKey
    const grant = await openBuddyGrant(text, { selfDid: this.bot.did, hotPrivateKey })
    const { chatId, chatName, metaKey, contentKey } = grant.syncChat
    // The pool comes before the chat, because `#joinChat` subscribes to the sync chat and starts
    // syncing it right away.
    await this.bot.enterVault(grant.vaultPool.poolId, grant.vaultPool.privateKey)
    // The grant's content key takes the name that an invite uses, and `#joinChat` looks for it
    // there when it decides about a basic chat.
    const keys = { metaKey, chatKey: contentKey }
    const createdBy = this.owner.did
    await this.#joinChat({ chatId, chatName, ...keys, createdBy, createdAt: new Date() })
    this.#enterStorage()
  }

  async #joinChat(invite: InviteData): Promise<void> {
    const { service, avatar } = this.bot
    const { chatId } = invite
    await joinChatWithInvite(service, invite, avatar)
    service.subscribeAndSyncChats([chatId])
    // The grant has no token, so the join counts only once the reserved seat is known.
    if (!invite.inviteToken) await this.#waitForSeat(chatId)
    // Without known facts both values are undefined, and the content key alone decides. A link,
    // which has no such key, leads to a full join in an enhanced group but not in a basic one,
    // where the keeper only subscribes.
    const { chatForm, encryptionMode } = (await service.membership.getGenesisFacts(chatId)) ?? {}
    // A reserved seat is enough for serving the history. In a direct chat a join would give the
    // keeper the messages, and in a basic chat it takes the content key.
    const canJoin = chatForm !== 'direct' && (encryptionMode === 'enhanced' || invite.chatKey)
    if (canJoin) await service.ensureIntroduced(avatar, chatId)
  }

  async #waitForSeat(chatId: string): Promise<void> {
    const { db } = this.bot.service
    const findSeat = () => db.getIntroductionByAvatarId(chatId, this.bot.did, this.bot.did)
    // `null` means "not yet", so a missing introduction keeps the wait going.
    await untilMembership(async () => (await findSeat()) ?? null, SEAT_WAIT_MS, chatId)
  }
}

/** Reads a keeper's link. Unlike other links, it has no content key. */
function inviteFrom({ pathname, searchParams: query }: URL): InviteData {
  // The chat id is percent-encoded in the path: `/join/dev%3Atea%3A1` gives `dev:tea:1`.
  // `URLSearchParams` turns a plus sign into a space, which would damage a base64 pool key, so the
  // spaces are turned back.
  return readInvite({
    chatId: decodeURIComponent(pathname.replace('/join/', '')),
    chatName: query.get('name'),
    metaKey: query.get('metaKey'),
    createdBy: query.get('by'),
    inviteToken: query.get('it'),
    bootstrap: parseBootstrap(query.get('bs') ?? undefined),
    poolSlug: query.get('pool'),
    poolKey: query.get('poolKey')?.replaceAll(' ', '+'),
    poolHints: { serverUrl: query.get('server'), poolName: query.get('poolName') },
  })
}
