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
/** Of a video that plays again and again. */
export const PICTURE_MAX_SECONDS = 5

/** What a file was announced to be. */
export interface PictureForm {
  mime?: string | undefined
  size?: number | undefined
  /** Seconds. */
  duration?: number | undefined
}

/** Where picture files are described and kept. */
export interface PictureFiles {
  /** As the local node knows the file. */
  nodeFileRow(fileId: string): PictureForm | null
  /** As the file was announced in its chat. */
  fileMetadata(fileId: string): Promise<PictureForm | undefined>
  /** The whole file under an address that holds until the lease is released. */
  acquireForViewer(
    fileId: string,
    kind: 'image',
    chatId: string,
  ): Promise<{ url: string; release(): void } | null | undefined>
}

const noFiles: PictureFiles = {
  nodeFileRow: () => null,
  fileMetadata: async () => undefined,
  acquireForViewer: async () => undefined,
}

/** Pictures of members that are files, each read once. */
export class AvatarPictures {
  readonly #pictures = new Map<string, string>()
  readonly #loading = new Set<string>()
  readonly #version = shallowRef(0)

  /** The start-up puts the page's own here. */
  files = noFiles

  /** The picture as base64. Until it is there, nothing, and it is asked for. */
  avatarPicture(chatId: string, fileId: string): string | undefined {
    if (!chatId || !fileId) return undefined
    const picture = this.#pictures.get(fileId)
    if (picture === undefined && !this.#loading.has(fileId)) void this.#load(chatId, fileId)
    return picture
  }

  /** Moves when a picture arrives: whoever reads it while drawing draws again. */
  trackAvatarPictures = (): number => this.#version.value

  async avatarPictureBytes(chatId: string, fileId: string): Promise<string | undefined> {
    const refusal = await this.avatarPictureRefusal(fileId)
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

  /** Why the file cannot be a picture; empty when it can, or when nothing is known of it. */
  async avatarPictureRefusal(fileId: string): Promise<string> {
    try {
      const row = this.files.nodeFileRow(fileId)
      if (row) return pictureFormRefusal(row)
    } catch (error) {
      console.warn('[Картинка] опись узла не прочитана', fileId, error)
    }
    try {
      return pictureFormRefusal(await this.files.fileMetadata(fileId))
    } catch (error) {
      console.warn('[Картинка] объявление файла не прочитано', fileId, error)
      return ''
    }
  }

  async #load(chatId: string, fileId: string): Promise<void> {
    this.#loading.add(fileId)
    const picture = await this.avatarPictureBytes(chatId, fileId)
    this.#loading.delete(fileId)
    if (picture === undefined) return
    this.#pictures.set(fileId, picture)
    this.#version.value++
  }
}

/** Empty when a file of this form may serve as a picture. */
export function pictureFormRefusal({ mime = '', size, duration }: PictureForm = {}): string {
  const form = mime.trim().toLowerCase()
  if (!form) return ''
  if (!PICTURE_MIMES.includes(form)) return `форма "${form}" не годится в картинку`
  if (Number(size) > PICTURE_MAX_BYTES)
    return `размер ${size} Б больше предела ${PICTURE_MAX_BYTES} Б`
  return form.startsWith('video/') && Number(duration) > PICTURE_MAX_SECONDS
    ? `длительность ${duration} с больше предела ${PICTURE_MAX_SECONDS} с`
    : ''
}

let shared: AvatarPictures | undefined

/** The page's own. */
export const avatarPictures = (): AvatarPictures => (shared ??= new AvatarPictures())
