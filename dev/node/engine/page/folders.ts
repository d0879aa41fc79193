import { randomUuid } from '@/base/uuid'
import { omitNullish } from '@/base/values'
import { sharedChatService } from '@/chat/shared-chat-service'
import type { CommandParams } from '@/client/contract/types'
import { fileRootHash } from '@/files/chunks/hashes'
import { createFolderSync, type FolderSync } from '@/folder-sync/create'
import type { FolderLink } from '@/folder-sync/links/folder-link'
import { db } from '@/storage/database'
import { watchTable } from '@/storage/db/watch-table'
import { loadPageChats } from '@/stores/folder-sync/page-chats'
import { Refused, textOf, type Frame } from '../../frame'

// The node's linked folders. They are walked by the app's own folder sync, which runs in this page.

/** The links that a page has asked to compare with their chats right now. */
const running = new Set<string>()
const watchers = new Set<() => void>()
const update = (): void => watchers.forEach((show) => show())
let starting: Promise<FolderSync> | undefined

/** Starts folder sync on the first call. Call it only in a browser that has access to folders. */
export const folderSync = (): Promise<FolderSync> => (starting ??= start())

async function start(): Promise<FolderSync> {
  const chats = await loadPageChats()
  const sync = createFolderSync({
    db,
    ...chats,
    deps: { ...chats.deps, sendFileInPlace: sendAsItIs },
  })
  if (!sync) throw new Refused('unsupported')
  await sync.start()
  return sync
}

export function watchFolders(onState: (state: object) => void): () => void {
  let latest = 0
  async function show(): Promise<void> {
    const turn = ++latest
    const links = await (await folderSync()).links.all()
    if (turn === latest) onState({ folders: links.map(toNodeLink) })
  }
  const showNow = () => void show()
  watchers.add(showNow)
  const stop = watchTable('folderSyncLinks', showNow, db.name)
  showNow()
  return () => {
    stop()
    watchers.delete(showNow)
    latest = Infinity
  }
}

const microseconds = (date: Date): number => date.getTime() * 1000

function toNodeLink(link: FolderLink): Frame {
  const state = link.accessLost ? 'no_access' : running.has(link.id) ? 'running' : 'idle'
  const { serveRefusal, rulesToChat, rulesToFolder, recentRejections = [] } = link
  const { uploaded = 0, downloaded = 0, failed = 0, blocked = 0, skipped = 0 } = link.totals ?? {}
  return {
    id: link.id,
    chat: link.chatId,
    path: link.folderUri,
    label: link.folderLabel,
    enabled: link.enabled,
    direction: link.direction,
    serveMode: link.serveMode,
    state,
    createdAt: microseconds(link.createdAt),
    totals: { uploaded, downloaded, failed, blocked, skipped },
    recentRejections: recentRejections.map((each) => ({ ...each, at: each.at * 1000 })),
    ...omitNullish({ serveRefusal, rulesToChat, rulesToFolder }),
    ...(link.lastRunAt && { lastRunAt: microseconds(link.lastRunAt) }),
  }
}

// ── Commands ──

/** Links a folder. Of the files in it, only those that have changed since `sendSince` are sent. */
export async function linkFolder(params: Frame): Promise<Frame> {
  // The page's side of the link has checked the parameters.
  const { chat, path, label, sendSince, ...choices } = params as CommandParams['folder.link']
  const sync = await folderSync()
  const entries = await sync.platform.adapter.list(path).catch((error: Error) => {
    throw new Refused('no_access', error.message)
  })
  const id = randomUuid()
  const old = entries.filter(({ mtime }) => sendSince === undefined || mtime < sendSince)
  await sync.index.seedExisting(id, old)
  const folder = { folderUri: path, folderLabel: label ?? path }
  await sync.links.add({ id, chatId: chat, ...folder, ...omitNullish(choices) })
  // Lets folder sync notice the new link.
  await sync.setEnabled(id, true)
  return { link: { id } }
}

export async function updateFolder(params: Frame): Promise<Frame> {
  const { link, enabled, direction, serveMode, rulesToChat, rulesToFolder } =
    params as CommandParams['folder.update']
  const sync = await requireLink(link)
  if (direction) await sync.setDirection(link, direction)
  if (serveMode) await sync.setServeMode(link, serveMode)
  if (rulesToChat) await sync.setRules(link, 'toChat', rulesToChat)
  if (rulesToFolder) await sync.setRules(link, 'toFolder', rulesToFolder)
  if (enabled !== undefined) await sync.setEnabled(link, enabled)
  return { link: { id: link } }
}

export async function unlinkFolder({ link }: Frame): Promise<Frame> {
  await (await requireLink(textOf(link))).unlink(textOf(link))
  return {}
}

/** Compares one link or all of them with their chats, and answers before that has ended. */
export async function runFolders({ link }: Frame): Promise<Frame> {
  const { links, service } = link ? await requireLink(textOf(link)) : await folderSync()
  const wanted = (await links.enabledLinks()).filter(({ id }) => !link || id === link)
  for (const each of wanted) {
    running.add(each.id)
    void service.run(each).finally(() => {
      running.delete(each.id)
      update()
    })
  }
  update()
  return {}
}

async function requireLink(id: string): Promise<FolderSync> {
  const sync = await folderSync()
  if (!(await sync.links.get(id))) throw new Refused('not_found', `no folder link ${id}`)
  return sync
}

// ── Files by their path ──

export async function hashFileAt({ path }: Frame): Promise<Frame> {
  return { hash: await fileRootHash(await readFileAt(textOf(path))) }
}

export async function sendFileInPlace(params: Frame): Promise<Frame> {
  const { chat, ...file } = params as CommandParams['file.sendInPlace']
  return { file: await sendAsItIs(chat, file) }
}

/**
 * Sends a file with all its metadata, as serving in place requires. Unlike a real node, this one
 * stores the file's chunks a second time.
 */
async function sendAsItIs(
  chatId: string,
  { path, name, mime }: Pick<CommandParams['file.sendInPlace'], 'path' | 'name' | 'mime'>,
): Promise<string> {
  const original = await readFileAt(path)
  const file = new File([original], name ?? original.name)
  // The engine strips the metadata of files whose type begins with "image/" in lower case.
  Object.defineProperty(file, 'type', { value: (mime ?? original.type).toUpperCase() })
  return sharedChatService.sendFile(file, { chatId })
}

async function readFileAt(path: string): Promise<File> {
  const { platform } = await folderSync()
  const folder = (await platform.grantedFolders()).find((uri) => path.startsWith(`${uri}/`))
  if (!folder) throw new Refused('no_access')
  return platform.adapter.read(folder, path.slice(folder.length + 1))
}
