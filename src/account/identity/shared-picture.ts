import { errorMessageOf, logError } from '@/base/errors'
import { SharedRuns } from '@/base/shared-runs'
import {
  accountRecords,
  type AccountSnapshot,
  type SharedThing,
} from '@/collections/personal/account-records'
import type { StorageTarget } from '@/collections/personal/record-store'
import { fieldsOf } from '@/protocol/encoding'
import { nowMicroseconds } from '@/protocol/time'
import { accountTimeNow } from '@/storage/messages/relay-clock'
import { ownIdentities } from '../current-user'
import { accountPorts } from '../ports'

const PICTURE_KEY = 'avatar:image'
const RETRY_MS = 10_000

interface ChosenPicture {
  /** Base64, or an empty string if the picture was removed. */
  image: string
  /** Undefined if there was no storage chat yet: then it is the current identity. */
  owner: string | undefined
  /** When it was chosen (µs), if it could not be published then. */
  setAt?: number
}

interface WantedPicture {
  fileId: string
  /** When the record was written (µs). */
  ts: number
  target: StorageTarget
}

/** Publishes the current identity's picture, and adopts the one that another device chose. */
export class SharedPicture implements SharedThing {
  readonly name = 'settings'
  #unpublished: ChosenPicture | undefined
  /** When the last picture was published or adopted here (µs), by owner. */
  readonly #settledAt = new Map<string, number>()
  #wanted: WantedPicture | undefined
  #stopWaiting: (() => void) | undefined
  #retry: ReturnType<typeof setTimeout> | undefined
  readonly #publishing = new SharedRuns(() => this.#publish())
  readonly #adopting = new SharedRuns(() => this.#adopt())

  constructor(private readonly records = accountRecords) {}

  start = (): (() => void) => () => this.#want(undefined)

  choose(image: string): void {
    this.#unpublished = { image, owner: this.records.target?.owner }
    this.publish()
  }

  publish(): void {
    this.#publishing.run('').catch((error: unknown) => {
      console.warn('[AccountRecords] Picture not published yet:', errorMessageOf(error))
      // The next attempt must not replace a picture that another device chooses meanwhile.
      if (this.#unpublished) this.#unpublished.setAt ??= accountTimeNow()
      clearTimeout(this.#retry)
      this.#retry = setTimeout(() => this.publish(), RETRY_MS)
    })
  }

  /** Does not wait for the picture's download. */
  apply({ place: { chat, owner }, values, isFirst, isCaughtUp }: AccountSnapshot): void {
    const record = values.find(({ key }) => key === PICTURE_KEY)
    if (isFirst && isCaughtUp) this.#publishMissed(owner, record?.ts)
    const fileId = fieldsOf(record?.state).v
    if (!record || typeof fileId !== 'string') return
    const { ts } = record
    if (ts > (this.#settledAt.get(owner) ?? 0) && ts !== this.#wanted?.ts)
      this.#want({ fileId, ts, target: { chat, owner } })
  }

  /** Publishes a picture that was chosen just before the page closed. */
  #publishMissed(owner: string, publishedAt = 0): void {
    const avatar = ownIdentities().find(({ did }) => did === owner)
    const { image = '', imageStamp = 0 } = avatar ?? {}
    const setAt = imageStamp * 1000
    if (this.#unpublished || setAt <= publishedAt) return
    this.#unpublished = { image, owner, setAt }
    this.publish()
  }

  #want(wanted: WantedPicture | undefined): void {
    const adopt = () =>
      void this.#adopting.run('').catch(logError('[AccountRecords] Picture not adopted:'))
    this.#wanted = wanted
    this.#stopWaiting?.()
    // The record often arrives before its file.
    this.#stopWaiting = wanted && accountPorts.get().onFileChanged?.(wanted.fileId, adopt)
    if (wanted) adopt()
  }

  async #adopt(): Promise<void> {
    const wanted = this.#wanted
    if (!wanted) return
    const { fileId, ts, target } = wanted
    const isAdopted = await accountPorts.get().applyRemoteAvatarImage?.(fileId, ts, target)
    if (!isAdopted || wanted !== this.#wanted) return
    this.#settledAt.set(target.owner, ts)
    this.#want(undefined)
  }

  async #publish(): Promise<void> {
    const [chosen, { target }] = [this.#unpublished, this.records]
    if (!chosen || !target) return
    const { image, owner = target.owner, setAt } = chosen
    if (owner !== target.owner) return
    const v = image && (await accountPorts.get().announceAvatarImageFile?.(target, image))
    if (v === undefined || chosen !== this.#unpublished) return
    this.#unpublished = undefined
    if (setAt === undefined) {
      this.#settledAt.set(owner, nowMicroseconds())
      this.#want(undefined)
    } else if (await this.records.holds(this.name, PICTURE_KEY, { v })) return
    const body = { t: { y: 'account', i: owner }, s: { v } }
    await this.records.write(this.name, PICTURE_KEY, body, { owner, setAt })
  }
}

/** The page's picture. */
export const sharedPicture = new SharedPicture()

/** Sends the current identity's new picture to the account's other devices. */
export const publishAvatarImage = (picture: string): void => sharedPicture.choose(picture)
