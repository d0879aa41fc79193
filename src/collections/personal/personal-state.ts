import { logError } from '@/base/errors'
import { SharedRuns } from '@/base/shared-runs'
import type { HotKeyEntry } from '@/keys/ports'
import { canonicalJson } from '@/protocol/encoding'
import { nowMicroseconds } from '@/protocol/time'
import type { ContactsWriter, PersonalProfile, PersonalStateHooks, PositionKind } from './hooks'
import { PersonalWriter, type WaitingWrite } from './personal-writer'
import { parseReadingSpot } from './reading-spots'
import type { PersonalPointer, PersonalValue, StorageTarget } from './record-store'
import * as records from './records'
import { SharedPicture } from './shared-picture'
import { SharedPositions } from './shared-positions'
import { SharedSettings } from './shared-settings'

type Values = readonly PersonalValue[]
type ApplySnapshot = (values: Values) => unknown

/** Keeps this device's personal state and the account's personal collections in step. */
export class PersonalState {
  readonly #writer: PersonalWriter
  readonly #settings: SharedSettings
  readonly #picture: SharedPicture
  readonly #positions: SharedPositions
  #profile: PersonalProfile | undefined
  #stopProfile: (() => void) | undefined
  #stopWatches: (() => void)[] = []
  #hasMigrated = false
  #deviceId = ''
  /** The device record and the pools as last published, to skip writes that change nothing. */
  #deviceState: string | undefined
  #poolsState: string | undefined
  #spots = new Map<string, number | undefined>()
  #ownedPacks = new Map<string, number>()
  #hits = new Map<string, records.StickerHit>()

  constructor(private readonly hooks: PersonalStateHooks) {
    this.#writer = new PersonalWriter(hooks.facade)
    this.#settings = new SharedSettings(hooks, this.#writer)
    this.#picture = new SharedPicture(hooks, this.#writer)
    this.#positions = new SharedPositions(hooks, this.#writer)
  }

  bind(): void {
    this.#setWriters(true)
    this.#stopProfile = this.hooks.facade.watchProfile((profile) => {
      if (JSON.stringify(profile) !== JSON.stringify(this.#profile)) this.#resubscribe(profile)
    })
  }

  unbind(): void {
    this.#stopProfile?.()
    this.#resubscribe(undefined)
    this.#setWriters(false)
  }

