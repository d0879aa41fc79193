export interface StartupDeps {
  onIdentityChanged(listener: () => void): void
  initialize(): Promise<void>
  startServices(): Promise<void>
  readyPoolIds(): readonly string[]
  catchUpPool(poolId: string, chatIds: readonly string[]): void
}

/** Starts the chat service and makes concurrent callers share each start-up step. */
export class ChatServiceStartup {
  servicesUp = false
  /** Whether the services have been started for the identity that is selected now. */
  servesCurrentIdentity = false
  /** Pools that became ready before the services started, with their chat ids. */
  readonly poolsReadyBeforeServices = new Map<string, readonly string[]>()
  #initializing: Promise<void> | undefined
  readonly #starts = new Map<string, Promise<void>>()
  #waiters: (() => void)[] = []

  constructor(private readonly deps: StartupDeps) {}

  /** Runs once. If it fails, later calls reject with the same error. */
  initialize(): Promise<void> {
    return (this.#initializing ??= this.#initialize())
  }

  /**
   * Starts the services for the current identity, which `avatarId` should name: concurrent calls for the
   * same one share a run.
   */
  initializeServices(avatarId: string): Promise<void> {
    this.servesCurrentIdentity = true
    const running = this.#starts.get(avatarId)
    if (running) return running
    const start = this.#start().finally(() => this.#starts.delete(avatarId))
    this.#starts.set(avatarId, start)
    return start
  }

  whenServicesUp(): Promise<void> {
    return this.servicesUp
      ? Promise.resolve()
      : new Promise((resolve) => void this.#waiters.push(resolve))
  }

  #initialize(): Promise<void> {
    this.deps.onIdentityChanged(() => (this.servesCurrentIdentity = false))
    return this.deps.initialize()
  }

  async #start(): Promise<void> {
    await this.initialize()
    await this.deps.startServices()
    this.#markServicesUp()
  }

  #markServicesUp(): void {
    if (this.servicesUp) return
    this.servicesUp = true
    for (const resolve of this.#waiters.splice(0)) resolve()

    const ready = new Set(this.deps.readyPoolIds())
    for (const [poolId, chatIds] of this.poolsReadyBeforeServices)
      if (ready.has(poolId)) this.deps.catchUpPool(poolId, chatIds)
    this.poolsReadyBeforeServices.clear()
  }
}
