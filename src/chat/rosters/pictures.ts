import { shallowRef } from 'vue'
import { uint8ArrayToBase64 } from '@/protocol/encoding'

export const PICTURE_MIMES: readonly string[] = [
  'image/jpeg',
  'image/png',
  'image/gif',
  'image/webp',
  'video/mp4',
  'video/webm',
]
export const PICTURE_MAX_BYTES = 2_097_152
/** The maximum duration of a looping video used as a picture. */
export const PICTURE_MAX_SECONDS = 5

/** The announced type, size and duration of a picture file. */
export interface PictureMetadata {
  mime?: string | undefined
  size?: number | undefined
  /** Seconds. */
  duration?: number | undefined
}

/** Access to the metadata and contents of picture files. */
export interface PictureFiles {
  /** The file's metadata as announced in its chat. */
  fileMetadata(fileId: string, chatId: string): Promise<PictureMetadata | undefined>
  /** Returns a URL for the complete file, valid until `release` is called. */
  acquireForViewer(
    fileId: string,
    kind: 'image',
    chatId: string,
  ): Promise<{ url: string; release(): void } | null | undefined>
}

/**
 * The pauses before a picture that could not be read is asked for again. Often its sender's other
 * devices answer first, before they have it themselves.
 */
const RETRY_PAUSES_MS = [5000, 10_000, 30_000, 180_000]

const noFiles: PictureFiles = {
  fileMetadata: async () => undefined,
  acquireForViewer: async () => undefined,
}

/** A cache of member pictures that are stored as files. Each file is read once. */
export class AvatarPictures {
  readonly #pictures = new Map<string, string>()
  readonly #loading = new Set<string>()
  /** How often each file could not be read. */
  readonly #failures = new Map<string, number>()
  readonly #version = shallowRef(0)

  /** Replaced at start-up with the files of the page or of its local node. */
  files = noFiles

  /**
   * Returns the picture as base64. If it is not cached yet, starts loading it and returns
   * undefined.
   */
  avatarPicture(chatId: string, fileId: string): string | undefined {
    if (!chatId || !fileId) return undefined
    const picture = this.#pictures.get(fileId)
    if (picture === undefined && !this.#loading.has(fileId)) void this.#load(chatId, fileId)
    return picture
  }

  /**
   * A reactive version that increases when a picture has loaded or should be asked for again. Read
   * it while rendering to re-render then.
   */
  trackAvatarPictures = (): number => this.#version.value

  async avatarPictureBytes(chatId: string, fileId: string): Promise<string | undefined> {
    const refusal = await this.avatarPictureRefusal(chatId, fileId)
    if (refusal) {
      console.warn('[Картинка] файл не годится в картинку:', fileId, refusal)
      return undefined
    }
    try {
      const lease = await this.files.acquireForViewer(fileId, 'image', chatId)
      if (!lease) return undefined
      try {
        const response = await fetch(lease.url)
        return response.ok
          ? uint8ArrayToBase64(new Uint8Array(await response.arrayBuffer()))
          : undefined
      } finally {
        lease.release()
      }
    } catch (error) {
      console.warn('[Картинка] байты по ссылке не прочитаны', fileId, error)
      return undefined
    }
  }

  /**
   * Returns why the file cannot be used as a picture, or the empty string if it can or its metadata
   * is unknown.
   */
  async avatarPictureRefusal(chatId: string, fileId: string): Promise<string> {
    try {
      return pictureFormRefusal(await this.files.fileMetadata(fileId, chatId))
    } catch (error) {
      console.warn('[Картинка] объявление файла не прочитано', fileId, error)
      return ''
    }
  }

  async #load(chatId: string, fileId: string): Promise<void> {
    this.#loading.add(fileId)
    const picture = await this.avatarPictureBytes(chatId, fileId)
    this.#loading.delete(fileId)
    if (picture === undefined) return this.#retryLater(fileId)
    this.#pictures.set(fileId, picture)
    this.#version.value++
  }

  /** Has the screens that still show the picture ask for it again. */
  #retryLater(fileId: string): void {
    const failures = this.#failures.get(fileId) ?? 0
    this.#failures.set(fileId, failures + 1)
    const pause = RETRY_PAUSES_MS[failures]
    if (pause) setTimeout(() => this.#version.value++, pause)
  }
}

/**
 * Returns why a file with this metadata cannot be used as a picture, or the empty string if it can.
 */
export function pictureFormRefusal({ mime = '', size, duration }: PictureMetadata = {}): string {
  // The size is checked first: the sender may have left out the type.
  if (Number(size) > PICTURE_MAX_BYTES)
    return `размер ${size} Б больше предела ${PICTURE_MAX_BYTES} Б`
  const form = mime.trim().toLowerCase()
  if (!form) return ''
  if (!PICTURE_MIMES.includes(form)) return `форма "${form}" не годится в картинку`
  return form.startsWith('video/') && Number(duration) > PICTURE_MAX_SECONDS
    ? `длительность ${duration} с больше предела ${PICTURE_MAX_SECONDS} с`
    : ''
}

let shared: AvatarPictures | undefined

/** Returns the page's shared picture cache. */
export const avatarPictures = (): AvatarPictures => (shared ??= new AvatarPictures())
