import { safeMediaUrl } from '../cache/safe-media-url'
import { filePorts } from '../ports'
import { pickedFilesBridge } from '../shell/desktop'
import { deviceFileUrl } from '../shell/phone'
import { pickedMime } from './media-types'

/** A file that the user has chosen and not yet sent. */
export interface PickedFile {
  name: string
  mime: string
  size: number
  source: PickedSource
}

export type PickedSource =
  | { kind: 'blob'; blob: Blob }
  | { kind: 'path'; path: string; blob?: Blob }

/** A local node reads a file by its path, which saves copying the bytes to it. */
export function pickedFromFile(file: File): PickedFile {
  const { name, size } = file
  const path = filePorts.get().hasNode?.() && pickedFilesBridge()?.pathFor(file)
  const source: PickedSource = path
    ? { kind: 'path', path, blob: file }
    : { kind: 'blob', blob: file }
  return { name, mime: pickedMime(name, file.type), size, source }
}

export const pickedFromPath = ({
  name,
  mime,
  size,
  path,
}: Omit<PickedFile, 'source'> & { path: string }): PickedFile => ({
  name,
  mime,
  size,
  source: { kind: 'path', path },
})

/** Returns a URL for previewing the file. Pass it to `releasePickedUrl` when done. */
export async function pickedUrl({ source }: PickedFile): Promise<string> {
  if (source.kind === 'blob') return safeMediaUrl(source.blob)
  return source.blob ? safeMediaUrl(source.blob) : deviceFileUrl(source.path)
}

export function releasePickedUrl(url: string, { source }: PickedFile): void {
  if (source.blob) URL.revokeObjectURL(url)
}

/** Converts a picked file to an attachment of the "file.send" command. */
export const toAttachmentSource = ({ source, name, mime, size }: PickedFile) => ({
  name,
  mime,
  size,
  bytes: source.kind === 'path' ? { kind: source.kind, path: source.path } : source,
})

type NamedSource = Omit<PickedFile, 'size'>

/** Returns the bytes as a file with the picked name, or undefined if only a path is known. */
export function pickedBlob({ name, mime, source: { blob } }: NamedSource): File | undefined {
  if (blob instanceof File && blob.name === name) return blob
  return blob && new File([blob], name, { type: mime })
}

/** Like `pickedBlob`, but reads the bytes through the shell if only a path is known. */
export async function pickedBytes(picked: NamedSource): Promise<File> {
  const { name, mime, source } = picked
  const held = pickedBlob(picked)
  if (held) return held
  if (source.kind !== 'path' || !source.path)
    throw new Error(`Не прочитать ${name}: байтов нет и пути нет`)
  const response = await fetch(deviceFileUrl(source.path))
  if (!response.ok) throw new Error(`Не прочитать ${name}: HTTP ${response.status}`)
  return new File([await response.blob()], name, { type: mime })
}
