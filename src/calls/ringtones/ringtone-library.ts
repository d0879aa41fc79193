import { SharedRuns } from '@/base/shared-runs'
import type { ChatDatabase } from '@/storage/database'
import type { RingtoneFileRow } from '@/storage/schema'
import { catalogChoice, DEFAULT_INCOMING, validIncomingId, validOutgoingId } from './catalog-choice'
import { takeDeviceRingtoneChoice } from './device-choice'
import { RINGTONE_MAX_BYTES, RingtoneError } from './ringtone-error'
import { readRingtoneChoice, type RingtoneChoice, ringtoneState } from './ringtone-state'

/** The account settings that hold the choice. */
export interface RingtoneSettings {
  ringtone?: unknown
  ringback?: unknown
}

export interface RingtoneLibraryDeps {
  db: Pick<ChatDatabase, 'ringtoneCache' | 'transaction'>
  readSettings: () => Promise<RingtoneSettings>
  /** Shares the change with the account's other devices, and rejects if it was not stored. */
  writeSettings: (patch: RingtoneSettings) => Promise<void>
  /** Returns the id of the account's storage chat. */
  storageChat: () => Promise<string>
  /** Sends a file into a chat and returns its id. */
  sendFile: (chatId: string, file: File) => Promise<string>
  /** Downloads the file if it is not on this device yet. */
  fetchFile: (chatId: string, fileId: string) => Promise<File | undefined>
  /** Returns undefined unless all of the file is on this device. */
  readFile: (chatId: string, fileId: string) => Promise<File | undefined>
  /**
   * Starts the download of a file, and calls back once when all of it is here. Returns a function that
   * stops waiting.
   */
  awaitFile: (chatId: string, fileId: string, onArrived: () => void) => () => void
  /** Rejects if the file cannot be played. */
  decode: (file: Blob) => Promise<AudioBuffer>
  /** Gives the shell its copy: the own file, or else the chosen melody. Null in a browser. */
  publishNative: ((file: Blob | undefined) => Promise<void>) | null
}

interface OwnSound {
  fileId: string
  sound: AudioBuffer
  data: Blob
}

/** Turns the account's choice into what rings on this device. */
export class RingtoneLibrary {
  readonly #refreshes = new SharedRuns(async () => this.#settleStored())
  readonly #publishes = new SharedRuns(async () => this.#publishNative())
  /** The own file that was decoded last. */
  #own: OwnSound | undefined
  /** What the shell was given last: a file, or the id of a melody. */
  #published: Blob | string | undefined
  #stopWaiting: (() => void) | undefined

  constructor(private readonly deps: RingtoneLibraryDeps) {}

  /** Re-reads the settings. A call during a run makes sure that another one follows. */
  refresh = (): Promise<void> => this.#refreshes.run('')

  /** Sends the file to the account's other devices and rings with it. */
  chooseFile = (file: File): Promise<void> =>
    this.#adopt(file, (chatId) => this.deps.sendFile(chatId, file))

