import {
  assertFullInfoSize,
  fullFileInfoRef,
  mergeFullFileInfo,
  parseFullFileInfo,
} from '@/protocol/events/file-info'
import type { InfoBlock } from '@/protocol/types'
import { type NodeBytesContext, nodeFileBytes } from './file-bytes'
import type { NodeFileRecord } from './describe-file'
import { findNodeFile } from './find-file'

/** The side files that have been read, or are being read. Failures are not kept. */
const loads = new Map<string, Promise<InfoBlock[] | undefined>>()

/**
 * Returns a file's full info list, or its inline list if the side file cannot be read. Rejects if the
 * side file is too large.
 */
export async function nodeFullInfo(
  context: NodeBytesContext,
  { chatId, info }: Pick<NodeFileRecord, 'chatId' | 'info'>,
): Promise<InfoBlock[] | undefined> {
  const sideFileId = fullFileInfoRef(info)?.id
  const client = context.facade()
  const sideFile = sideFileId && client && (await findNodeFile(client, sideFileId, chatId))
  if (!sideFile) return info
  assertFullInfoSize(sideFile)
  const load = loads.get(sideFileId) ?? loadNodeFullInfo(context, chatId, sideFileId)
  loads.set(sideFileId, load)
  const full = await load
  if (!full) loads.delete(sideFileId)
  return mergeFullFileInfo(info, full)
}

async function loadNodeFullInfo(
  context: NodeBytesContext,
  chatId: string,
  sideFileId: string,
): Promise<InfoBlock[] | undefined> {
  const bytes = await nodeFileBytes(context, chatId, sideFileId)
  if (!bytes) {
    console.warn(`[Опись] узел не дал байты полной меты ${sideFileId}`)
    return undefined
  }
  const full = parseFullFileInfo(await bytes.text())
  if (!full) console.warn(`[Опись] файл ${sideFileId} не похож на мету`)
  return full
}
