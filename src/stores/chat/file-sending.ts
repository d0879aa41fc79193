import { localUser } from '@/account/current-user'
import { errorMessageOf } from '@/base/errors'
import { sleep } from '@/base/sleep'
import { omitNullish } from '@/base/values'
import type {
  AttachmentPart,
  CommandAnswer,
  CommandParams,
  ContractAttachment,
  ContractClient,
  NodeClient,
  StopWatch,
} from '@/client/contract/types'
import { nodeFacade } from '@/client/node/current-node'
import { once } from '@/client/contract/once'
import { pickedBytes, type PickedFile } from '@/files/describe/picked-file'
import { RefusedError } from '@/locales/refusal-words'
import { PARTS_INFO_SOURCE, partLinksOf, withPartLink } from '@/protocol/events/file-info'
import { settingOrDefault } from '@/storage/settings/registry'
import { composerFormatOf } from '@/text/detect-composer-format'
import { fileDescription } from '../files/file-descriptions'
import { nodeFiles, type PreparedFiles, type SendFilesOptions } from '../files/ports'
import { orderAttachments } from './attachment-order'
import { answerUnlessLost, LATE_WORK_MS } from './node-command'
import { logRefusal } from './refusals'
import type { FileSendOutcome } from './types'

type SendAnswer = CommandAnswer<{ fileIds: string[] }>

const refusal = (code: 'bad-params' | 'internal', message: string) =>
  ({ ok: false, code, message }) as const

export async function sendFilesTo(
  contract: ContractClient,
  chat: string,
  files: readonly PickedFile[],
  text?: string,
  options?: SendFilesOptions,
): Promise<SendAnswer> {
  return send(contract, chat, orderAttachments(files), text, options)
}

export async function attachPartTo(
  contract: ContractClient,
  chat: string,
  ownerId: string,
  file: PickedFile,
  { kind, lang }: { kind: string; lang?: string | undefined },
): Promise<CommandAnswer<unknown>> {
  const noOwner = refusal('bad-params', 'Нет вложения, к которому прикрепляют')
  if (!(await fileDescription(ownerId, chat))) return noOwner
  const answer = await send(contract, chat, [{ file, part: { of: ownerId, role: kind } }])
  if (!answer.ok) return answer
  const [id] = answer.value.fileIds
  if (!id) return refusal('internal', 'Реализация не назвала вложение части')
  const { errors } = await fileSendOutcome(contract, chat, [id])
  if (errors[0] !== undefined) return refusal('internal', errors[0])

  // The new list replaces the file's old one, so it must not be built from a file that is not found.
  const owner = await fileDescription(ownerId, chat)
  if (!owner) return noOwner
  const r = withPartLink(partLinksOf(owner.info), { k: kind, id, ...omitNullish({ lang }) })
  const info = [{ t: PARTS_INFO_SOURCE, v: {}, r }]
  return logRefusal('file.info', await contract.command('file.info', { chat, file: ownerId, info }))
}

/** Resolves when each of the files has been sent or has failed, whichever chat is open by then. */
export function fileSendOutcome(
  contract: Pick<ContractClient, 'watch' | 'supports'>,
  chat: string,
  fileIds: readonly string[],
): Promise<FileSendOutcome> {
  // A node that does not tell how sending goes has taken the files.
  if (!contract.supports('sending'))
    return Promise.resolve({ sentCount: fileIds.length, errors: [], unsent: [] })
  let stop: StopWatch | undefined
  const outcome = new Promise<FileSendOutcome>((resolve) => {
    stop = contract.watch('sending', { chat }, ({ sending }) => {
      const rows = sending.filter(({ id }) => fileIds.includes(id))
      if (rows.some(({ phase }) => phase !== 'done' && phase !== 'failed')) return
      // A file without a row was sent: the rows of failed files are kept much longer.
      const failed = rows.filter(({ phase }) => phase === 'failed')
      const errors = failed.map(({ error = '' }) => error)
      const unsent = failed.map(({ name }) => name)
      resolve({ sentCount: fileIds.length - errors.length, errors, unsent })
    })
  })
  return outcome.finally(() => stop?.())
}

/**
 * Runs `send` and resolves with the ids of its files once all of them have reached the chat. Rejects
 * if the command is refused or a file fails.
 */
