// Four rules prevent deadlocks in the engine:
// 1. While holding a chat lock or a decode slot, never await a seat wake-up, a backlog sweep or
//    the publishing of a local event. Use `afterChatUnlock` for those.
// 2. Never wait for the network (sync, key requests, knocks) under a lock, in a slot or in a lane.
// 3. The lock is not re-entrant: a holder that requests it again waits forever.
// 4. Envelopes must be accepted before initialisation, because relays connect first.

export interface LockOptions {
  /** Set for the user's own events, which are queued ahead of received ones. */
  own?: boolean | undefined
}

export interface WorkOptions extends LockOptions {
  /** If given, deferred jobs are collected here and the caller runs them later with `runJobs`. */
  later?: Job[] | undefined
}

export type Job = () => unknown

interface Waiter {
  own: boolean
  grant(): void
}

/** One lock per chat, so that a chat's events are applied one at a time. */
export class ChatLocks {
  /** The waiters of each chat. A chat has an entry exactly while its lock is held. */
  readonly #queues = new Map<string, Waiter[]>()
  /** Jobs deferred until the chat's lock is released. */
  readonly #deferred = new Map<string, Job[]>()

  /** Acquires the chat's lock and resolves to a function that releases it. */
  async lockChat(chatId: string, { own }: LockOptions = {}): Promise<() => void> {
    const queue = this.#queues.get(chatId)
    if (queue) await new Promise<void>((grant) => enter(queue, { own: own === true, grant }))
    else this.#queues.set(chatId, [])

    let isHeld = true
    return () => {
      if (isHeld) this.#release(chatId)
      isHeld = false
    }
  }

  /** Runs `work` under the chat's lock, then runs the jobs that it deferred, even if it failed. */
  async withLiveChatLock<Result>(
    chatId: string,
    work: () => Promise<Result>,
    { later, ...options }: WorkOptions = {},
  ): Promise<Result> {
    const release = await this.lockChat(chatId, options)
    const jobs = later ?? []
    this.#deferred.set(chatId, jobs)
    try {
      return await work()
    } finally {
      this.#deferred.delete(chatId)
      release()
      if (!later) await this.runJobs(chatId, jobs)
    }
  }

  /** Runs deferred jobs in order. A failing job is logged and does not stop the rest. */
  async runJobs(chatId: string, jobs: readonly Job[]): Promise<void> {
    for (const job of jobs) await attempt(chatId, job)
  }

  /**
   * Runs a job that needs the chat's lock: immediately, or after the current `withLiveChatLock`
   * work ends.
   */
  async afterChatUnlock(chatId: string, job: Job): Promise<void> {
    const jobs = this.#deferred.get(chatId)
    if (jobs) jobs.push(job)
    else await job()
  }

  #release(chatId: string): void {
    const next = this.#queues.get(chatId)?.shift()
    if (next) next.grant()
    else this.#queues.delete(chatId)
  }
}

function enter(queue: Waiter[], waiter: Waiter): void {
  const others = waiter.own ? queue.findIndex(({ own }) => !own) : -1
  queue.splice(others < 0 ? queue.length : others, 0, waiter)
}

async function attempt(chatId: string, job: Job): Promise<void> {
  try {
    await job()
  } catch (error) {
    console.error(`[ChatService] Отложенная работа чата ${chatId.slice(-12)} не удалась:`, error)
  }
}
