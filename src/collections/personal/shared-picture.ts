import { logError } from '@/base/errors'
import { SharedRuns } from '@/base/shared-runs'
import { nowMicroseconds } from '@/protocol/time'
import type { PersonalStateHooks } from './hooks'
import type { PersonalWriter } from './personal-writer'
import type { PersonalValue, StorageTarget } from './record-store'
import { fieldsOf } from './records'

const PICTURE_KEY = 'avatar:image'

type PictureHooks = Pick<PersonalStateHooks, 'announceAvatarImageFile' | 'applyRemoteAvatarImage'>

/** Publishes the identity's picture, and adopts the one that another device chose. */
export class SharedPicture {
  #target: StorageTarget | undefined
  #unpublished: string | undefined
  /** The time of the last picture that was published or adopted here (µs). */
  #settledAt = 0
  /** The time of the record whose file is awaited. */
  #adoptingAt = 0
  readonly #publishing = new SharedRuns(() => this.#publish())

  constructor(
    private readonly hooks: PictureHooks,
    private readonly writer: PersonalWriter,
  ) {}

  setTarget(target: StorageTarget | undefined): void {
    if (target?.owner !== this.#target?.owner) {
      this.#settledAt = this.#adoptingAt = 0
      // A picture that was chosen for one identity must not become another's.
      if (this.#target) this.#unpublished = undefined
    }
    this.#target = target
    if (this.#unpublished !== undefined) this.publish(this.#unpublished)
  }

  publish = (picture: string): void => {
    this.#unpublished = picture
    this.#publishing.run('').catch(logError('[PersonalState] Picture not published:'))
  }

  /** Takes a snapshot of the settings. Does not wait for the picture's download. */
  apply(values: readonly PersonalValue[]): void {
    const record = values.find(({ key }) => key === PICTURE_KEY)
    const fileId = fieldsOf(record?.state).v
    if (!record || typeof fileId !== 'string') return
    if (record.ts <= this.#settledAt || record.ts === this.#adoptingAt) return
    this.#adopt(fileId, record.ts).catch(logError('[PersonalState] Picture not adopted:'))
  }

  /** A picture counts only once it is adopted, so the next snapshot retries one that failed. */
  async #adopt(fileId: string, ts: number): Promise<void> {
    const target = this.#target
    if (!target) return
    this.#adoptingAt = ts
    try {
      const isAdopted = await this.hooks.applyRemoteAvatarImage?.(fileId, ts, target.chat)
      if (isAdopted && target.owner === this.#target?.owner)
        this.#settledAt = Math.max(this.#settledAt, ts)
    } finally {
      if (this.#adoptingAt === ts) this.#adoptingAt = 0
    }
  }

  async #publish(): Promise<void> {
    const [picture, target] = [this.#unpublished, this.#target]
    if (picture === undefined || !target) return
    const v = picture && (await this.hooks.announceAvatarImageFile?.(target.chat, picture))
    if (v === undefined || picture !== this.#unpublished) return
    this.#unpublished = undefined
    this.#settledAt = nowMicroseconds()
    const body = (owner: string) => ({ t: { y: 'account', i: owner }, s: { v } })
    this.writer.write({ name: 'settings', key: PICTURE_KEY, body, origin: 'user' })
  }
}
