import { omitNullish } from '@/base/values'
import { readFileInfo } from '@/protocol/events/file-info'
import type { FileEntry, FileHolder, ViewValues } from '../../contract/types'
import {
  givenText,
  ifTrue,
  nodeMicrosDate,
  type NodeRecord,
  numberOf,
  numbersOf,
  oneOf,
  positiveNumber,
  recordOf,
  recordsOf,
  textOf,
} from '../readers'
import type { ViewContext } from './view-context'

export function filesValue(state: NodeRecord, { params, rows }: ViewContext): ViewValues['files'] {
  const chatId = textOf(params.chat)
  return { chatId, files: rows.map(recordsOf(state.files), (file) => fileRowOf(file, chatId)) }
}

export function fileRowOf(file: NodeRecord, chatId: string): FileEntry {
  const author = givenText(recordOf(file.author).id)
  const holders = fileHoldersOf(file.holders)
  return {
    id: textOf(file.id),
    chatId,
    name: textOf(file.name),
    mime: textOf(file.mime),
    size: numberOf(file.size),
    state: oneOf(['complete', 'partial', 'announced'], file.state) ?? 'announced',
    chunksHave: numberOf(file.chunksHave),
    chunksTotal: numberOf(file.chunksTotal),
    deleted: file.deleted === true,
    createdAt: nodeMicrosDate(file.ts),
    ...omitNullish({
      hash: givenText(file.hash),
      author: author ? { id: author } : undefined,
      holders: holders.length ? holders : undefined,
      role: givenText(file.role),
      partOf: givenText(file.partOf),
      autoSkip: oneOf(['age', 'size'], file.autoSkip),
      stalled: givenText(file.stalled),
      downloading: ifTrue(file.downloading),
      title: givenText(file.title),
      artist: givenText(file.artist),
      thumbId: givenText(file.thumbId),
      coverId: givenText(file.coverId),
      duration: positiveNumber(file.duration),
      width: positiveNumber(file.width),
      height: positiveNumber(file.height),
      waveform: Array.isArray(file.waveform) ? numbersOf(file.waveform) : undefined,
      // The blocks come from other members, and the node passes them on unread.
      info: readFileInfo(file.info),
    }),
  }
}

const fileHoldersOf = (holders: unknown): FileHolder[] =>
  recordsOf(holders).flatMap(({ id, claimed, device }) =>
    givenText(id)
      ? [
          {
            id: textOf(id),
            claimed: numberOf(claimed),
            ...omitNullish({ device: givenText(device) }),
          },
        ]
      : [],
  )
