import { localUser } from '@/account/current-user'
import { logError } from '@/base/errors'
import { avatarPictures, type PictureFiles } from '@/chat/rosters/pictures'
import type { NodeClient, StopWatch } from '@/client/contract/types'
import { startNodeAutoDownload } from '@/client/node/files/auto-download'
import { createNodeFiles } from '@/client/node/files/create-node-files'
import { pullBytes } from '@/client/node/files/file-bytes'
import { onNodeFilesChanged } from '@/client/node/files/file-changes'
import { nodeChatFiles, nodeWatchedChats } from '@/client/node/files/file-rows'
import { nodeGate } from '@/client/node/session/gate'
import { tellNodeAutoDownload } from '@/client/node/files/tell-node-auto-download'
import { autoDownloadContextOf } from '@/files/auto/auto-download-decision'
import { filePorts } from '@/files/ports'
import { publishFileCapabilities } from '@/files/vault/sinks'
import { storagePorts } from '@/storage/ports'
import { fileStorePorts, type NodeFiles } from '@/stores/files/ports'
import { folderSyncStorePorts } from '@/stores/folder-sync/ports'

/** Reads the pictures of members and chats that are files. */
const pictureFiles = (files: NodeFiles): PictureFiles => ({
  fileMetadata: (fileId, chatId) => files.find(fileId, chatId),
  async acquireForViewer(fileId, _kind, chatId) {
    // The event that names a picture can overtake its announcement. The next drawing tries again.
    if (!(await files.find(fileId, chatId))) return null
    const url = URL.createObjectURL(await files.bytes(fileId, chatId))
    return { url, release: () => URL.revokeObjectURL(url) }
  },
})

const never = (): Promise<never> => new Promise(() => {})

/** Lets the screens, the media cache and folder sync read files from the local node. */
export function wireNodeFiles(client: NodeClient): void {
  const nodeFiles = createNodeFiles(client)
  avatarPictures().files = pictureFiles(nodeFiles)
  filePorts.fill({ hasNode: () => true, nodeMedia: () => nodeFiles.media })
  // The page's own file service never starts, so its callers need not load the engine to wait for it.
  fileStorePorts.fill({ whenFileService: never, whenMediaPreloader: never, nodeFiles })
  folderSyncStorePorts.fill({
    loadChats: async () =>
      (await import('@/stores/folder-sync/node-chats')).nodeChats(client, nodeFiles),
  })
  async function tellAutoDownload(settings: object) {
    // The start of the page waits for its settings, but must not wait for a node that is away. The
    // node gets them anyway when it is back.
    if (nodeGate.state().kind !== 'open')
      return { ok: false, code: 'sealed', message: 'Узел ещё не открыт' } as const
    // The setting's own applier has read it from the user's settings.
    return client.command('autodownload.set', settings as ReturnType<typeof context>['settings'])
  }
  storagePorts.fill({ node: () => ({ tellAutoDownload }) })
  publishFileCapabilities()
}

const context = () => autoDownloadContextOf(localUser()?.settings ?? null)

/** Hands the downloading of announced files to the node, now and whenever the node comes back. */
export function startNodeDownloads(client: NodeClient): void {
  let stopQueue: StopWatch | undefined
  async function start(): Promise<void> {
    const outcome = await tellNodeAutoDownload(client, context().settings)
    stopQueue?.()
    stopQueue = undefined
    if (outcome.kind === 'told')
      return console.log('[Автозагрузка] настройки у узла: качает он, в том числе в фоне')
    if (outcome.kind === 'refused')
      console.warn(
        `[Автозагрузка] узел настроек не принял (${outcome.code}): ${outcome.message ?? ''} — решает страница, как прежде`,
      )
    stopQueue = startNodeAutoDownload({
      chats: nodeWatchedChats(),
      filesOf: nodeChatFiles,
      onChanged: onNodeFilesChanged,
      context,
      ask: (chatId, fileId) => pullBytes(client, fileId, chatId),
    })
  }
  const startAgain = (): void => void start().catch(logError('[Автозагрузка]'))
  startAgain()
  client.onReopen(startAgain)
}
