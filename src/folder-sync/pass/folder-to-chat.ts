import { compareStrings, omitNullish } from '@/base/values'
import { isDiskFull } from '@/files/chunks/disk'
import { fileRootHash } from '@/files/chunks/hashes'
import { mimeFromFileName } from '@/files/describe/file-names'
import { UNKNOWN_MIME } from '@/files/describe/media-types'
import { type FolderEntry, type FolderLocation, FolderRangeRefusal } from '../access/folder-access'
import { folderItemKey, type SyncedItems } from '../links/folder-item-index'
import { lastSegmentOf } from '../links/folder-path'
import { NO_SPACE } from '../links/rejections'
import { folderRuleRefusal } from '../links/rules'
import { type ContentHashes, contentHashesOf } from './chat-files'
import type { FolderPass } from './folder-pass'

/** A file that has changed more recently than this may still be being written. */
export const SETTLE_MS = 2000

/** Sends the files that the link has not seen yet, the oldest first. */
export async function folderToChat(pass: FolderPass): Promise<void> {
  const { items, link, result } = pass
  if (!(await pass.mayTakeNext('toChat'))) return
  const listing = await pass.listing()

  for (const entry of newFolderItems(listing, items)) {
    const refusal = folderRuleRefusal({ ...entry, at: entry.mtime }, link.rulesToChat, pass.now)
    if (refusal) {
      result.skipped++
      pass.noteRejection(entry.name, refusal, 'toChat')
      continue
    }
    if (mayBeUnfinished(pass, entry)) {
      pass.waitUntil(entry.mtime + SETTLE_MS)
      continue
    }
    if (!(await pass.mayTakeNext('toChat'))) return
    try {
      await takeItem(pass, entry)
    } catch (error) {
      console.error(`[FolderSync] Не отправить ${entry.name}:`, error)
      result.failed++
      const isRefused = error instanceof FolderRangeRefusal
      const reason = isRefused ? error.code : isDiskFull(error) && NO_SPACE
      if (reason) pass.noteRejection(entry.name, reason, 'toChat')
    }
  }
  await repairPaths(pass, listing)
}

export const newFolderItems = (
  listing: readonly FolderEntry[],
  items: Pick<SyncedItems, 'get'>,
): FolderEntry[] =>
  listing
    .filter((entry) => !items.get(entry))
    .sort((a, b) => a.mtime - b.mtime || compareStrings(a.name, b.name))

/** Judges by the time of the listing, which may be long ago. A wrong clock must not hold up a file. */
const mayBeUnfinished = ({ now }: FolderPass, { mtime }: FolderEntry): boolean =>
  mtime > now - SETTLE_MS && mtime < Date.now() + SETTLE_MS

async function takeItem(pass: FolderPass, entry: FolderEntry): Promise<void> {
  const { hash, sentHash, sentSize, all, send } = await openItem(pass, entry)
  const files = await pass.chatFiles()
  const isKnown = all.some((each) => pass.items.hasHash(each))
  let file = files.find(all)
  // If the last pass was cut off after a send, the file is in the chat and only lacks its path.
  if (!isKnown && !file?.isHere) {
    file = {
      fileId: await send(),
      name: lastSegmentOf(entry.name),
      mime: '',
      hash: sentHash,
      size: sentSize,
      isHere: true,
    }
    files.add(file)
    pass.result.uploaded++
  }
  if (file) await recordPath(pass, entry, file)
  await pass.remember({
    hash,
    ...((file?.hash ?? sentHash) !== hash && { sentHash: file?.hash ?? sentHash }),
    key: folderItemKey(entry),
    name: entry.name,
  })
}

// ── Reading one file ──

interface OpenItem extends ContentHashes {
  /** Returns the id of the file in the chat. */
  send: () => Promise<string>
}

const openItem = (pass: FolderPass, entry: FolderEntry): Promise<OpenItem> =>
  pass.link.serveMode === 'in-place' ? openInPlace(pass, entry) : openCopy(pass, entry)

async function openCopy(pass: FolderPass, entry: FolderEntry): Promise<OpenItem> {
  const { link, deps } = pass
  const file = await deps.adapter.read(link.folderUri, entry.name)
  if (file.size !== entry.size) throw changedWhileReading(entry, file)
  const hashes = await contentHashesOf(file, await pass.chatFiles())
  const location = await locate(pass, entry)
  if (location && hasChanged(entry, location)) throw changedWhileReading(entry, location)
  return { ...hashes, send: () => deps.chat.sendFile(link.chatId, file) }
}

