/*
 * Carries the picture both ways through one settings record. A picture chosen here waits in
 * `#unpublished` until a target is known and its file has been announced. One from another device
 * waits in `#wanted` until the hook has adopted it. Both paths set `#settledAt`, which turns away
 * records that are no newer.
 */
import { fieldsOf } from '@/protocol/encoding'
import { logError } from '@/base/errors'
import { SharedRuns } from '@/base/shared-runs'
import { nowMicroseconds } from '@/protocol/time'
import type { PersonalStateHooks } from './hooks'
import type { PersonalWriter } from './personal-writer'
import type { PersonalValue, StorageTarget } from './record-store'

const PICTURE_KEY = 'avatar:image'

type PictureHooks = Pick<
  PersonalStateHooks,
  'announceAvatarImageFile' | 'applyRemoteAvatarImage' | 'onFileChanged'
>

/** Publishes the identity's picture, and adopts the one that another device chose. */
export class SharedPicture {
  #target: StorageTarget | undefined
  /**
   * Compared with undefined throughout, because an empty string is also a value to publish.
   */
  #unpublished: string | undefined
  /** The time of the last picture that was published or adopted here (µs). */
  #settledAt = 0
  /**
   * Replaced by a new object, never changed in place, so that #adopt can tell by identity whether
   * it is still current.
   */
  #wanted: { fileId: string; ts: number } | undefined
  #stopWaiting: (() => void) | undefined
  readonly #publishing = new SharedRuns(() => this.#publish())
  readonly #adopting = new SharedRuns(() => this.#adopt())

  constructor(
    private readonly hooks: PictureHooks,
    private readonly writer: PersonalWriter,
  ) {}

  setTarget(target: StorageTarget | undefined): void {
    // Times settled for one identity say nothing about another's records. A picture chosen before
    // the first target was set is kept and published below.
    if (target?.owner !== this.#target?.owner) {
      this.#settledAt = 0
      // A picture that was chosen for one identity must not become another's.
      if (this.#target) this.#unpublished = undefined
    }
    this.#target = target
    this.#want(undefined)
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
    // Later snapshots repeat the same record, which must not restart an adoption that is still
    // pending.
    if (record.ts <= this.#settledAt || record.ts === this.#wanted?.ts) return
    this.#want({ fileId, ts: record.ts })
  }

  #want(wanted: { fileId: string; ts: number } | undefined): void {
    const adopt = () =>
      void this.#adopting.run('').catch(logError('[PersonalState] Picture not adopted:'))
    this.#wanted = wanted
    this.#stopWaiting?.()
    // The record often arrives before its file.
    this.#stopWaiting = wanted && this.hooks.onFileChanged?.(wanted.fileId, adopt)
    // Tries at once, in case the file is already here. Listening starts before this, so a file
    // that arrives during the attempt is noticed too.
    if (wanted) adopt()
  }

  async #adopt(): Promise<void> {
    const [wanted, target] = [this.#wanted, this.#target]
    if (!wanted || !target) return
    const { fileId, ts } = wanted
    const isAdopted = await this.hooks.applyRemoteAvatarImage?.(fileId, ts, target.chat)
    // After a failed attempt the listener stays, so the file's arrival triggers another. If
    // something else is wanted by now, this result must not settle it.
    if (!isAdopted || wanted !== this.#wanted) return
    this.#settledAt = ts
    this.#want(undefined)
  }

  async #publish(): Promise<void> {
    const [picture, target] = [this.#unpublished, this.#target]
    if (picture === undefined || !target) return
    // An empty picture has no file to announce, so it is written as it is.
    const v = picture && (await this.hooks.announceAvatarImageFile?.(target.chat, picture))
    // Without a result, the picture stays unpublished and setTarget tries it again. If another was
    // chosen during the wait, this one is outdated.
    if (v === undefined || picture !== this.#unpublished) return
    this.#unpublished = undefined
    // From here on, records older than this choice are ignored, and the pending adoption is
    // dropped so that it cannot replace the new picture.
    this.#settledAt = nowMicroseconds()
    this.#want(undefined)
    const body = (owner: string) => ({ t: { y: 'account', i: owner }, s: { v } })
    this.writer.write({ name: 'settings', key: PICTURE_KEY, body, origin: 'user' })
  }
}
