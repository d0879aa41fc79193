/*
 * Converts the node's state for views that are not tied to one watched chat. The mappers therefore
 * need no context, and rows that concern a chat carry its id themselves. Settings with a fixed set
 * of values go through `oneOf`, whereas states and kinds mostly accept any non-empty string. No
 * rows are cached, so each call returns new objects.
 */
import { asFiniteNumber, asNonEmptyString, omitNullish } from '@/base/values'
import { fieldsOf, recordsIn } from '@/protocol/encoding'
import type { ViewValues } from '../../contract/types'
import type { QueueSource } from '../../contract/commands'
import { givenRecord, ifTrue, type NodeRecord, numberOf, oneOf, textOf } from '../readers'

/**
 * The modes that `queueValue` lets through; another mode is left out of the value, so a new one
 * must be added here to reach the page.
 */
export const QUEUE_MODES = ['down', 'up', 'one', 'shuffle', 'stop'] as const

/**
 * An unknown direction becomes 'both' and an unknown serve mode 'copy', so these two fields are
 * always set to a value that the page knows. The state is not checked in this way: only a missing
 * one becomes 'idle'.
 */
export const foldersValue = (state: NodeRecord): ViewValues['folders'] => ({
  folders: recordsIn(state.folders).map((folder) => {
    // Each counter is read on its own, so the result has all five even if the node sent only some.
    const totals = fieldsOf(folder.totals)
    return {
      id: textOf(folder.id),
      chat: textOf(folder.chat),
      path: textOf(folder.path),
      label: textOf(folder.label),
      enabled: folder.enabled === true,
      direction: oneOf(['both', 'toChat', 'toFolder'], folder.direction) ?? 'both',
      serveMode: oneOf(['copy', 'in-place'], folder.serveMode) ?? 'copy',
      state: asNonEmptyString(folder.state) ?? 'idle',
      createdAt: numberOf(folder.createdAt),
      totals: {
        uploaded: numberOf(totals.uploaded),
        downloaded: numberOf(totals.downloaded),
        failed: numberOf(totals.failed),
        blocked: numberOf(totals.blocked),
        skipped: numberOf(totals.skipped),
      },
      recentRejections: recordsIn(folder.recentRejections).map(({ name, reason, side, at }) => ({
        name: textOf(name),
        reason: textOf(reason),
        side: oneOf(['toChat', 'toFolder'], side) ?? 'toChat',
        at: numberOf(at),
      })),
      ...omitNullish({
        lastRunAt: asFiniteNumber(folder.lastRunAt),
        serveRefusal: asNonEmptyString(folder.serveRefusal),
        rulesToChat: givenRecord(folder.rulesToChat),
        rulesToFolder: givenRecord(folder.rulesToFolder),
      }),
    }
  }),
})

export const keepersValue = (state: NodeRecord): ViewValues['keepers'] => ({
  keepers: recordsIn(state.keepers).map(({ id, name, chat }) => ({
    id: textOf(id),
    ...omitNullish({ name: asNonEmptyString(name), chat: asNonEmptyString(chat) }),
  })),
})

/**
 * Counts are passed on as reported. `chunksHave` is not compared with `chunksTotal`, so a caller
 * that works out a share must handle a total of zero itself.
 */
export const downloadsValue = (state: NodeRecord): ViewValues['downloads'] => ({
  downloads: recordsIn(state.downloads).map((download) => ({
    file: textOf(download.file),
    chat: textOf(download.chat),
    name: textOf(download.name),
    size: numberOf(download.size),
    attempts: numberOf(download.attempts),
    chunksHave: numberOf(download.chunksHave),
    chunksTotal: numberOf(download.chunksTotal),
    kind: asNonEmptyString(download.kind) ?? 'files',
    state: asNonEmptyString(download.state) ?? 'queued',
    ...omitNullish({
      reason: asNonEmptyString(download.reason),
      retryAt: asFiniteNumber(download.retryAt),
    }),
  })),
})

/**
 * Whatever is not 'playing' counts as 'idle'. `current` is tested before it is converted, because
 * `queueEntryOf` returns an entry for any record and would otherwise show a blank track when there
 * is none.
 */
export const queueValue = (state: NodeRecord): ViewValues['queue'] => ({
  state: state.state === 'playing' ? 'playing' : 'idle',
  upcoming: recordsIn(state.upcoming).map(queueEntryOf),
  ...omitNullish({
    source: queueSourceOf(fieldsOf(state.source)),
    mode: oneOf(QUEUE_MODES, state.mode),
    current: state.current ? queueEntryOf(fieldsOf(state.current)) : undefined,
  }),
})

/**
 * Shared by the current entry and the upcoming ones, so both have the same shape. An entry is
 * ready only if the node says exactly true.
 */
const queueEntryOf = ({ chat, file, name, mime, ready }: NodeRecord) => ({
  chat: textOf(chat),
  file: textOf(file),
  name: textOf(name),
  mime: textOf(mime),
  ready: ready === true,
})

/**
 * The kind decides which fields are read: { kind: 'chat', chat: 'c1', name: 'x' } gives only the
 * kind and the chat, while a playlist also gets its owner and name. Another kind gives undefined,
 * and the queue then has no source.
 */
function queueSourceOf(source: NodeRecord): QueueSource | undefined {
  const chat = textOf(source.chat)
  if (source.kind === 'chat') return { kind: 'chat', chat }
  if (source.kind !== 'playlist') return undefined
  const playlist = { owner: textOf(source.owner), name: textOf(source.name) }
  return {
    kind: 'playlist',
    chat,
    ...playlist,
    ...omitNullish({ shuffle: ifTrue(source.shuffle) }),
  }
}
