import { watch } from 'vue'
import { localUser } from '@/account/current-user'
import { errorMessageOf, logError } from '@/base/errors'
import { once } from '@/client/contract/once'
import type { ContractClient, FileEntry, StopWatch } from '@/client/contract/types'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { sha256Hex } from '@/protocol/encoding'
import { retryPending } from '@/storage/settings/actions'
import { missingThemeKey, recordedThemeKey } from './chosen-theme'
import { knownThemeFiles, rememberThemeFile } from './known-theme-files'
import { faultsText, isThemeFile, THEME_FILE_MAX_BYTES } from './theme-file'
import { themeService } from './theme-service'

// The devices of an account share their themes as files in its storage chat.

export const THEME_FILE_WAIT_MS = 60_000
export const THEME_PULL_FIRST_DELAY_MS = 5_000
export const THEME_PULL_MAX_DELAY_MS = 120_000

/** Brings the themes of the account's other devices here. */
export class ThemeSync {
  #timer: ReturnType<typeof setTimeout> | undefined
  #delay = THEME_PULL_FIRST_DELAY_MS
  /** The ids of the theme files in the storage chat, newest first. */
  #shared: readonly string[] = []

  constructor(private readonly client: () => Pick<ContractClient, 'watch' | 'command'>) {}

  /** Pulls whenever the account's storage chat is found. Returns a function that stops it. */
  start(): StopWatch {
    let lastChat = ''
    let wasOnline = true
    const stops = [
      this.client().watch('profile', {}, ({ storageChat }) => {
        if (!storageChat || storageChat === lastChat) return
        lastChat = storageChat
        void this.#tryPull().then((count) => count || this.keepPullingWhileThemeMissing())
      }),
      this.client().watch('connection', {}, ({ online }) => {
        if (online && !wasOnline) this.keepPullingWhileThemeMissing(true)
        wasOnline = online
      }),
      // Another device may choose a theme that was deleted here.
      watch(recordedThemeKey, () => this.keepPullingWhileThemeMissing(true)),
      // The edited version of the current theme arrives before the choice of it.
      themeService.onChange(() => void this.#removeReplaced().catch(logError('[ThemeSync]'))),
    ]
    return () => {
      for (const stop of stops) stop()
      clearTimeout(this.#timer)
    }
  }

  /** Installs the themes of the storage chat that are missing here, and returns their number. */
  async pullFromSyncChat(): Promise<number> {
    const { self, syncEnabled, storageChat: chat } = await once(this.client(), 'profile', {})
    if (!syncEnabled || !chat || !self) return 0
    const { files } = await once(this.client(), 'files', { chat })
    const shared = files.filter(
      (file) => !file.deleted && isThemeFile(file) && file.author?.id === self.id,
    )
    const known = await knownThemeFiles()
    const missing = await missingThemeKey()
    let count = 0
    for (const file of shared) {
      if (known.has(file.id) && !missing) continue
      try {
        if (await this.#install(file, known.has(file.id) ? missing : undefined)) count++
      } catch (error) {
        console.warn(`[ThemeSync] Тема ${file.name} не поставлена:`, errorMessageOf(error))
      }
    }
    const settings = localUser()?.settings
    if (count && settings) await retryPending('theme-file', settings)
    this.#shared = shared.map(({ id }) => id)
    await this.#removeReplaced()
    return count
  }

  #removeReplaced = (): Promise<void> =>
    themeService.removeReplaced(this.#shared, recordedThemeKey())

  /** Tries again and again until the theme that the account has chosen is here. */
  keepPullingWhileThemeMissing(restart = false): void {
    if (restart) {
      clearTimeout(this.#timer)
      this.#timer = undefined
      this.#delay = THEME_PULL_FIRST_DELAY_MS
    }
    this.#timer ??= setTimeout(() => void this.#pullAgain(), this.#delay)
  }

  async #pullAgain(): Promise<void> {
    this.#timer = undefined
    const isMissing = await missingThemeKey().catch(() => undefined)
    if (!isMissing || (await this.#tryPull())) {
      this.#delay = THEME_PULL_FIRST_DELAY_MS
      return
    }
    this.#delay = Math.min(2 * this.#delay, THEME_PULL_MAX_DELAY_MS)
    this.keepPullingWhileThemeMissing()
  }

  async #tryPull(): Promise<number> {
    try {
      return await this.pullFromSyncChat()
    } catch (error) {
      console.warn('[ThemeSync] темы не сведены:', error)
      return 0
    }
  }

  /** Installs a theme's file, and with `onlyKey` only if it holds that theme. */
  async #install(file: FileEntry, onlyKey: string | undefined): Promise<boolean> {
    const text = file.size <= THEME_FILE_MAX_BYTES && (await this.#read(file))
    if (!text) return false
    const hash = sha256Hex(text)
    if (onlyKey && onlyKey !== `file:${hash}`) return false
    // An earlier version of an own theme would be a second theme here.
    const isOwn = (await themeService.findRecord(`file:${hash}`))?.origin === 'mine'
    if (!isOwn) {
      const installed = await themeService.installFromFile(text)
      if (!installed.ok) {
        const faults = faultsText(installed.errors)
        console.warn(`[ThemeSync] Файл темы ${file.name} не принят:`, faults)
        return false
      }
      await themeService.markPinned(installed.info.id, file.id)
    }
    await rememberThemeFile(file.id)
    return !isOwn
  }

  async #read({ id, chatId }: FileEntry): Promise<string | undefined> {
    if (!(await this.bringFileHere(chatId, id))) return undefined
    const lease = await getMediaBlobCache().acquire(id, chatId)
    try {
      return await lease?.blob.text()
    } finally {
      lease?.release()
    }
  }

  /** Downloads a file. Returns whether it is here before it stalls or the time is up. */
  async bringFileHere(chat: string, id: string): Promise<boolean> {
    let stop: StopWatch | undefined
    let timer: ReturnType<typeof setTimeout> | undefined
    const arrival = new Promise<boolean>((resolve) => {
      const giveUp = (reason: string) => {
        console.warn(`[ThemeSync] файл ${id}: ${reason}`)
        resolve(false)
      }
      let isOrdered = false
      const order = async () => {
        isOrdered = true
        const answer = await this.client().command('file.download', { chat, file: id })
        // After a timeout the download goes on.
        if (!answer.ok && answer.code !== 'timeout') giveUp(`не заказан: ${answer.message}`)
      }
      const wait = THEME_FILE_WAIT_MS
      timer = setTimeout(() => giveUp(`не доехал за ${wait} мс`), wait)
      stop = this.client().watch('files', { chat }, ({ files }) => {
        const file = files.find((entry) => entry.id === id)
        if (!file) resolve(false)
        else if (file.state === 'complete') resolve(true)
        else if (file.stalled) giveUp(`загрузка ждёт (${file.stalled})`)
        else if (!isOrdered) void order()
      })
    })
    return arrival.finally(() => {
      clearTimeout(timer)
      stop?.()
    })
  }
}
