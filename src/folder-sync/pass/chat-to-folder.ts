import { isDiskFull } from '@/files/chunks/disk'
import { fileRootHash } from '@/files/chunks/hashes'
import { DownloadStalledError } from '@/files/transfer/errors'
import type { FolderEntry } from '../access/folder-access'
import { folderItemKey } from '../links/folder-item-index'
import { NO_SPACE } from '../links/rejections'
import { folderRuleRefusal, type FolderRuleName, withExecutableBlock } from '../links/rules'
import type { ChatFileEntry } from '../ports'
import { contentHashesOf, hasUsualChunks } from './chat-files'
import type { FolderCopy, FolderPass } from './folder-pass'
import type { FolderTree } from './folder-tree'
import {
  FolderNames,
  safeFolderName,
  safeFolderPath,
  unhiddenPath,
  uniqueFolderPath,
} from './targets'

/** How long a new file may wait for its path. The sender announces it only after the file. */
const PATH_WAIT_MS = 10_000
const PATH_CHECK_MS = 1500

/** Writes the chat's files that the link has not seen yet. Those whose bytes are here come first. */
export async function chatToFolder(pass: FolderPass): Promise<void> {
  const { items, result, link, deps } = pass
  const files = (await pass.chatFiles()).all
  const pending = files.filter(({ hash }) => hash && !items.hasHash(hash))
  if (!pending.length || !(await pass.mayTakeNext('toFolder'))) return
  const listing = await pass.listing()
  if (!listing.length && link.hadFiles) return refuseEmptyFolder(pass, pending)

  const folder: Folder = {
    names: new FolderNames(listing),
    tree: deps.adapter.subfolders ? await pass.tree() : undefined,
  }
  const absentSenders = new Set<string | undefined>()
  for (const file of inOrderOfArrival(pending)) {
    // Another file of the same content may have been written meanwhile.
    if (items.hasHash(file.hash)) continue
    const { target, refusal } = judge(pass, folder, file)
    if (refusal) {
      noteRefusal(pass, file, refusal)
      continue
    }
    const { addedAt = 0, isHere, isStalled, sender } = file
    const needsPath = deps.adapter.subfolders && !folder.tree?.pathOf(file.fileId)
    if (needsPath && pass.now < addedAt + PATH_WAIT_MS) {
      pass.waitUntil(Math.min(addedAt + PATH_WAIT_MS, Date.now() + PATH_CHECK_MS))
      continue
    }
    if (!isHere && (isStalled || absentSenders.has(sender))) continue
    if (!(await pass.mayTakeNext('toFolder'))) return
    try {
      await takeFile(pass, folder, file, target)
    } catch (error) {
      if (error instanceof DownloadStalledError) absentSenders.add(sender)
      console.error(`[FolderSync] Не записать ${file.name}:`, error)
      result.failed++
      if (isDiskFull(error)) pass.noteRejection(file.name, NO_SPACE, 'toFolder')
    }
  }
}

interface Folder {
  names: FolderNames
  tree: FolderTree | undefined
}

/**
 * Puts files that are here first, and those of senders who seem to be away last. Waiting for
 * somebody who does not answer takes a while.
 */
function inOrderOfArrival(files: readonly ChatFileEntry[]): ChatFileEntry[] {
  const away = new Set(files.flatMap(({ isStalled, sender }) => (isStalled ? [sender] : [])))
  const rank = ({ isHere, sender }: ChatFileEntry) => (isHere ? 0 : away.has(sender) ? 2 : 1)
  return [...files].sort((a, b) => rank(a) - rank(b))
}

/** A folder that was full at the last pass may be an unplugged disk, so nothing is written there. */
function refuseEmptyFolder(pass: FolderPass, pending: readonly ChatFileEntry[]): void {
  console.error('[FolderSync] Папка недоступна:', 'it had files, and is empty now')
  pass.result.failed++
  for (const { name } of pending) pass.noteRejection(name, 'folder-empty', 'toFolder')
}

// ── Where a file goes ──

/** Chooses a file's place. Both the announced name and the written one must pass the rules. */
function judge(
  { link, now }: FolderPass,
  { names, tree }: Folder,
  { fileId, name, size, addedAt: at, mime }: ChatFileEntry,
): { target: string; refusal?: FolderRuleName | undefined } {
  const rules = withExecutableBlock(link.rulesToFolder)
  const refusalOf = (path: string) => folderRuleRefusal({ name: path, size, at, mime }, rules, now)
  const visible = (path: string) => (rules.blockExecutables ? unhiddenPath(path) : path)
  // Any member can give any file a path.
  const path = visible(safeFolderPath(tree?.pathOf(fileId) ?? '') ?? '')
  if (path && !names.isBelowFile(path) && !refusalOf(path))
    return { target: path, refusal: refusalOf(name) }
  const target = visible(safeFolderName(name, fileId))
  return { target, refusal: refusalOf(name) ?? refusalOf(target) }
}

