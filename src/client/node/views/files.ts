/*
 * Converts the node's file records into the rows of a chat's file list. `filesValue` does so
 * through the row cache, and the timeline calls `fileRowOf` directly for files attached to
 * messages, so a change to that function shows in both places.
 */
import { asNonEmptyString, omitNullish } from '@/base/values'
import { fieldsOf, recordsIn } from '@/protocol/encoding'
import { readFileInfo } from '@/protocol/events/file-info'
import type { FileEntry, FileHolder, ViewValues } from '../../contract/types'
import {
  ifTrue,
  nodeMicrosDate,
  type NodeRecord,
  numberOf,
  numbersOf,
  oneOf,
  positiveNumber,
  textOf,
} from '../readers'
import type { ViewContext } from './view-context'

/**
 * The rows contain the chat's id, yet no basis is passed for it. That holds only while a cache
 * serves a single chat, as one belonging to a single watch does.
 */
export function filesValue(state: NodeRecord, { params, rows }: ViewContext): ViewValues['files'] {
  const chatId = textOf(params.chat)
  return { chatId, files: rows.map(recordsIn(state.files), (file) => fileRowOf(file, chatId)) }
}

/**
 * A file whose state is missing or unknown is shown as 'announced', so the page claims no more
 * about it than that it exists.
 */
export function fileRowOf(file: NodeRecord, chatId: string): FileEntry {
  // Only the author's id is kept, and an author without one is left out altogether.
  const author = asNonEmptyString(fieldsOf(file.author).id)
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
      hash: asNonEmptyString(file.hash),
      author: author ? { id: author } : undefined,
      holders: holders.length ? holders : undefined,
      role: asNonEmptyString(file.role),
      partOf: asNonEmptyString(file.partOf),
      autoSkip: oneOf(['age', 'size'], file.autoSkip),
      stalled: asNonEmptyString(file.stalled),
      downloading: ifTrue(file.downloading),
      title: asNonEmptyString(file.title),
      artist: asNonEmptyString(file.artist),
      thumbId: asNonEmptyString(file.thumbId),
      coverId: asNonEmptyString(file.coverId),
      duration: positiveNumber(file.duration),
      width: positiveNumber(file.width),
      height: positiveNumber(file.height),
      waveform: Array.isArray(file.waveform) ? numbersOf(file.waveform) : undefined,
      // The blocks come from other members, and the node passes them on unread.
      info: readFileInfo(file.info),
    }),
  }
}

/**
 * Drops holders without an id: [{ id: 'a', claimed: 3 }, { claimed: 1 }] gives one holder. If none
 * remain, `fileRowOf` omits the field.
 */
const fileHoldersOf = (holders: unknown): FileHolder[] =>
  recordsIn(holders).flatMap(({ id, claimed, device }) =>
    asNonEmptyString(id)
      ? [
          {
            id: textOf(id),
            claimed: numberOf(claimed),
            ...omitNullish({ device: asNonEmptyString(device) }),
          },
        ]
      : [],
  )
