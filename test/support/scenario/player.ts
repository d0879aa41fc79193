import { sleep } from '@/base/sleep'
import type { AccountDevice } from '../chat/account-device'
import type { ChatClient } from '../chat/chat-client'
import { byClock } from '../device-clock'

/** How an action ended. One that was interrupted by a closed page may or may not take effect. */
export type Outcome = 'done' | 'refused' | 'interrupted'

const HANG_MS = 600_000

/** One device of a person in a round, across restarts of its client. */
export class Player {
  /** Set once the player has been invited. */
  inviter?: Player
  /** All who began to invite the player, even if their page closed midway. */
  readonly invitedBy: Player[] = []
  hasJoined = false
  left?: Outcome | undefined
  /** Whether the player has come back after leaving. The members may have refused that. */
  hasReturned = false
  removed?: Outcome
  remover?: Player
  /** Whether the relay has dropped frames for this player without closing the connection. */
  hasLostFrames = false
  /** Resolves once the closed page is open again. */
  #reopening: Promise<void> | undefined

  /**
   * @param device identifies the connection to the relay
   * @param account only for a person with several devices
   */
  constructor(
    public client: ChatClient,
    readonly device = client.avatar.name,
    public account?: AccountDevice,
  ) {}

  /** The person's name, which all their devices share. */
  get name(): string {
    return this.client.avatar.name
  }

  get did(): string {
    return this.client.did
  }

  get isOpen(): boolean {
    return !this.client.fuse.isBlown
  }

  /** Runs `work` on the open page. Returns undefined if the page is closed before it ends. */
  async whileOpen<Result>(
    work: (client: ChatClient) => Promise<Result>,
  ): Promise<Result | undefined> {
    const { client } = this
    let timer: ReturnType<typeof setTimeout> | undefined
    const hang = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error(`A call of ${this.device} never ends`)), HANG_MS)
    })
    const closed = client.fuse.blown.then(() => undefined)
    const working = byClock(this.account?.clock, () => work(client))
    return Promise.race([closed, working, hang]).finally(() => clearTimeout(timer))
  }

  async rotateHotKey(): Promise<void> {
    if (this.account) await this.account.command('profile.key.rotate', {})
    else await this.client.rotateHotKey()
  }

  /** Closes the page just before its `nth` write from now, and opens it again after `downMs`. */
  closeAtWrite(nth: number, downMs: number): void {
    const { client } = this
    client.fuse.blowAtWrite(nth)
    this.#reopening ??= client.fuse.blown.then(async () => {
      await sleep(downMs)
      this.account = await this.account?.restart()
      this.client = this.account?.client ?? (await client.restart())
      this.#reopening = undefined
    })
  }

  /** Cancels a closing that is still to come, or waits for the page to be open again. */
  async stayOpen(): Promise<void> {
    if (this.isOpen) this.client.fuse.blowAtWrite(Infinity)
    else await this.#reopening
  }
}
