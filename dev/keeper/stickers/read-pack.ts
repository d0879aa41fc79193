import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import type { StickerFormat } from '@/protocol/events/sticker-packs'

const ROOT = new URL('packs/', import.meta.url)

/** The names of the packs that the bot can publish: the folders in `packs/`. */
export const packNames = readdirSync(fileURLToPath(ROOT)).sort()

export interface StoredSticker {
  bytes: Uint8Array<ArrayBuffer>
  format: StickerFormat
  /** Base64. */
  thumb: string
  emoji: string
  tags: string[]
}

interface PackFile {
  name: string
  /** Publishes each sticker this many times, with "{number}" in its text replaced by 1, 2, 3… */
  copies?: number
  stickers: { file: string; emoji: string; tags: string[] }[]
}

const FORMATS: Record<string, StickerFormat> = {
  webp: 'webp',
  webm: 'webm',
  json: 'lottie',
  svg: 'svg',
}

export function readPack(folder: string): { name: string; stickers: StoredSticker[] } {
  const read = (file: string) => readFileSync(new URL(`${folder}/${file}`, ROOT))
  // The files are part of this repository.
  const { name, copies = 1, stickers } = JSON.parse(read('pack.json').toString()) as PackFile
  const numbers = Array.from({ length: copies }, (_, index) => String(index + 1))
  return {
    name,
    stickers: stickers.flatMap(({ file, ...words }) =>
      numbers.map((number) => {
        const [base, extension = ''] = file.split('.')
        const format = FORMATS[extension]
        if (!format) throw new Error(`Unknown sticker format: ${file}`)
        const source = read(file)
        const bytes = new Uint8Array(
          format === 'svg' ? Buffer.from(source.toString().replace('{number}', number)) : source,
        )
        const thumb = format === 'svg' ? bytes : read(`${base}.thumb.webp`)
        return { ...words, bytes, format, thumb: Buffer.from(thumb).toString('base64') }
      }),
    ),
  }
}
