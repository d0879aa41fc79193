import { sleep } from '@/base/sleep'
import type { ChatClient } from '../chat/chat-client'

/** How an action ended. One that was interrupted by a closed page may or may not take effect. */
export type Outcome = 'done' | 'refused' | 'interrupted'

const HANG_MS = 600_000

/** One person in a round, across restarts of their client. */
export class Player {
  /** Set once the player has been invited. */
  inviter?: Player
  /** All who began to invite the player, even if their page closed midway. */
  readonly invitedBy: Player[] = []
  hasJoined = false
  left?: Outcome
  removed?: Outcome
  remover?: Player
  /** Whether the relay has dropped frames for this player without closing the connection. */
  hasLostFrames = false
  /** Resolves once the closed page is open again. */
  #reopening: Promise<void> | undefined

  constructor(public client: ChatClient) {}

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
      timer = setTimeout(() => reject(new Error(`A call of ${this.name} never ends`)), HANG_MS)
    })
    const closed = client.fuse.blown.then(() => undefined)
    return Promise.race([closed, work(client), hang]).finally(() => clearTimeout(timer))
  }

  /** Closes the page just before its `nth` write from now, and opens it again after `downMs`. */
  closeAtWrite(nth: number, downMs: number): void {
    const { client } = this
    client.fuse.blowAtWrite(nth)
    this.#reopening ??= client.fuse.blown.then(async () => {
      await sleep(downMs)
      this.client = await client.restart()
      this.#reopening = undefined
    })
  }

  /** Cancels a closing that is still to come, or waits for the page to be open again. */
  async stayOpen(): Promise<void> {
    if (this.isOpen) this.client.fuse.blowAtWrite(Infinity)
    else await this.#reopening
  }
}
