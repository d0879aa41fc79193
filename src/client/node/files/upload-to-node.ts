import { pickedMime } from '@/files/describe/media-types'
import type {
  CommandParams,
  CommandValues,
  ContractAttachment,
  NodeClient,
} from '../../contract/types'
import type { NodeEndpoint } from '../link/transport'
import { nodeHttpOrigin } from './file-url'

const MAX_ATTEMPTS = 3

export type UploadClient = Pick<NodeClient, 'command' | 'onReopen'>

/** An upload failed as it does when the node restarts. */
class UploadCutOff extends Error {
  override readonly name = 'UploadCutOff'
}

/**
 * Hands a file's bytes to the node, which keeps them for a following "file.send". If the node
 * restarts meanwhile, the upload starts again once it is back.
 */
export async function uploadToNode(
  client: UploadClient,
  findEndpoint: () => Promise<NodeEndpoint>,
  file: File,
): Promise<ContractAttachment> {
  const { name, size } = file
  const mime = pickedMime(name, file.type)
  for (let attempt = 1; ; attempt++) {
    try {
      const ticket = await takeTicket(client, { name, mime, size })
      await post(findEndpoint, ticket, file, mime)
      return { name, mime, size, bytes: { kind: 'staged', id: ticket.id } }
    } catch (error) {
      if (!(error instanceof UploadCutOff) || attempt === MAX_ATTEMPTS) throw error
      console.warn('[nodeFiles] An upload starts again:', error.message)
    }
  }
}

/** Asks for a place for the file. Waits for the user if the node has to be unlocked first. */
async function takeTicket(
  client: UploadClient,
  params: CommandParams['upload.begin'],
): Promise<CommandValues['upload.begin']> {
  for (;;) {
    const answer = await client.command('upload.begin', params)
    if (answer.ok) return answer.value
    const { code, message } = answer
    if (code !== 'sealed') {
      const reason = `узел не выдал билет на приём файла: ${code} ${message}`
      throw code === 'timeout' ? new UploadCutOff(reason) : new Error(reason)
    }
    await whenReopened(client)
  }
}

/** Resolves once the node is connected again, or the user has unlocked it. */
export const whenReopened = (client: Pick<NodeClient, 'onReopen'>): Promise<void> =>
  new Promise((resolve) => {
    const stop = client.onReopen(() => {
      stop()
      resolve()
    })
  })

async function post(
  findEndpoint: () => Promise<NodeEndpoint>,
  { url, token }: CommandValues['upload.begin'],
  file: File,
  mime: string,
): Promise<void> {
  const endpoint = await findEndpoint()
  if (endpoint.url === undefined)
    throw new UploadCutOff(`узел не назвал адрес: ${endpoint.reason || 'причина не названа'}`)
  const response = await fetch(new URL(url, nodeHttpOrigin(endpoint.url)), {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': mime },
    body: file,
  }).catch((error: unknown) => {
    throw new UploadCutOff(`узел не принял байты ${file.name}: ${String(error)}`)
  })
  if (response.ok) return
  const reason = `узел не принял байты ${file.name}: HTTP ${response.status} ${await response.text()}`
  // A restarted node does not know the tickets that it issued before.
  throw response.status === 403 ? new UploadCutOff(reason) : new Error(reason)
}