function noteRefusal(pass: FolderPass, { name }: ChatFileEntry, refusal: FolderRuleName): void {
  if (refusal === 'blockExecutables') {
    console.warn(`[FolderSync] Не кладём в папку запускаемый файл: ${name}`)
    pass.result.blocked++
  } else pass.result.skipped++
  pass.noteRejection(name, refusal, 'toFolder')
}

// ── Writing one file ──

async function takeFile(
  pass: FolderPass,
  folder: Folder,
  file: ChatFileEntry,
  target: string,
): Promise<void> {
  const { deps, link, result, items } = pass
  if (await findCopy(pass, folder, file, target)) return
  const bytes = await deps.chat.downloadFile(file.fileId, link.chatId)
  const hash = hasUsualChunks(file) ? file.hash : await fileRootHash(bytes)
  const content = { hash, ...(hash !== file.hash && { sentHash: file.hash }) }
  // The folder holds the same content, which was announced with other chunks.
  if (items.hasHash(hash)) return pass.remember({ hash: file.hash, name: '' })

  const unlock = await deps.lockWrites()
  try {
    const name = await uniqueFolderPath(target, (path) => isTaken(pass, folder, path))
    await deps.adapter.write(link.folderUri, name, bytes, async () => {
      if (await isOnDisk(pass, name)) throw takenMeanwhile(pass, name)
    })
    result.downloaded++
    const place = await deps.adapter.locate?.(link.folderUri, name).catch(() => undefined)
    const entry: FolderEntry = { name, size: bytes.size, mtime: place?.mtime ?? 0 }
    folder.names.add(entry)
    const isUntouched = place?.size === bytes.size
    await pass.remember({ ...content, name, ...(isUntouched && { key: folderItemKey(entry) }) })
    if (place) await announceCopy(pass, { ...place, name, hash: file.hash, folder: link.folderUri })
  } finally {
    unlock()
  }
}

/**
 * Looks for the file's content under the names that it would get, and remembers it if it is there:
 * the last pass may have been cut off after writing it.
 */
async function findCopy(
  pass: FolderPass,
  { names }: Folder,
  file: ChatFileEntry,
  target: string,
): Promise<boolean> {
  let isFound = false
  await uniqueFolderPath(target, async (path) => {
    const entry = names.fileAt(path)
    if (entry) isFound = await isCopy(pass, entry, file)
    return names.has(path) && !isFound
  })
  return isFound
}

async function isCopy(pass: FolderPass, entry: FolderEntry, file: ChatFileEntry): Promise<boolean> {
  const item = pass.items.get(entry)
  if (item?.hash) return false
  // The folder may hold a photo with the metadata that was removed before sending.
  if (entry.size !== file.size && !file.mime.startsWith('image/')) return false
  const own = await pass.deps.adapter.read(pass.link.folderUri, entry.name)
  const { hash, all } = await contentHashesOf(own, await pass.chatFiles())
  if (!all.includes(file.hash)) return false
  const { name } = entry
  await pass.remember({ hash, sentHash: file.hash, key: folderItemKey(entry), name })
  return true
}

/** Also asks the disk, because the listing may be hours old, and lacks empty folders and links. */
async function isTaken(pass: FolderPass, { names }: Folder, path: string): Promise<boolean> {
  if (names.has(path)) return true
  if (!(await isOnDisk(pass, path))) return false
  const listing = await pass.deps.adapter.list(pass.link.folderUri)
  if (new FolderNames(listing).fileAt(path)) throw takenMeanwhile(pass, path)
  return true
}

/** The next pass sees the file that has appeared, and can tell whether it holds the same content. */
function takenMeanwhile(pass: FolderPass, path: string): Error {
  pass.waitUntil(Date.now())
  return new Error(`${path} is taken by now`)
}

async function isOnDisk(pass: FolderPass, path: string): Promise<boolean> {
  const { adapter } = pass.deps
  const uri = pass.link.folderUri
  try {
    if (adapter.locate) return Boolean(await adapter.locate(uri, path))
  } catch {
    // Some providers cannot look up a single name.
  }
  return new FolderNames(await adapter.list(uri)).has(path)
}

async function announceCopy({ deps }: FolderPass, copy: FolderCopy): Promise<void> {
  try {
    await deps.onCopied?.(copy)
  } catch (error) {
    console.warn('[FolderSync] Не запомнить копию в папке:', error)
  }
}
