import type { FolderAdapter } from '../access/folder-access'
import type { FolderItemIndex } from '../links/folder-item-index'
import type { FolderLink } from '../links/folder-link'
import { normalizeFolderPath } from '../links/folder-path'
import type { FilesCollectionWriter } from '../paths/files-collection-writer'
import type { ChatFolderPaths, FolderSyncDeps } from '../ports'

export interface PagePaths
  extends Pick<FolderSyncDeps, 'getChatFiles'>, Pick<ChatFolderPaths, 'paths'> {
  adapter: Pick<FolderAdapter, 'list'>
  index: Pick<FolderItemIndex, 'rows'>
  /** Returns undefined while nobody can write into the chat's collection. */
  writer: () => Pick<FilesCollectionWriter, 'remove'> | undefined
}

/**
 * Removes from the chat's folder tree the files that the page has synced and that have left the
 * folder since. The node knows nothing of them.
 */
export async function dropVanishedPaths(link: FolderLink, page: PagePaths): Promise<void> {
  const { chatId, folderUri } = link
  try {
    const names = await listNames(page, folderUri)
    // An empty folder may be a drive that is not plugged in.
    if (!names.size) return
    const [rows, paths, files] = await Promise.all([
      page.index.rows(link.id),
      page.paths(chatId),
      page.getChatFiles(chatId),
    ])
    const hashes = new Map(files.map(({ fileId, hash }) => [fileId, hash]))
    const vanished = new Set<string>()
    for (const { name, hash, sentHash } of rows) {
      const path = normalizeFolderPath(name)
      const announced = path && !names.has(name) && hashes.get(paths.get(path) ?? '')
      // Another member may have given the path to a file of their own.
      if (announced && [hash, sentHash].includes(announced)) vanished.add(path)
    }
    for (const path of vanished) await dropPath(page, chatId, path)
  } catch (error) {
    console.warn('[Папки] пропавшие пути при переносе не сверены', error)
  }
}

async function listNames({ adapter }: PagePaths, folderUri: string): Promise<Set<string>> {
  try {
    return new Set((await adapter.list(folderUri)).map(({ name }) => name))
  } catch (error) {
    console.warn('[Папки] папка не прочиталась для сверки путей', error)
    return new Set()
  }
}

async function dropPath({ writer }: PagePaths, chatId: string, path: string): Promise<void> {
  const current = writer()
  if (!current) throw new Error('папка чата: договора нет')
  try {
    await current.remove(chatId, path)
  } catch (error) {
    console.warn('[Папки] путь пропавшего файла не снят', path, error)
  }
}
