import { avatarPictures } from '@/chat/rosters/pictures'
import type { ChatRow } from '@/client/contract/types'
import type { FieldClock } from '@/storage/schema'

export type ChatPictureFields = Pick<
  ChatRow,
  'id' | 'avatar' | 'avatarClock' | 'pictureFile' | 'pictureFileClock'
>

interface ChatPicture {
  mime: string
  dataUrl: string
}

/** Whether a chat's picture is inline or in a file. If it has both, the later change counts. */
export function pictureSourceOf(chat: ChatPictureFields): 'bytes' | 'file' | 'none' {
  const { avatar, avatarClock, pictureFile, pictureFileClock } = chat
  const hasBytes = typeof avatar === 'string' && avatar !== ''
  if (pictureFile === undefined) return hasBytes ? 'bytes' : 'none'
  if (hasBytes && isNewer(avatarClock, pictureFileClock)) return 'bytes'
  return pictureFile === '' ? 'none' : 'file'
}

function isNewer(clock: FieldClock | undefined, other: FieldClock | undefined): boolean {
  if (!clock || !other) return Boolean(clock)
  return clock.ts === other.ts ? clock.id > other.id : clock.ts > other.ts
}

/** Returns a chat's picture as base64. A picture file loads first and then triggers a re-render. */
export function chatPictureBase64(chat: ChatPictureFields | null | undefined): string | undefined {
  if (!chat) return undefined
  const { id, avatar = '', pictureFile = '' } = chat
  const source = pictureSourceOf(chat)
  if (source === 'bytes') return payloadOf(avatar)
  if (source === 'none') return undefined
  avatarPictures().trackAvatarPictures()
  return avatarPictures().avatarPicture(id, pictureFile)
}

export const chatPictureMime = (chat: ChatPictureFields | null | undefined): string | undefined =>
  pictureOf(chat)?.mime

/** Always returns a data URL, so that a picture chosen by someone else cannot cause a request. */
export const chatPictureDataUrl = (
  chat: ChatPictureFields | null | undefined,
): string | undefined => pictureOf(chat)?.dataUrl

/** Pictures by chat row, so that an unchanged row keeps the identical data URL string. */
const pictures = new WeakMap<ChatPictureFields, ChatPicture>()

function pictureOf(chat: ChatPictureFields | null | undefined): ChatPicture | undefined {
  const known = chat && pictures.get(chat)
  if (known) return known
  const base64 = chatPictureBase64(chat)
  if (!chat || !base64) return undefined
  const { avatar = '' } = chat
  const isDataUrl = pictureSourceOf(chat) === 'bytes' && avatar.startsWith('data:')
  const mime = (isDataUrl && /^data:([^;,]+);/.exec(avatar)?.[1]) || sniffPictureMime(base64)
  const picture = { mime, dataUrl: isDataUrl ? avatar : `data:${mime};base64,${base64}` }
  pictures.set(chat, picture)
  return picture
}

const payloadOf = (picture: string): string =>
  picture.startsWith('data:') ? picture.slice(picture.indexOf(',') + 1) : picture

const IMAGE_PREFIXES = [
  ['/9j/', 'image/jpeg'],
  ['iVBOR', 'image/png'],
  ['R0lGOD', 'image/gif'],
  ['UklGR', 'image/webp'],
] as const

/** Recognises the type of a still or moving picture from the start of its base64 text. */
export function sniffPictureMime(base64: string): string {
  const image = IMAGE_PREFIXES.find(([prefix]) => base64.startsWith(prefix))
  if (image) return image[1]
  const head = decodeHead(base64)
  if (head.startsWith('\x1a\x45\xdf\xa3')) return 'video/webm'
  return head.slice(4, 8) === 'ftyp' ? 'video/mp4' : 'application/octet-stream'
}

function decodeHead(base64: string): string {
  try {
    return atob(base64.slice(0, 16))
  } catch {
    return ''
  }
}
