// Classifies a file by its declared MIME type and its name, the same way on every screen.

export const UNKNOWN_MIME = 'application/octet-stream'
const TYPESCRIPT_MIME = 'text/typescript'

const byExtension = (types: Record<string, string>): ReadonlyMap<string, string> =>
  new Map(
    Object.entries(types).flatMap(([mime, extensions]) =>
      extensions.split(' ').map((extension) => [extension, mime]),
    ),
  )

const AUDIO_TYPES = byExtension({
  'audio/mpeg': 'mp3',
  'audio/mp4': 'm4a m4b',
  'audio/aac': 'aac',
  'audio/ogg': 'ogg oga opus',
  'audio/wav': 'wav',
  'audio/flac': 'flac',
  'audio/x-ape': 'ape',
  'audio/x-wavpack': 'wv',
  'audio/x-ms-wma': 'wma',
  'audio/aiff': 'aiff aif',
  'audio/midi': 'mid midi',
  'audio/amr': 'amr',
})

const VIDEO_TYPES = byExtension({
  'video/mp4': 'mp4 m4v',
  'video/webm': 'webm',
  'video/x-matroska': 'mkv',
  'video/x-msvideo': 'avi',
  'video/quicktime': 'mov',
  'video/x-ms-wmv': 'wmv',
})

/** Video containers whose sound an audio player can play. */
const AUDIO_ONLY_TYPES = byExtension({ 'audio/webm': 'webm', 'audio/mp4': 'mp4' })

/** Returns the part after the last dot in lower case, or an empty string. */
export const extensionOf = (name = ''): string =>
  /\.([a-z\d]+)\s*$/.exec(name.toLowerCase())?.[1] ?? ''

/** Returns the type in lower case and without parameters. */
export const normalizeMime = (mime = ''): string => mime.split(';', 1)[0]!.trim().toLowerCase()

const isUnknown = (type: string): boolean => !type || type === UNKNOWN_MIME

/** Systems declare these files as MPEG transport streams, which share the extension. */
export const isTypeScriptName = (name?: string): boolean =>
  ['ts', 'tsx', 'mts', 'cts'].includes(extensionOf(name))

/** Returns the declared type, or a guess from the name if the declared one says nothing. */
export function mimeOf(declared?: string, name?: string): string {
  if (isTypeScriptName(name)) return TYPESCRIPT_MIME
  const type = normalizeMime(declared)
  return (isUnknown(type) && mediaMimeFromName(name)) || type
}

/** Whether a file is a picture, a video or audio. */
export const isMediaFile = (declared?: string, name?: string): boolean =>
  /^(image|video|audio)\//.test(mimeOf(declared, name))

/** Whether files of this type can be played before they are complete. */
export const isPlayableMime = (mime?: string): boolean =>
  /^(video|audio)\//.test(normalizeMime(mime))

export const pickedMime = (name: string, declared?: string): string =>
  mimeOf(declared, name) || UNKNOWN_MIME

/** Returns the audio or video type of the name's extension, or an empty string. */
export const mediaMimeFromName = (name?: string): string =>
  AUDIO_TYPES.get(extensionOf(name)) ?? VIDEO_TYPES.get(extensionOf(name)) ?? ''

export function audioMimeOf(declared?: string, name?: string): string {
  const type = normalizeMime(declared)
  return type.startsWith('audio/') ? type : (AUDIO_TYPES.get(extensionOf(name)) ?? type)
}

export function videoMimeOf(declared?: string, name?: string): string {
  if (isTypeScriptName(name)) return TYPESCRIPT_MIME
  const type = normalizeMime(declared)
  return type.startsWith('video/') ? type : (VIDEO_TYPES.get(extensionOf(name)) ?? type)
}

/** Returns the type under which a player should play only the file's sound. */
export function audioOnlyMime(declared = '', name?: string): string {
  const type = normalizeMime(declared)
  if (/^video\/(webm|mp4|ogg)$/.test(type)) return type.replace('video', 'audio')
  if (!isUnknown(type)) return declared
  const extension = extensionOf(name)
  return AUDIO_ONLY_TYPES.get(extension) ?? AUDIO_TYPES.get(extension) ?? declared
}