async function openInPlace(pass: FolderPass, entry: FolderEntry): Promise<OpenItem> {
  const { link, deps } = pass
  const { adapter, chat } = deps
  const { name, size } = entry
  const uri = link.folderUri
  if (!chat.sendFileInPlace)
    throw new FolderRangeRefusal('unsupported', 'the chat takes no files in place')
  if (!adapter.locate) throw new FolderRangeRefusal('no-path', 'the folder names no paths')
  const place = await adapter.locate(uri, name)
  if (!place) throw new FolderRangeRefusal('not-found', name)
  if (place.size !== size) throw changedWhileReading(entry, place)

  const slice = (start: number, end: number) => ({
    arrayBuffer: async () => (await adapter.readRange(uri, name, start, end - start)).buffer,
  })
  const hash = (await chat.hashFileAt(place.location)) ?? (await fileRootHash({ size, slice }))
  const file = { path: place.location, name: lastSegmentOf(name), link: link.id }
  const mime = effectiveMime(entry)
  const send = () => chat.sendFileInPlace!(link.chatId, { ...file, ...omitNullish({ mime }) })
  return { hash, sentHash: hash, sentSize: size, all: [hash], send }
}

/** Returns undefined if the file is gone, or if the platform cannot tell. */
async function locate(pass: FolderPass, { name }: FolderEntry) {
  const { adapter } = pass.deps
  return adapter.locate?.(pass.link.folderUri, name).catch(() => undefined)
}

/**
 * Platforms round times differently. A smaller difference than this cannot be a change, because the
 * file had been left alone for as long when it was listed.
 */
const hasChanged = (entry: FolderEntry, { size, mtime }: FolderLocation): boolean =>
  size !== entry.size || Math.abs(mtime - entry.mtime) >= SETTLE_MS

const changedWhileReading = (
  { name, size }: FolderEntry,
  found: Pick<FolderLocation, 'size'>,
): FolderRangeRefusal =>
  new FolderRangeRefusal('range-short', `${name} was listed with ${size} bytes, has ${found.size}`)

/** Returns the type that the platform gives, or the one that the name stands for if that is vague. */
function effectiveMime({ name, mime }: FolderEntry): string | undefined {
  const reported = mime?.trim()
  if (reported && reported !== UNKNOWN_MIME) return reported
  const named = mimeFromFileName(lastSegmentOf(name))
  return named === UNKNOWN_MIME ? reported || undefined : named
}

// ── The shared folder tree ──

interface ListedFile {
  fileId: string
  hash: string
  size: number
}

async function recordPath(pass: FolderPass, entry: FolderEntry, file: ListedFile): Promise<void> {
  const tree = await pass.tree()
  const { name: path, mtime } = entry
  const { fileId, hash, size } = file
  if (!tree || tree.fileAt(path) === fileId) return
  // A platform without subfolders must not flatten the tree for the others.
  if (!pass.deps.adapter.subfolders && tree.pathOf(fileId)) return
  try {
    const place = { path, fileId, name: lastSegmentOf(path), size, hash, mtime }
    await pass.deps.chat.folderPaths.put(pass.link.chatId, place)
    tree.add(path, fileId)
  } catch (error) {
    console.warn(`[FolderSync] Путь не лёг в папку чата: ${path}`, error)
  }
}

/** Gives a path to files that were synced before it could be written. */
async function repairPaths(pass: FolderPass, listing: readonly FolderEntry[]): Promise<void> {
  const tree = await pass.tree()
  if (!tree) return
  for (const entry of listing) {
    const item = pass.items.get(entry)
    if (!item?.hash || tree.fileAt(entry.name)) continue
    const { hash, sentHash = hash } = item
    const file = (await pass.chatFiles()).find([sentHash, hash])
    if (!file || tree.pathOf(file.fileId)) continue
    if (!(await pass.mayTakeNext('toChat'))) return
    await recordPath(pass, entry, file)
    // Whatever has refused this path would refuse thousands of others, in every pass.
    if (!tree.fileAt(entry.name)) return
  }
}