export async function sendFilesAwaitingOutcome(
  contract: Pick<ContractClient, 'watch' | 'supports'>,
  chat: string,
  send: () => Promise<SendAnswer>,
): Promise<string[]> {
  const answer = await send()
  if (!answer.ok) throw new RefusedError(answer)
  const { fileIds } = answer.value
  if (!fileIds.length) throw new Error('отправка вернулась без вложений')
  const { errors } = await fileSendOutcome(contract, chat, fileIds)
  if (errors.length) throw new Error(errors[0] || `вложение ${fileIds[0]} не ушло`)
  return fileIds
}

async function send(
  contract: ContractClient,
  chat: string,
  batch: readonly { file: PickedFile; part?: AttachmentPart }[],
  text?: string,
  options: SendFilesOptions = {},
): Promise<SendAnswer> {
  if (!chat) return refusal('bad-params', 'Нет чата')
  const { edits } = options
  // The markup of a caption is read like that of any other text.
  const choice = settingOrDefault(localUser()?.settings, 'composerFormat')
  const format = text && composerFormatOf(text, choice)
  const words = omitNullish({ text, edits, title: edits?.title, artist: edits?.artist })
  try {
    return await sendPrepared(contract, async () => {
      const prepared = await prepareFiles(batch, options)
      const attachments = prepared.attachments.map((attachment, index) => ({
        ...attachment,
        ...omitNullish({ part: batch[index]?.part }),
      }))
      return { chat, ...prepared, attachments, ...words, ...(format && { format }) }
    })
  } catch (error) {
    console.error('[ChatStore] The attachments could not be read:', error)
    return refusal('internal', errorMessageOf(error) ?? String(error))
  }
}

/** Sends what `prepare` returns. Rejects if that does. */
export async function sendPrepared(
  contract: Pick<ContractClient, 'command'>,
  prepare: () => Promise<CommandParams['file.send']>,
): Promise<SendAnswer> {
  const node = nodeFiles()
  const send = async (): Promise<SendAnswer> => {
    const params = await prepare()
    for (;;) {
      const client = nodeFacade()
      const answer = await (client
        ? sendThroughNode(client, params)
        : contract.command('file.send', params))
      // An idle node locks itself, also while the user waits for a long upload.
      if (!node || answer.ok || answer.code !== 'sealed') return answer
      await node.whenReopened()
    }
  }
  const answer = await send()
  // A node that has restarted since the upload no longer has the bytes.
  const isForgotten = node && !answer.ok && answer.code === 'not-found'
  return logRefusal('file.send', isForgotten ? await send() : answer)
}

/** Sends files. If the node restarts before its answer, looks in the chat whether it has taken them. */
async function sendThroughNode(
  node: NodeClient,
  params: CommandParams['file.send'],
): Promise<SendAnswer> {
  const since = Date.now()
  const answer = await answerUnlessLost(node, 'file.send', params)
  if (answer) return answer
  await sleep(LATE_WORK_MS)
  const { files } = await once(node, 'files', { chat: params.chat, includeParts: true })
  const taken = params.attachments.flatMap(
    ({ name, size }) =>
      files.find(
        (file) => file.name === name && file.size === size && Number(file.createdAt) >= since,
      )?.id ?? [],
  )
  return taken.length === params.attachments.length
    ? { ok: true, value: { fileIds: taken } }
    : { ok: false, code: 'not-found', message: 'Узел перезапустился и не взял вложения' }
}

async function prepareFiles(
  batch: readonly { file: PickedFile; part?: AttachmentPart }[],
  options: SendFilesOptions,
): Promise<PreparedFiles> {
  const node = nodeFiles()
  const files = batch.map(({ file }) => file)
  // A node needs no description of a file that is added to one sent earlier.
  const isLatePart = batch.some(({ part }) => part && 'of' in part)
  if (node && !isLatePart) return node.prepare(files, options)
  const { artwork } = options
  return {
    attachments: await Promise.all(files.map(toAttachment)),
    ...(artwork && { artwork: await toAttachment(artwork) }),
  }
}

/** Turns a picked file into an attachment of the "file.send" command. */
export async function toAttachment(file: PickedFile): Promise<ContractAttachment> {
  const node = nodeFiles()
  if (node) return node.attach(file)
  const { name, mime, size } = file
  return { name, mime, size, bytes: { kind: 'blob', blob: await pickedBytes(file) } }
}
