import { computed, onScopeDispose, shallowReactive } from 'vue'
import { isCollectionRejection } from '@/collections/rules/checks'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { caughtWords } from '@/locales/refusal-words'
import { askBeforeLeaving } from '@/shell/ask-before-leaving'
import { noteUnsent } from '@/shell/files-in-flight'
import {
  MAX_PACK_STICKERS,
  type PackPhase,
  type PackProgress,
  type SqueezedSticker,
} from '@/stickers/service/sticker-pack-service'
import { listNames } from '@/text/list-names'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'
import { collectionErrorText } from '../../playlists/collection-error-text'

/** A picture that was chosen for a pack. */
export interface NewPicture {
  file: File
  url: string
  isBroken: boolean
}

export interface PackFormOptions {
  /** How many stickers the pack keeps besides the new pictures. */
  keptCount?: () => number
  failureKey: string
  logTag: string
}

/** Holds the form in which a sticker pack is created or edited. */
export function usePackForm({ keptCount = () => 0, failureKey, logTag }: PackFormOptions) {
  const { t } = useInterfaceLanguage()
  const pictures = shallowReactive<NewPicture[]>([])
  const form = shallowReactive({
    name: '',
    error: '',
    isBusy: false,
    progress: undefined as { phase: PackPhase; done: number; total: number } | undefined,
  })
  const count = computed(() => keptCount() + pictures.length)

  /** Removes the note that tells the next page which pictures were lost with this one. */
  let endNote = (): void => {}

  const report: PackProgress = (phase, done, total) => {
    form.progress = { phase, done, total }
    // If the page is closed from then on, the next one finishes the pack.
    if (phase === 'publishing') endNote()
  }

  function add(files: readonly File[]): void {
    for (const file of files.slice(0, MAX_PACK_STICKERS - count.value)) {
      if (file.type && !file.type.startsWith('image/')) continue
      pictures.push(shallowReactive({ file, url: URL.createObjectURL(file), isBroken: false }))
    }
  }

  function remove(picture: NewPicture): void {
    URL.revokeObjectURL(picture.url)
    pictures.splice(pictures.indexOf(picture), 1)
  }

  function reset(name = ''): void {
    for (const { url } of pictures.splice(0)) URL.revokeObjectURL(url)
    Object.assign(form, { name, error: '', isBusy: false, progress: undefined })
  }
  onScopeDispose(() => reset())

  /** Turns the pictures into stickers, in their order. Marks a picture that cannot be read. */
  async function squeeze(phase: PackPhase): Promise<SqueezedSticker[]> {
    if (!pictures.length) return []
    const { stickerFromImage } = await import('@/stickers/squeeze/squeeze-sticker')
    const total = pictures.length
    let done = 0
    report(phase, done, total)
    const converted = pictures.map(async (picture) => {
      try {
        const sticker = await stickerFromImage(picture.file)
        report(phase, ++done, total)
        return sticker
      } catch (error) {
        picture.isBroken = true
        throw error
      }
    })
    // Waits for all of them, so that every broken picture is marked.
    await Promise.allSettled(converted)
    return Promise.all(converted)
  }

  /** Runs the form's action. Returns undefined if it failed, and shows why. */
  async function run<Result>(action: () => Promise<Result>): Promise<Result | undefined> {
    Object.assign(form, { error: '', isBusy: true, progress: undefined })
    const stopAsking = askBeforeLeaving()
    const files = listNames(pictures.map(({ file }) => file.name))
    const unsent = { files, chat: shortLabel(form.name, NAME_MAX_CHARS) }
    endNote = noteUnsent(files ? [t('share.files_to_chat', unsent)] : [])
    try {
      return await action()
    } catch (error) {
      console.error(logTag, error)
      form.progress = undefined
      form.error = isCollectionRejection(error)
        ? collectionErrorText(error)
        : caughtWords(error, t, failureKey)
      return undefined
    } finally {
      stopAsking()
      endNote()
      form.isBusy = false
    }
  }

  return { form, pictures, count, add, remove, reset, squeeze, report, run }
}

export type PackForm = ReturnType<typeof usePackForm>
