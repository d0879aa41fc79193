import type { ChatContext } from '../context'
import { initialize } from './initialize'
import { startServices } from './services'

/** Brings the chat service up, each step once at a time. */
export class Lifetime {
  servicesUp = false
  /** Pools that were ready too early, with their chats. */
  readonly poolsReadyBeforeServices = new Map<string, readonly string[]>()
  #initializing: Promise<void> | undefined
  readonly #starts = new Map<string, Promise<void>>()
  #waiters: (() => void)[] = []

  constructor(private readonly context: ChatContext) {}

  /** Once; a failure stays. */
  initialize(): Promise<void> {
    return (this.#initializing ??= initialize(this.context))
  }

  /** Starts the services of an identity. Whoever asks meanwhile waits for the same run. */
  initializeServices(avatarId: string): Promise<void> {
    const running = this.#starts.get(avatarId)
    if (running) return running
    const start = this.#start(avatarId).finally(() => this.#starts.delete(avatarId))
    this.#starts.set(avatarId, start)
    return start
  }

  whenServicesUp(): Promise<void> {
    return this.servicesUp
      ? Promise.resolve()
      : new Promise((resolve) => void this.#waiters.push(resolve))
  }

  async #start(avatarId: string): Promise<void> {
    await this.initialize()
    await startServices(this.context, avatarId)
    this.#markServicesUp()
  }

  #markServicesUp(): void {
    if (this.servicesUp) return
    this.servicesUp = true
    for (const resolve of this.#waiters.splice(0)) resolve()

    const ready = new Set(this.context.wsAdapter.getPoolRouter().getReadyPoolIds())
    for (const [poolId, chatIds] of this.poolsReadyBeforeServices)
      if (ready.has(poolId)) this.context.catchUpPool(poolId, chatIds)
    this.poolsReadyBeforeServices.clear()
  }
}
