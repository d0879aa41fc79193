import { vi } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { errorMessageOf } from '@/base/errors'
import { sleep } from '@/base/sleep'
import { AccountDevice } from '../chat/account-device'
import { ChatClient } from '../chat/chat-client'
import { clockAhead } from '../device-clock'
import { testRelay } from '../relay/relay-client'
import { Dice } from './dice'
import { type Outcome, Player } from './player'

/** What a player wrote, and what must become of it. */
export interface Written {
  author: Player
  /** Unique in the round. Edits append to it. */
  text: string
  sent: Outcome
  /** The texts that may stand in the end, with null for a deleted message. */
  endings: (string | null)[]
  /** The players whose keys the author knew. In an enhanced chat, only they must be able to read. */
  readers: Player[]
  /** The players whom the author knew to be removed and locked out. */
  lockedOut: Player[]
  /** By "name emoji". */
  reactions: Map<string, Reaction>
  id?: string
}

export interface Reaction {
  author: Player
  /** Whether it must stand in the end. Undefined if either is right. */
  isAdded: boolean | undefined
  readers: Player[]
}

export interface PinWrite {
  author: Player
  key: string
  /** Unique in the round. Undefined removes the key. */
  value: number | undefined
  outcome: Outcome
  readers: Player[]
}

export interface SentFile {
  id: string
  name: string
  text: string
  author: Player
  readers: Player[]
  /** Each player's downloaded text or error. Set once the downloads have started. */
  fetched?: Map<Player, string>
}

export interface RoundOptions {
  /** Whether the founder has a second device. */
  hasTablet?: boolean
}

const FAST_CLOCK_MS = 600_000
const NAMES = ['anna', 'boris', 'vera', 'gleb']

/** The state of one round: a relay, a chat, its players and all that they have done. */
export class Round {
  readonly written: Written[] = []
  readonly pins: PinWrite[] = []
  readonly files: SentFile[] = []
  /** One line for each thing that happened, for the report of a failure. */
  readonly story: string[] = []
  /** Faults that are still in effect. Each ends by itself. */
  readonly faults: Promise<unknown>[] = []
  readonly #startedAt = Date.now()

  private constructor(
    readonly dice: Dice,
    readonly relay: Relay,
    readonly players: readonly [Player, ...Player[]],
    readonly chat: string,
    readonly isEnhanced: boolean,
  ) {}

  /** Starts three or four clients, the first of which founds a chat. */
  static async start(seed: string, { hasTablet = false }: RoundOptions = {}): Promise<Round> {
    const dice = new Dice(seed)
    const relay = await testRelay()
    const [first, ...names] = NAMES.slice(0, dice.between(3, 4))
    const open = async (name: string) =>
      new Player(await (await ChatClient.named(name, relay)).openMailbox(relay))
    const phone = hasTablet ? await AccountDevice.named(first!, relay) : undefined
    const [founder, ...others] = await Promise.all([
      phone ? new Player(phone.client, first, phone) : open(first!),
      ...names.map(open),
    ])
    const encryptionMode = dice.pick(['basic', 'enhanced'] as const)
    const inviteMode = dice.pick(['open', 'closed'] as const)
    const chat = await founder.client.create({ encryptionMode, inviteMode })
    founder.hasJoined = true
    if (phone) others.push(await openTablet(phone, relay, chat, dice.pick([0, FAST_CLOCK_MS])))
    const players = [founder, ...others] as const
    const round = new Round(dice, relay, players, chat, encryptionMode === 'enhanced')
    round.note(`${founder.name} founds a chat: ${encryptionMode}, ${inviteMode}`)
    return round
  }

  get founder(): Player {
    return this.players[0]
  }

  note(line: string): void {
    this.story.push(`${((Date.now() - this.#startedAt) / 1000).toFixed(3).padStart(8)} ${line}`)
  }

  /** Lets a player do something, and notes how it ended. */
  async act(
    player: Player,
    what: string,
    action: (client: ChatClient) => Promise<unknown>,
  ): Promise<Outcome> {
    let reason = ''
    const attempt = (client: ChatClient) =>
      action(client).then(
        (): Outcome => 'done',
        (error: unknown): Outcome => {
          reason = ` (${errorMessageOf(error)})`
          return 'refused'
        },
      )
    const outcome = (await player.whileOpen(attempt)) ?? 'interrupted'
    this.note(`${player.device} ${what}: ${outcome}${reason}`)
    return outcome
  }

  /** Starts a fault, and ends it after a while. */
  async faultFor(what: string, start: () => unknown, end: () => unknown): Promise<void> {
    const ms = this.duration()
    this.note(`${what} for ${ms} ms`)
    await start()
    this.faults.push(sleep(ms).then(end))
  }

  /** Returns a random span, from a blink to longer than the sync's timeouts. */
  duration(): number {
    return this.dice.between(20, this.dice.pick([300, 3000, 40_000]))
  }

  /** Lets time pass between two operations. The shortest pauses leave the last one's work running. */
  async pause(): Promise<void> {
    const { dice } = this
    if (dice.between(0, 3)) return sleep(dice.between(5, dice.pick([100, 1000, 10_000])))
    for (let turns = dice.between(0, 60); turns > 0; turns--) await new Promise(setImmediate)
    vi.advanceTimersByTime(dice.between(2, 10))
  }
}

/** Opens a second device of the phone's owner, and waits until it has the chat. */
async function openTablet(
  phone: AccountDevice,
  relay: Relay,
  chat: string,
  aheadMs: number,
): Promise<Player> {
  const account = await phone.device('tablet', relay, { clock: clockAhead(aheadMs) })
  const tablet = new Player(account.client, 'tablet', account)
  while (!(await tablet.client.members(chat)).length) await sleep(1000)
  tablet.hasJoined = true
  return tablet
}
