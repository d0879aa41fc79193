import { pickedMime } from '@/files/describe/media-types'
import type { ContractAttachment, ContractClient } from '../../contract/types'
import { nodeHttpOrigin } from './file-url'

/** Hands a file's bytes to the node, which keeps them for a following "file.send". */
export async function uploadToNode(
  client: Pick<ContractClient, 'command'>,
  endpointUrl: string,
  file: File,
): Promise<ContractAttachment> {
  const { name, size } = file
  const mime = pickedMime(name, file.type)
  const ticket = await client.command('upload.begin', { name, mime, size })
  if (!ticket.ok)
    throw new Error(`узел не выдал билет на приём файла: ${ticket.code} ${ticket.message}`)
  const { id, url, token } = ticket.value
  const response = await fetch(new URL(url, nodeHttpOrigin(endpointUrl)), {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': mime },
    body: file,
  })
  if (!response.ok) {
    const reason = await response.text()
    throw new Error(`узел не принял байты ${name}: HTTP ${response.status} ${reason}`)
  }
  return { name, mime, size, bytes: { kind: 'staged', id } }
}
