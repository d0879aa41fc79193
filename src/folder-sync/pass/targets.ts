// Names for files that are written into a folder. Any member can choose the names, so nothing here
// may lead outside, or onto a file that is there already.

import { clientPlatform } from '@/platform/client-platform'
import { utf8 } from '@/protocol/encoding'
import { safeFileName } from '@/files/vault/safe-file-name'
import type { FolderEntry } from '../access/folder-access'
import { lastSegmentOf, normalizeFolderPath } from '../links/folder-path'

const MAX_SEGMENT_BYTES = 255
const MAX_PATH_BYTES = 1024
/** A path as a member wrote it, with any number of slashes. Cleaning up a megabyte takes a second. */
const MAX_GIVEN_PATH_CHARS = 4 * MAX_PATH_BYTES
const MAX_EXTENSION_BYTES = 16

const DRIVE = /^([a-z]):/i
const RESERVED_CHARACTERS = /[<>:"?*|]/g
/** The short name that Windows gives to a longer one: "GIT~1" also opens ".git". */
const SHORT_NAME = /^([^.]{1,6})~(?=\d)/
const DEVICE_NAME = /^(con|prn|aux|nul|(com|lpt)[1-9¹²³])\s*(\.|$)/i

/** Windows, and Android on most cards, refuse some characters and give some names to devices. */
const reservesNames = (): boolean => ['windows', 'android'].includes(clientPlatform() ?? '')

/** Returns a single name for a file inside a folder. */
export const safeFolderName = (name: string, fileId: string, isStrict = reservesNames()): string =>
  safeSegment(name, isStrict) || safeSegment(fileId, isStrict) || 'file'

/** Returns a path that stays inside the folder, or undefined if this one cannot be used. */
export function safeFolderPath(path: string, isStrict = reservesNames()): string | undefined {
  if (path.length > MAX_GIVEN_PATH_CHARS) return undefined
  const segments = normalizeFolderPath(path)
    ?.split('/')
    .map((segment) => safeSegment(segment, isStrict))
  if (!segments?.every(Boolean)) return undefined
  const safe = segments.join('/')
  return utf8(safe).length <= MAX_PATH_BYTES ? safe : undefined
}

/**
 * Replaces the dots at the beginning of each name. Shells, editors and version control run what they
 * find in hidden files such as ".bash_profile" and ".git/hooks/post-checkout".
 */
export const unhiddenPath = (path: string): string =>
  // Some disks ignore invisible characters in front of the dot.
  path.replace(/(^|\/)\p{Cf}*\.+/gu, '$1_')

function safeSegment(segment: string, isStrict: boolean): string {
  // Replaced, not removed: "a.e\0xe" must not turn into another extension.
  let safe = safeFileName(segment.replace(/[\p{Cc}\p{Cs}]/gu, '_'), '').replace(DRIVE, '$1_')
  if (isStrict)
    safe = safe
      .replace(RESERVED_CHARACTERS, '_')
      .replace(SHORT_NAME, '$1_')
      .replace(DEVICE_NAME, '_$&')
  return numbered(safe, '')
}

/**
 * Returns the path, or else the first one with a number that is free: "a (2).txt". `isTaken` is
 * asked about one path at a time.
 */
export async function uniqueFolderPath(
  path: string,
  isTaken: (path: string) => boolean | Promise<boolean>,
): Promise<string> {
  const name = lastSegmentOf(path)
  const folder = path.slice(0, path.length - name.length)
  let unique = path
  for (let number = 2; await isTaken(unique); number++)
    unique = folder + numbered(name, ` (${number})`)
  return unique
}

/** Puts a number before a name's extension, and shortens the name to what a disk can store. */
function numbered(name: string, number: string): string {
  const extension = splitOffExtension(name)
  const stem = name.slice(0, name.length - extension.length)
  const room = MAX_SEGMENT_BYTES - utf8(number + extension).length
  if (utf8(stem).length <= room) return stem + number + extension
  const shortened = cutToBytes(stem, room) + number + extension
  return shortened.replace(/(?<![.\s])[.\s]+$/, '')
}

function splitOffExtension(name: string): string {
  const extension = /(?<=[^/])(\.tar)?\.[^./]*$/i.exec(name)?.[0] ?? ''
  return extension.includes(' ') || utf8(extension).length > MAX_EXTENSION_BYTES ? '' : extension
}

function cutToBytes(text: string, maxBytes: number): string {
  let [cut, bytes] = ['', 0]
  for (const character of text) {
    bytes += utf8(character).length
    if (bytes > maxBytes) break
    cut += character
  }
  return cut
}

/** Compares names like the least discerning disks, which ignore case and Unicode form. */
const foldName = (name: string): string => name.normalize('NFC').toUpperCase().toLowerCase()

/** The names that a folder holds, subfolders included. */
export class FolderNames {
  readonly #files = new Map<string, FolderEntry>()
  readonly #folders = new Set<string>()

  constructor(entries: readonly FolderEntry[]) {
    for (const entry of entries) this.add(entry)
  }

  add(entry: FolderEntry): void {
    const path = foldName(entry.name)
    this.#files.set(path, entry)
    for (const folder of foldersAbove(path)) {
      if (this.#folders.has(folder)) break
      this.#folders.add(folder)
    }
  }

  has(path: string): boolean {
    return this.#files.has(foldName(path)) || this.#folders.has(foldName(path))
  }

  fileAt(path: string): FolderEntry | undefined {
    return this.#files.get(foldName(path))
  }

  /** Whether the path uses a file as if it were a folder. */
  isBelowFile(path: string): boolean {
    return foldersAbove(foldName(path)).some((folder) => this.#files.has(folder))
  }
}

/** Lists the folders that a path leads through, the innermost first. */
function foldersAbove(path: string): string[] {
  const folders: string[] = []
  for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1))
    folders.push(path.slice(0, end))
  return folders
}
