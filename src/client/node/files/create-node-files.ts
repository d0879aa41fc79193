/*
 * Binds the file helpers to one node client, so that callers pass only file and chat ids. The
 * returned object holds no rows of its own: lookups, watches and seeds all work on the page-wide
 * copy in file-rows, which a second object made here would share.
 */
import type { PickedFile } from '@/files/describe/picked-file'
import type { FileEntry, NodeClient } from '../../contract/types'
import { nodeEndpoint } from '../node-shell'
import { describeNodeRow } from './describe-file'
import { nodeFileBytes, nodeMediaDeps } from './file-bytes'
import { onNodeFilesChanged } from './file-changes'
import { nodeFileRow, seedNodeFileRows, watchChatFiles, whenNodeRowsLoaded } from './file-rows'
import { findNodeChatFiles, findNodeFile } from './find-file'
import { nodeFullInfo } from './full-info'
import { attachToNode, type FileChanges, prepareNodeFiles } from './prepare-files'
import { showNodeThumbs } from './thumbnails'
import { whenReopened } from './upload-to-node'
import { whenNodeFileComplete } from './wait-for-file'

/** Everything that the screens and the media cache ask about files while a local node holds them. */
export function createNodeFiles(client: NodeClient) {
  // Both are functions, so each read asks for the address anew instead of keeping one from an
  // earlier connection.
  const context = {
    facade: () => client,
    facadeUrl: async () => (await nodeEndpoint()).url,
  }

  return {
    media: nodeMediaDeps(context),

    attach: (file: PickedFile) => attachToNode(client, file),
    prepare: (files: readonly PickedFile[], changes: FileChanges) =>
      prepareNodeFiles(client, files, changes),
    whenReopened: () => whenReopened(client),

    find: (fileId: string, chatId: string) => findNodeFile(client, fileId, chatId),
    findInChat: (chatId: string, options?: { includeParts?: boolean }) =>
      findNodeChatFiles(client, chatId, options),
    async fullInfo(fileId: string, chatId: string) {
      const file = await findNodeFile(client, fileId, chatId)
      return file && nodeFullInfo(context, file)
    },

    async records(fileIds: readonly string[]) {
      // One id without a row is enough to wait for the first rows of all watched chats. Each of
      // those waits gives up after 500 ms, so an unknown id cannot block the caller for good.
      if (!fileIds.every(nodeFileRow)) await whenNodeRowsLoaded()
      await showNodeThumbs(client, fileIds.map(nodeFileRow))
      // Rows are looked up again, because a push may have replaced them during the waits. The
      // result keeps the order of fileIds, with undefined for an unknown id.
      return fileIds.map((id) => {
        const row = nodeFileRow(id)
        return row && describeNodeRow(row)
      })
    },
    seedRows: (chatId: string, rows: readonly FileEntry[]) => seedNodeFileRows(chatId, rows),
    watchChat: (chatId: string) => watchChatFiles(client, chatId),
    onRowsChanged: onNodeFilesChanged,

    whenComplete: (fileId: string, chatId: string) => whenNodeFileComplete(client, fileId, chatId),
    async bytes(fileId: string, chatId: string) {
      const bytes = await nodeFileBytes(context, chatId, fileId)
      // nodeFileBytes reports failure as undefined, which becomes a rejection here. An empty file
      // still passes, since its Blob is an object.
      if (!bytes) throw new Error(`Узел не отдал байты файла ${fileId}`)
      return bytes
    },
  }
}
