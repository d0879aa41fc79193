import { once } from '../../contract/once'
import type { ContractClient, FileEntry } from '../../contract/types'
import { describeNodeRow, type NodeFileRecord } from './describe-file'
import { hasNodeRowsOf, nodeChatFiles, nodeFileRow } from './file-rows'

/** How long the rows of a chat that nobody watches are reused. */
export const FILE_ROWS_TTL_MS = 1000

const reads = new Map<string, { at: number; rows: Promise<readonly FileEntry[]> }>()

/** Reads the rows of a chat, without following them. */
function nodeFilesOnce(client: ContractClient, chatId: string): Promise<readonly FileEntry[]> {
  const known = reads.get(chatId)
  if (known && Date.now() - known.at < FILE_ROWS_TTL_MS) return known.rows
  const rows = once(client, 'files', { chat: chatId }).then(({ files }) => files)
  reads.set(chatId, { at: Date.now(), rows })
  rows.catch(() => reads.delete(chatId))
  return rows
}

/** Finds a file of a chat, which need not be open. */
export async function findNodeFile(
  client: ContractClient,
  fileId: string,
  chatId: string,
): Promise<NodeFileRecord | undefined> {
  const row =
    nodeFileRow(fileId) ??
    (hasNodeRowsOf(chatId)
      ? undefined
      : (await nodeFilesOnce(client, chatId)).find(({ id }) => id === fileId))
  return row && describeNodeRow(row)
}

/** Returns a chat's files, without deleted ones and by default without parts. */
export async function findNodeChatFiles(
  client: ContractClient,
  chatId: string,
  { includeParts = false } = {},
): Promise<NodeFileRecord[]> {
  const rows = hasNodeRowsOf(chatId) ? nodeChatFiles(chatId) : await nodeFilesOnce(client, chatId)
  return rows
    .filter(({ deleted, role }) => !deleted && (includeParts || !role))
    .map(describeNodeRow)
}
