import { SingleFlight } from '@/base/single-flight'
import type { MediaSources } from '@/files/cache/media-sources'
import type { RangeReader } from '@/files/chunks/range-reader'
import { isHttpUrl } from '@/files/describe/playback-support'
import type { ContractClient } from '../../contract/types'
import { nodeFileChat, nodeFileRow } from './file-rows'
import { fileOpenUrl, nodeHttpOrigin } from './file-url'

export interface NodeBytesContext {
  facade: () => ContractClient | null
  /** Returns the address of the link to the node, or undefined while there is none. */
  facadeUrl: () => Promise<string | undefined>
}

const pulls = new SingleFlight<ContractClient, void>()

/** Asks the node to download a file. Resolves when it has ended, and never rejects. */
export async function pullBytes(
  facade: ContractClient,
  fileId: string,
  chatId: string,
): Promise<void> {
  const row = nodeFileRow(fileId)
  if (row?.state === 'complete' || row?.deleted) return
  await pulls.share(facade, fileId, async () => {
    try {
      const params = { chat: chatId, file: fileId }
      const answer = await facade.command('file.download', params, { origin: 'auto' })
      if (answer.ok) return
      const { code, message } = answer
      if (code === 'timeout')
        console.warn('[Медиа] байты ещё едут, срок команды истёк', fileId, chatId)
      else console.warn('[Медиа] узел не привёл байты', fileId, code, message)
    } catch (error) {
      console.warn('[Медиа] просьба о байтах сорвалась', fileId, error)
    }
  })
}

/**
 * Returns an address from which a file can be read, in ranges too. The node then fetches what it
 * lacks. With `whole`, resolves only once the node has the whole file or has given up.
 */
export async function nodeFileUrl(
  { facade, facadeUrl }: NodeBytesContext,
  fileId: string,
  chatId = nodeFileChat(fileId),
  { whole = false } = {},
): Promise<string | undefined> {
  const node = facade()
  const base = node && chatId && (await facadeUrl())
  if (!base) return undefined
  const pulling = pullBytes(node, fileId, chatId)
  if (whole) await pulling
  try {
    return await fileOpenUrl(node, base, chatId, fileId)
  } catch (error) {
    console.warn('[Медиа] узел не дал байты', fileId, error)
    return undefined
  }
}

/** Reads files through the local node. */
export const nodeMediaDeps = (context: NodeBytesContext): MediaSources => ({
  async load(fileId, chatId) {
    const url = await nodeFileUrl(context, fileId, chatId, { whole: true })
    if (!url) return undefined
    const response = await fetch(url)
    if (response.ok) {
      const bytes = await response.blob()
      // A response can name a list of types, of which the browser takes the last.
      return bytes.slice(0, bytes.size, nodeFileRow(fileId)?.mime ?? bytes.type)
    }
    console.warn('[Медиа] узел не отдал файл', fileId, response.status)
    return undefined
  },

  openStreamUrl: (fileId, chatId) => nodeFileUrl(context, fileId, chatId),

  // A node that is away may come back under the same address.
  async isStreamLost(url) {
    const base = await context.facadeUrl()
    return base !== undefined && isHttpUrl(url) && !url.startsWith(nodeHttpOrigin(base))
  },

  async openRange(fileId, chatId) {
    const { size = 0 } = nodeFileRow(fileId) ?? {}
    const url = size > 0 && (await nodeFileUrl(context, fileId, chatId))
    return url ? httpRangeReader(url, size) : undefined
  },
})

export const httpRangeReader = (url: string, size: number): RangeReader => ({
  size,
  async read(offset, length) {
    if (length <= 0 || offset >= size) return new Uint8Array()
    const last = Math.min(offset + length, size) - 1
    const response = await fetch(url, { headers: { range: `bytes=${offset}-${last}` } })
    if (!response.ok)
      throw new Error(`узел не отдал диапазон ${offset}-${last}: HTTP ${response.status}`)
    return new Uint8Array(await response.arrayBuffer())
  },
})

/** Returns a whole file, or undefined if it cannot be had. */
export async function nodeFileBytes(
  context: NodeBytesContext,
  chatId: string,
  fileId: string,
): Promise<Blob | undefined> {
  try {
    return await nodeMediaDeps(context).load(fileId, chatId)
  } catch (error) {
    console.warn('[Медиа] узел не дал байты', fileId, error)
    return undefined
  }
}
