import { defineStore } from 'pinia'
import { computed, shallowRef } from 'vue'
import { logError } from '@/base/errors'
import { KeyedQueue } from '@/base/keyed-queue'
import { liveQuery } from '@/storage/db/live-query'
import { noteThemeChoice, recordThemeChoice } from '@/themes/chosen-theme'
import { rememberThemeFile } from '@/themes/known-theme-files'
import { THEME_FILE_EXT, THEME_FILE_MIME } from '@/themes/theme-file'
import { type ThemeInfo, themeService } from '@/themes/theme-service'
import { sendFile, storageChat } from './chat/storage-chat'

/** The themes that the screens offer, and the actions on them. */
export const useThemeStore = defineStore('theme', () => {
  const currentId = shallowRef(themeService.currentId())
  themeService.onChange((id) => void (currentId.value = id))
  const available = themeService.available()
  const installed = shallowRef<readonly ThemeInfo[]>([])
  liveQuery(() => themeService.installed()).subscribe({
    next: (themes) => void (installed.value = themes),
    error: logError('[theme] The installed themes were not read:'),
  })

  const infoOf = (id: string) => [...available, ...installed.value].find((info) => info.id === id)
  const pins = new KeyedQueue()

  /** Returns the theme as a file. */
  async function themeFile(id: string): Promise<File | undefined> {
    const source = await themeService.exportSource(id)
    const name = fileNameOf(infoOf(id)?.name || id.replace(/^(file|mine):/, ''))
    return source === undefined ? undefined : new File([source], name, { type: THEME_FILE_MIME })
  }

  /** Applies a theme. Returns false if it is not on this device. */
  async function setTheme(id: string): Promise<boolean> {
    if (id === currentId.value) return true
    const isApplied = await themeService.applyById(id)
    if (isApplied) void noteThemeChoice()
    return isApplied
  }

  /**
   * Sends the theme to the account's storage chat unless its latest version is there, and then
   * records it as the account's if it is the current one.
   */
  const pinTheme = (key: string): Promise<void> =>
    pins.run(key, async () => {
      const row = await themeService.getRecord(key)
      const file = row && (await themeService.needsPin(key)) && (await themeFile(key))
      if (file) {
        const fileId = await sendFile(file, await storageChat())
        await rememberThemeFile(fileId)
        // The theme may have been edited since, and then needs another pin.
        await themeService.markPinned(key, fileId, row.hash)
      }
      if (key === themeService.currentId()) await recordThemeChoice()
    })

  return {
    currentId: computed(() => currentId.value),
    available,
    installed: computed(() => installed.value),
    current: computed(() => infoOf(currentId.value) ?? available[0]!),
    infoOf,
    setTheme,
    themeFile,
    pinTheme,

    /** Installs a theme file and applies its theme. */
    async applyFromFile(text: string) {
      const result = await themeService.applyFromFile(text)
      if (result.ok) void noteThemeChoice()
      return result
    },

    async removeTheme(id: string): Promise<void> {
      const wasCurrent = id === currentId.value
      await themeService.remove(id)
      if (wasCurrent) void noteThemeChoice()
    },

    createTheme: themeService.createMine.bind(themeService),
    saveTheme: themeService.saveMine.bind(themeService),

    /** Sends the theme into a chat. Returns false if it is not on this device. */
    async shareTheme(id: string, chat: string): Promise<boolean> {
      const file = await themeFile(id)
      if (file) await sendFile(file, chat)
      return Boolean(file)
    },

    /** Like `pinTheme`, for a theme that arrived in a message, perhaps in the storage chat itself. */
    async pinFromMessage(key: string, chat: string, fileId: string): Promise<void> {
      if (chat === (await storageChat())) {
        await rememberThemeFile(fileId)
        await themeService.markPinned(key, fileId)
      }
      await pinTheme(key)
    },
  }
})

function fileNameOf(themeName: string): string {
  const words = themeName.toLowerCase().replace(/[^a-z0-9а-яё]+/g, '-')
  return (words.replace(/^-|-$/g, '') || 'theme') + THEME_FILE_EXT
}
