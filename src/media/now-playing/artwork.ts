import { uint8ArrayToBase64 } from '@/protocol/encoding'
import type { TrackKind } from '../player/types'
import type { Artwork } from '../shell/types'

/** Larger covers are too much for the bridge to the shell. */
export const COVER_ART_MAX_BYTES = 512 * 1024

/** The picture of a track: its thumbnail, cover or chat as base64 or a file, or an icon. */
export type ArtworkSource =
  | { kind: 'inline' | 'chat'; value: string }
  | { kind: 'file'; fileId: string }
  | { kind: 'mic' }

export interface ArtworkInput {
  kind: TrackKind
  thumb?: string | undefined
  coverFileId?: string | undefined
  coverIsLocal: boolean
  chatPicture?: string | undefined
}

export function artworkSource(input: ArtworkInput): ArtworkSource | undefined {
  const { kind, thumb, coverFileId, coverIsLocal, chatPicture } = input
  if (thumb) return { kind: 'inline', value: thumb }
  if (coverFileId && coverIsLocal) return { kind: 'file', fileId: coverFileId }
  if (kind !== 'voice') return undefined
  return chatPicture ? { kind: 'chat', value: chatPicture } : { kind: 'mic' }
}

/** `loadCover` returns a cover file as base64. */
export async function resolveArtwork(
  source: ArtworkSource | undefined,
  loadCover: (fileId: string) => Promise<string | undefined>,
): Promise<Artwork | undefined> {
  if (!source) return undefined
  if (source.kind === 'mic') return { icon: 'mic' }
  const picture = source.kind === 'file' ? await loadCover(source.fileId) : source.value
  return picture ? { picture } : undefined
}

export function sameArtwork(a: Artwork | undefined, b: Artwork | undefined): boolean {
  const partsOf = (artwork: Artwork | undefined): { picture?: string; icon?: string } =>
    artwork ?? {}
  const [one, other] = [partsOf(a), partsOf(b)]
  return one.picture === other.picture && one.icon === other.icon
}

/** Returns an empty string if the artwork is no picture. */
export function artworkDataUrl(artwork: Artwork | undefined): string {
  const picture = artwork && 'picture' in artwork ? artwork.picture.trim() : ''
  if (!picture || picture.startsWith('data:')) return picture
  return `data:image/jpeg;base64,${picture}`
}

/** Fetches a cover as base64. Returns undefined if it cannot be read or is too large. */
export async function fetchCoverArt(url: string): Promise<string | undefined> {
  try {
    const response = await fetch(url)
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    const cover = await response.blob()
    if (cover.size > COVER_ART_MAX_BYTES) {
      console.warn('[Обложка] крупнее предела моста, не везём', cover.size)
      return undefined
    }
    return uint8ArrayToBase64(new Uint8Array(await cover.arrayBuffer())) || undefined
  } catch (error) {
    console.warn('[Обложка] не прочитана:', error)
    return undefined
  }
}
