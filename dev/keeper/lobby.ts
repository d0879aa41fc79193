/*
 * Answers requests for a history keeper that arrive as knocks at the lobby's mailbox. A request
 * passes the checks in `#onKnock`, then a `Keeper` is started for that user and gets its signed
 * assignment from the lobby whenever it builds a knock. The map of keepers makes a repeated
 * request wake the existing keeper instead of starting another. One object of switches is shared
 * with all keepers and decides how they and the lobby misbehave.
 */
import { verifyParticipantCard, type PeerCard } from '@/protocol/contact/cards'
import {
  buildBuddyAssignment,
  buildLobbyDescriptor,
  type BuddyAssignment,
  BUDDY_ASSIGNMENT_MAX_AGE_MS,
  type LobbyDescriptor,
} from '@/protocol/contact/keepers'
import { isBuddyRequestKnock } from '@/protocol/contact/knock-messages'
import { computeMailboxChatId } from '@/protocol/crypto/vault-keys'
import { Bot } from './bot'
import { Keeper } from './keeper'
import { type KeeperSwitches, WELL_BEHAVED } from './switches'

/** Listens for requests at its mailbox, and gives each user a keeper. */
export class Lobby {
  /**
   * A copy, so that `set` doesn't change the well-behaved defaults themselves.
   */
  readonly #switches: KeeperSwitches = { ...WELL_BEHAVED }
  /** The keeper of each user, by DID. */
  readonly #keepers = new Map<string, Promise<Keeper>>()
  /**
   * Second keepers sent under the `unasked` switch. They are kept apart from the map, which has
   * one place for each user, and are remembered so that `stop` reaches them.
   */
  readonly #extra: Promise<Keeper>[] = []

  private constructor(
    private readonly bot: Bot,
    /** The card that the page finds in its configuration. */
    readonly card: LobbyDescriptor,
  ) {
    bot.service.onKnock(({ id }) => void this.#onKnock(id).catch(console.error))
  }

  static async start(relayUrl: string): Promise<Lobby> {
    const bot = await Bot.start('Lobby', relayUrl, 'lobby')
    const { cold, hot } = bot.keys
    const card = await buildLobbyDescriptor({
      chatId: computeMailboxChatId(bot.mailboxPublicKey),
      coldPublicKey: cold.publicKey,
      coldPrivateKey: cold.privateKey,
      hotPublicKey: hot.publicKey,
    })
    return new Lobby(bot, { ...card, mailboxPublicKey: bot.mailboxPublicKey })
  }

  set(switches: Partial<KeeperSwitches>): void {
    Object.assign(this.#switches, switches)
  }

  /** Returns the keeper of a user, once they have asked for one. */
  keeperOf = (ownerDid: string): Promise<Keeper> | undefined => this.#keepers.get(ownerDid)

  async stop(): Promise<void> {
    // Also waits for keepers that are still starting, which could not be stopped otherwise.
    const keepers = await Promise.all([...this.#keepers.values(), ...this.#extra])
    await Promise.all([this.bot, ...keepers].map((each) => each.stop()))
  }

  async #onKnock(id: string): Promise<void> {
    const knock = await this.bot.service.db.knocks.get(id)
    if (!knock || !isBuddyRequestKnock(knock.content) || this.#switches.silent) return
    const { card: owner } = knock.content
    // The card must belong to the knock's sender and pass verification. Otherwise a knock could
    // ask for a keeper in another user's name.
    if (owner.did !== knock.senderDid || !(await verifyParticipantCard(owner)).ok) return
    const known = this.#keepers.get(owner.did)
    // The user knocks until the keeper has come, so most requests are repeats.
    if (known) return (await known).introduce()
    const first = this.#sendKeeper(owner)
    // Stores the promise before anything is awaited, so a repeated knock that arrives while the
    // keeper is starting finds it and waits for the same one.
    this.#keepers.set(owner.did, first)
    const keeper = await first
    if (!this.#switches.unasked) return
    // The extra keeper comes only after the first has joined the storage, so with `neverJoins` it
    // never comes.
    await keeper.whenInStorage
    this.#extra.push(this.#sendKeeper(owner))
  }

  async #sendKeeper(owner: PeerCard): Promise<Keeper> {
    // Takes the lobby's label out again: `/lobby/ws` becomes `/ws`, to which the keeper's bot adds
    // its own label.
    const keeper = await Keeper.start(this.bot.relayUrl.replace('/lobby/', '/'), owner, {
      switches: this.#switches,
      assign: (buddyDid) => this.#assign(owner.did, buddyDid),
    })
    await keeper.introduce()
    return keeper
  }

  #assign(ownerDid: string, buddyDid: string): Promise<BuddyAssignment> {
    const { assignment } = this.#switches
    // `old` dates the statement back by twice the permitted age, so that it counts as expired;
    // `wrong` names the lobby itself as the owner.
    const age = assignment === 'old' ? 2 * BUDDY_ASSIGNMENT_MAX_AGE_MS : 0
    return buildBuddyAssignment(
      {
        lobbyDid: this.card.did,
        ownerDid: assignment === 'wrong' ? this.card.did : ownerDid,
        buddyDid,
        ts: Date.now() - age,
      },
      this.bot.keys.hot.privateKey,
    )
  }
}
