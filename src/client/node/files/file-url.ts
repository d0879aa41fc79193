import type { ByteTicket, ContractClient } from '../../contract/types'

/** Returns the address at which the node serves bytes, for the address of its link. */
export function nodeHttpOrigin(nodeUrl: string): string {
  const url = new URL('/', nodeUrl)
  url.protocol = url.protocol === 'wss:' ? 'https:' : 'http:'
  return url.href
}

/** Returns an address from which a file can be read for a while. Rejects if the node refuses. */
export async function fileOpenUrl(
  facade: Pick<ContractClient, 'command'>,
  nodeUrl: string,
  chatId: string,
  fileId: string,
): Promise<string> {
  const params = { chat: chatId, file: fileId }
  const answer = await facade.command('file.open', params, { origin: 'auto' })
  if (!answer.ok)
    throw new Error(`узел не дал байты файла ${fileId}: ${answer.code} ${answer.message}`)
  return ticketUrl(nodeUrl, answer.value)
}

function ticketUrl(nodeUrl: string, { url, token }: Pick<ByteTicket, 'url' | 'token'>): string {
  const address = new URL(url, nodeHttpOrigin(nodeUrl))
  address.searchParams.set('t', token)
  return address.href
}