  async storageTarget(): Promise<StorageTarget> {
    if (this.#profile?.target) return this.#profile.target
    throw new Error("The profile has not named the account's storage yet")
  }

  deviceId = (): string => this.#deviceId
  readingSpot = (key: string): number | undefined => this.#spots.get(key)
  ownedStickerPacks = (): Map<string, number> => new Map(this.#ownedPacks)
  stickerHits = (): records.StickerHit[] => Array.from(this.#hits.values(), (hit) => ({ ...hit }))

  /** Writes this device's record, unless the collection already holds the same. */
  async publishDevice(): Promise<void> {
    const device = await this.hooks.device()
    if (!device) return
    this.#deviceId = device.id
    const body = records.deviceRecordBody(device)
    if (canonicalJson(body.s) === this.#deviceState) return
    this.#deviceState = canonicalJson(body.s)
    this.#write('devices', records.deviceRecordKey(device.id), () => body, 'auto')
  }

  /** Sends the sealed key at once. Resolves to false if it cannot be written right now. */
  publishHotKey({ pk, wk, at }: HotKeyEntry): Promise<boolean> {
    const body = (owner: string) => ({ t: { y: 'account', i: owner }, s: { pk, wk, at } })
    const key = records.hotKeyRecordKey(pk)
    return this.#writer.writeNow({ name: 'hotkeys', key, body, origin: 'user', now: true })
  }

  writeReadingSpot(key: string, pointer: PersonalPointer, spot: number): void {
    if (!key) return
    this.#spots.set(key, spot)
    this.#write('longread', key, () => ({ t: pointer, s: { c: spot } }))
  }

  writeOwnedPack(chatId: string, isOwned: boolean): void {
    if (!chatId || this.#ownedPacks.has(chatId) === isOwned) return
    const t = nowMicroseconds()
    if (isOwned) this.#ownedPacks.set(chatId, t)
    else this.#ownedPacks.delete(chatId)
    const body = () => ({ t: { y: 'chat', i: chatId }, s: { t } })
    this.#write('stickerpacks', `chat:${chatId}`, isOwned ? body : undefined)
  }

  writeStickerHit(device: string, file: string, pack: string, score: number, time: number): void {
    const key = records.stickerHitKey(device, file)
    const body = records.stickerHitBody(file, pack, score, time)
    const [hit] = records.parseStickerHits([{ key, state: body.s }])
    if (!hit) return
    this.#hits.set(key, hit)
    this.#write('stickerhits', key, () => body)
  }

  #write(name: string, key: string, body: WaitingWrite['body'], origin: 'user' | 'auto' = 'user') {
    this.#writer.write({ name, key, body, origin })
  }

  #publishFolder = (id: string, folder: records.FolderRecord | null): void => {
    const body = folder ? (owner: string) => records.folderRecordBody(folder, owner) : undefined
    if (id) this.#write('folders', records.folderRecordKey(id), body)
  }

  #publishContact: ContactsWriter = (did, contact, setAt) => {
    const body = contact ? () => records.contactRecordBody(contact) : undefined
    const write = { name: 'contacts', key: records.contactRecordKey(did), body } as const
    if (did) this.#writer.write({ ...write, origin: 'user', ...(setAt && { setAt }) })
  }

  async #publishPools(): Promise<void> {
    const target = this.#profile?.target
    const pools = target && (await this.hooks.pools?.(target.chat))
    const states = pools?.map(records.poolToState).filter(records.poolFromState)
    if (!states || JSON.stringify(states) === this.#poolsState) return
    this.#poolsState = JSON.stringify(states)
    for (const s of states) {
      const body = (owner: string) => ({ t: { y: 'account', i: owner }, s })
      this.#write('pools', `pool:${String(s.sl)}`, body, 'auto')
    }
  }

  #setWriters(isBound: boolean): void {
    const { hooks } = this
    const bound = <Writer>(writer: Writer) => (isBound ? writer : null)
    hooks.positions?.setPublisher(bound(this.#positions.publishPosition))
    hooks.setReadWriter(bound(this.#positions.publishRead))
    hooks.setSettingsWriter(bound(this.#settings.publish))
    hooks.setAvatarImageWriter?.(bound(this.#picture.publish))
    hooks.setContactsWriter?.(bound(this.#publishContact))
    hooks.setFoldersWriter?.(bound(this.#publishFolder))
    hooks.setPoolsWriter?.(bound(() => inBackground('Pools', this.#publishPools())))
  }

  #resubscribe(profile: PersonalProfile | undefined): void {
    for (const stop of this.#stopWatches.splice(0)) stop()
    this.#positions.flush()
    this.#profile = profile
    this.#deviceState = this.#poolsState = undefined
    this.#writer.setTarget(profile?.target)
    this.#picture.setTarget(profile?.target)
    if (!profile?.target) return
    const { target, syncing, isCaughtUp } = profile
    if (syncing) {
      this.#stopWatches = Object.entries(this.#appliers(target, isCaughtUp)).map(([name, apply]) =>
        this.#watch(target, name, apply),
      )
      if (isCaughtUp) inBackground('Play positions', this.#migratePositions())
    }
    inBackground('Device', this.publishDevice())
    inBackground('Pools', this.#publishPools())
  }

  /** Applies one snapshot at a time. Of those that arrive meanwhile, only the newest matters. */
  #watch(target: StorageTarget, name: string, apply: ApplySnapshot): () => void {
    let newest: Values | undefined
    const runs = new SharedRuns(async () => newest && apply(newest))
    const { facade } = this.hooks
    const applyNewest = () => inBackground(`Collection ${name}`, runs.run(''))
    const stop = facade.watchCollection(target, name, (values) => {
      newest = values
      applyNewest()
    })
    // A local folder must go even if its removal is the only record of it that ever arrives.
    const stopRemovals = name === 'folders' ? facade.watchRemovals(target, name, applyNewest) : null
    return () => {
      newest = undefined
      stop()
      stopRemovals?.()
    }
  }

  #appliers(target: StorageTarget, isCaughtUp: boolean): Record<string, ApplySnapshot> {
    const { hooks } = this
    const applySettings = this.#settings.follow(isCaughtUp)
    const played = (kind: PositionKind) => (values: Values) =>
      this.#positions.applyPositions(kind, values)
    return {
      video: played('video'),
      audio: played('audio'),
      voice: played('voice'),
      read: (values) => this.#positions.applyReads(target.owner, values),
      devices: (values) => this.#applyDevices(values),
      settings: (values) => {
        this.#picture.apply(values)
        return applySettings(values)
      },
      hotkeys: (values) => {
        const entries = values.flatMap((value) => records.parseHotKeyRecord(value) ?? [])
        return entries.length && hooks.adoptHotKeys?.(entries)
      },
      pools: (values) => {
        const pools = values.flatMap(({ state }) => records.poolFromState(state) ?? [])
        return pools.length && hooks.adoptPools?.(pools)
      },
      contacts: async (values) =>
        hooks.applyRemoteContacts?.(
          values.flatMap(({ key, state, ts: writtenAt }) => {
            const record = records.parseContactRecord(key, state)
            return record ? { ...record, writtenAt } : []
          }),
          {
            owner: target.owner,
            storageChat: target.chat,
            mayPublishMissing: isCaughtUp,
            removedDids: await this.#removedIds(target, 'contacts', records.parseContactKey),
          },
        ),
      folders: (values) => this.#applyFolders(target, isCaughtUp, values),
      longread: (values) => {
        this.#spots = new Map(values.map((value) => [value.key, parseReadingSpot(value)?.spot]))
      },
      stickerpacks: (values) => {
        this.#ownedPacks = records.ownedPackTimes(values)
        hooks.onOwnedPacks?.(this.ownedStickerPacks())
      },
      stickerhits: (values) => {
        const hits = records.parseStickerHits(values)
        this.#hits = new Map(hits.map((hit) => [records.stickerHitKey(hit.device, hit.file), hit]))
      },
    }
  }

  /** Publishes this device again if the collection says something else about it. */
  async #applyDevices(values: Values): Promise<void> {
    const own = values.find(({ key }) => key === records.deviceRecordKey(this.#deviceId))
    if (own) this.#deviceState = canonicalJson(own.state)
    await this.publishDevice()
  }

  async #applyFolders(target: StorageTarget, isCaughtUp: boolean, values: Values): Promise<void> {
    await this.hooks.applyRemoteFolders?.(
      values.flatMap(({ key, state }) => records.parseFolderRecord(key, state) ?? []),
      {
        owner: target.owner,
        storageChat: target.chat,
        mayPublishMissing: isCaughtUp,
        removedIds: await this.#removedIds(target, 'folders', records.parseFolderKey),
      },
    )
  }

  /** Maps what was removed from a collection to the time of the removal (µs). */
  async #removedIds(
    target: StorageTarget,
    name: string,
    idOf: (key: string) => string | undefined,
  ): Promise<Map<string, number>> {
    const removals = await this.hooks.facade.removals(target, name)
    return new Map(Array.from(removals, ([key, ts]) => [idOf(key) ?? key, ts]))
  }

  async #migratePositions(): Promise<void> {
    if (this.#hasMigrated) return
    this.#hasMigrated = true
    const moved = await this.hooks.positions?.migrateToCollections(this.hooks.isVoice)
    if (moved) console.log(`[PersonalState] ${moved} play positions published`)
  }
}

const inBackground = (subject: string, work: Promise<unknown>): void =>
  void work.catch(logError(`[PersonalState] ${subject}:`))

let pageState: PersonalState | null = null

/** Creates and binds the page's instance. Later calls return the same one. */
export function initPersonalState(hooks: PersonalStateHooks): PersonalState {
  if (!pageState) (pageState = new PersonalState(hooks)).bind()
  return pageState
}

export const getPersonalState = (): PersonalState | null => pageState

export function resetPersonalState(): void {
  pageState?.unbind()
  pageState = null
}
