const EXTENSIONS_BY_MIME = {
  'image/jpeg': ['jpg', 'jpeg'],
  'image/png': ['png'],
  'image/gif': ['gif'],
  'image/webp': ['webp'],
  'image/heic': ['heic'],
  'image/heif': ['heif'],
  'image/avif': ['avif'],
  'image/bmp': ['bmp'],
  'image/tiff': ['tiff', 'tif'],
  'image/svg+xml': ['svg'],
  'image/x-adobe-dng': ['dng'],
  'video/mp4': ['mp4', 'm4v'],
  'video/quicktime': ['mov'],
  'video/webm': ['webm'],
  'video/x-matroska': ['mkv'],
  'video/x-msvideo': ['avi'],
  'video/3gpp': ['3gp'],
  'audio/mpeg': ['mp3'],
  'audio/mp4': ['m4a'],
  'audio/aac': ['aac'],
  'audio/ogg': ['ogg', 'opus'],
  'audio/wav': ['wav'],
  'audio/flac': ['flac'],
  'application/pdf': ['pdf'],
  'text/plain': ['txt'],
  'text/markdown': ['md'],
  'text/csv': ['csv'],
  'application/json': ['json'],
  'application/xml': ['xml'],
  'application/zip': ['zip'],
  'application/gzip': ['gz'],
  'application/vnd.android.package-archive': ['apk'],
  'application/msword': ['doc'],
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': ['docx'],
  'application/vnd.ms-excel': ['xls'],
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': ['xlsx'],
  'application/vnd.ms-powerpoint': ['ppt'],
  'application/vnd.openxmlformats-officedocument.presentationml.presentation': ['pptx'],
}

const MIME_BY_EXTENSION = new Map(
  Object.entries(EXTENSIONS_BY_MIME).flatMap(([mime, extensions]) =>
    extensions.map((extension) => [extension, mime]),
  ),
)

/**
 * The extensions of files that some operating system runs or installs when they are opened, or that
 * carry macros.
 */
const EXECUTABLE_EXTENSIONS: ReadonlySet<string> = new Set(
  `exe com scr pif bat cmd msi msp mst msu cpl msc hta vbs vbe js jse ws wsf wsh wsc sct ps1 psm1 lnk
  scf reg inf url website appx appxbundle msix msixbundle appinstaller application appref-ms gadget
  chm hlp diagcab jnlp library-ms search-ms searchconnector-ms settingcontent-ms theme themepack
  deskthemepack app command terminal tool pkg mpkg scpt workflow mobileconfig webloc inetloc fileloc
  sh bash zsh csh ksh fish run appimage deb rpm flatpakref desktop apk apks xapk jar
  docm dotm xlsm xltm xlam xll pptm potm ppsm ppam sldm`.split(/\s+/),
)

/** A folder's view on Windows, which can name programs and addresses that are loaded with it. */
const FOLDER_VIEW = 'desktop.ini'

export const mimeFromFileName = (name: string): string =>
  MIME_BY_EXTENSION.get(afterLastDot(name)) ?? 'application/octet-stream'

/** Returns the extension in lower case. Like Windows, it ignores trailing dots and spaces. */
export const fileExtensionOf = (name: string): string => afterLastDot(withoutTrailingDots(name))

export const isExecutableFileName = (name: string): boolean =>
  EXECUTABLE_EXTENSIONS.has(fileExtensionOf(name)) ||
  withoutTrailingDots(name).toLowerCase() === FOLDER_VIEW

export const isApkFileName = (name: string): boolean => fileExtensionOf(name) === 'apk'

const withoutTrailingDots = (name: string): string =>
  // The lookbehind keeps the match linear on a long run of dots in the middle of a name.
  name.replace(/(?<![. ])[. ]+$/, '')

function afterLastDot(name: string): string {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : ''
}

export const withoutExtension = (name: string): string => name.replace(/\.[^.]*$/, '')