  /** Like `chooseFile`, for a file that a chat holds already. */
  async chooseFromChat(chatId: string, fileId: string): Promise<void> {
    const file = await this.deps.fetchFile(chatId, fileId).catch((error: unknown) => {
      throw new RingtoneError('unavailable', error)
    })
    if (!file) throw new RingtoneError('unavailable')
    await this.#adopt(file, async (storage) =>
      storage === chatId ? fileId : this.deps.sendFile(storage, file),
    )
  }

  chooseCatalog = (id: string): Promise<void> =>
    this.#write({ ringtone: { kind: 'catalog', id: validIncomingId(id) } })

  chooseRingback = (id: string): Promise<void> => this.#write({ ringback: validOutgoingId(id) })

  async #adopt(file: File, store: (storageChat: string) => Promise<string>): Promise<void> {
    if (file.size > RINGTONE_MAX_BYTES) throw new RingtoneError('too_large')
    const sound = await this.deps.decode(file).catch((error: unknown) => {
      if (error instanceof RingtoneError) throw error
      throw new RingtoneError('not_audio', error)
    })
    const chatId = await this.deps.storageChat().catch((error: unknown) => {
      throw new RingtoneError('no_sync_chat', error)
    })
    const fileId = await store(chatId)
    const { name, type: mime } = file
    await this.#cache({ fileId, name, mime, data: file, storedAt: Date.now() })
    this.#own = { fileId, sound, data: file }
    await this.#write({ ringtone: { kind: 'file', fileId, chatId, name } })
  }

  /** If the write fails, the refresh brings back what is stored. */
  async #write(patch: RingtoneSettings): Promise<void> {
    try {
      await this.deps.writeSettings(patch)
    } finally {
      await this.refresh()
    }
  }

  async #settleStored(): Promise<void> {
    const { ringtone, ringback } = await this.#adoptDeviceChoice(await this.deps.readSettings())
    this.#stopWaiting?.()
    this.#stopWaiting = undefined
    const choice = readRingtoneChoice(ringtone)
    catalogChoice.incoming =
      choice?.kind === 'catalog' ? validIncomingId(choice.id) : DEFAULT_INCOMING
    catalogChoice.outgoing = validOutgoingId(ringback)
    Object.assign(ringtoneState, { choice, ringback: catalogChoice.outgoing })

    if (choice?.kind === 'file') await this.#settleFile(choice)
    else {
      await this.deps.db.ringtoneCache.clear()
      this.#use('catalog')
    }
    void this.#publishes.run('')
  }

  async #settleFile({ fileId, chatId, name }: RingtoneChoice & { kind: 'file' }): Promise<void> {
    if (this.#own?.fileId === fileId) return this.#use('ready', this.#own)
    const data = (await this.deps.db.ringtoneCache.get(fileId))?.data
    const file = data ?? (await this.#takeFile(chatId, fileId, name))
    if (!file) {
      this.#use('pending')
      // The file may have arrived just now, so this can call back at once.
      this.#stopWaiting = this.deps.awaitFile(chatId, fileId, () => void this.#refreshQuietly())
      return
    }
    try {
      this.#use('ready', { fileId, sound: await this.deps.decode(file), data: file })
    } catch (error) {
      console.warn('[Ringtones] The own file cannot be played, so the default melody rings:', error)
      this.#use('broken')
    }
  }

  async #takeFile(chatId: string, fileId: string, name: string): Promise<Blob | undefined> {
    try {
      const file = await this.deps.readFile(chatId, fileId)
      if (!file) return undefined
      await this.#cache({ fileId, name, mime: file.type, data: file, storedAt: Date.now() })
      return file
    } catch (error) {
      console.warn('[Ringtones] The own file could not be read:', error)
      return undefined
    }
  }

  #use(status: typeof ringtoneState.status, own?: OwnSound): void {
    this.#own = own
    Object.assign(ringtoneState, { status, sound: own?.sound })
  }

  /** Older versions kept the choice on the device. It counts if the account has none. */
  async #adoptDeviceChoice(settings: RingtoneSettings): Promise<RingtoneSettings> {
    const { incoming, outgoing } = takeDeviceRingtoneChoice()
    const patch: RingtoneSettings = {
      ...(incoming && !settings.ringtone && { ringtone: { kind: 'catalog', id: incoming } }),
      ...(outgoing && !settings.ringback && { ringback: outgoing }),
    }
    if (!Object.keys(patch).length) return settings
    await this.deps.writeSettings(patch)
    return { ...settings, ...patch }
  }

  async #publishNative(): Promise<void> {
    const file = this.#own?.data
    const wanted = file ?? catalogChoice.incoming
    if (!this.deps.publishNative || wanted === this.#published) return
    this.#published = wanted
    try {
      await this.deps.publishNative(file)
    } catch (error) {
      this.#published = undefined
      console.warn('[Ringtones] The melody did not reach the device:', error)
    }
  }

  async #refreshQuietly(): Promise<void> {
    await this.refresh().catch((error: unknown) =>
      console.warn('[Ringtones] The arrived file was not taken over:', error),
    )
  }

  /** The table holds one file. */
  async #cache(row: RingtoneFileRow): Promise<void> {
    const { db } = this.deps
    await db.transaction('rw', db.ringtoneCache, async () => {
      await db.ringtoneCache.clear()
      await db.ringtoneCache.put(row)
    })
  }
}
