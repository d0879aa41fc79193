// Four rules keep the engine from standing still:
// 1. Under a chat's lock or in a decode slot, nobody awaits a seat wake, a backlog sweep or an own
//    publish. `afterChatUnlock` is for that.
// 2. Waits for the network (sync, key asks, knocks) never run under a lock, in a slot or in a lane.
// 3. The lock is not re-entrant: a holder that asks for it again waits for ever.
// 4. Envelopes are taken in before anything is initialised, since relays connect first.

export interface LockOptions {
  /** The person's own event: it goes ahead of what came from others. */
  own?: boolean | undefined
}

export interface WorkOptions extends LockOptions {
  /** Takes what the work puts off, for callers who have more to do before. */
  later?: Job[] | undefined
}

export type Job = () => unknown

interface Waiter {
  own: boolean
  grant(): void
}

/** One lock for each chat, so that its events are applied one at a time. */
export class ChatLocks {
  /** Who waits. There is an entry exactly while the chat's lock is held. */
  readonly #queues = new Map<string, Waiter[]>()
  /** What was put off until the lock is free again. */
  readonly #deferred = new Map<string, Job[]>()

  /** Resolves with what releases the lock, once the caller holds it. */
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

  /** Runs the work under the chat's lock, and afterwards what it put off. */
  async withLiveChatLock<Answer>(
    chatId: string,
    work: () => Promise<Answer>,
    { later, ...options }: WorkOptions = {},
  ): Promise<Answer> {
    const release = await this.lockChat(chatId, options)
    const jobs = later ?? []
    this.#deferred.set(chatId, jobs)
    let answer: Answer
    try {
      answer = await work()
    } finally {
      this.#deferred.delete(chatId)
      release()
    }
    if (!later) await this.runJobs(chatId, jobs)
    return answer
  }

  /** Runs work that was put off; one that fails stops no other. */
  async runJobs(chatId: string, jobs: readonly Job[]): Promise<void> {
    for (const job of jobs) await attempt(chatId, job)
  }

  /** Runs a job that needs the lock itself: now, or after the work that holds it. */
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
