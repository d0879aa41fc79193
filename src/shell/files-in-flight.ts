import { until } from '@vueuse/core'
import { shallowReactive } from 'vue'
import { logError } from '@/base/errors'
import { randomUuid } from '@/base/uuid'
import { nodeFacade } from '@/client/node/current-node'
import { translate } from '@/locales'
import { localStorageKeys } from '@/platform/local-storage'
import { awaitPageNote, keepPageNote, takePageNote } from '@/platform/tabs/page-notes'
import { useChatStore } from '@/stores/chat'
import { listNames } from '@/text/list-names'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'
import { showOutcome } from './dialogs/toast'

/** Followed by the chat's id and a space, unless a note belongs to no single chat, and by a random id. */
const NOTE_PREFIX = 'kiv-sending-files:'
/** The files of each running `whileSendingFiles` that have not been accepted yet. */
const sendings = shallowReactive(new Map<string, { chat: string; names: readonly string[] }>())

const sendingsTo = (chat: string) =>
  [...sendings.values()].filter((sending) => sending.chat === chat && sending.names.length)

/** Names the files sent to a chat and not shown in it yet, in one text for each sending. Reactive. */
export const filesInFlight = (chat: string): string[] =>
  sendingsTo(chat).map(({ names }) => names.join(', '))

/** Names the same files one by one. */
export const namesInFlight = (chat: string): string[] =>
  sendingsTo(chat).flatMap(({ names }) => names)

/**
 * If the page closes before the returned function is called, the next page says that these were not
 * sent: phones close apps in the background without asking.
 */
export const noteUnsent = (names: readonly string[], key = NOTE_PREFIX + randomUuid()) =>
  keepPageNote(key, names)

/**
 * Sends files. When some have been accepted, `send` calls `onTaken` with the names of the others. If the
 * page closes before `send` ends, the next one says that they were not sent.
 */
export async function whileSendingFiles<Result>(
  chat: string,
  names: readonly string[],
  send: (onTaken: (unsent: readonly string[]) => void) => Promise<Result>,
): Promise<Result> {
  const key = `${NOTE_PREFIX}${chat} ${randomUuid()}`
  const changeNote = noteUnsent(names, key)
  sendings.set(key, { chat, names })
  try {
    return await send((unsent) => {
      sendings.set(key, { chat, names: unsent })
      // A local node sends what it has accepted without the page.
      if (nodeFacade()) changeNote(unsent)
    })
  } finally {
    sendings.delete(key)
    changeNote()
  }
}

/**
 * Tells the user which files closed pages were still sending. Another tab may be closed later, so this
 * looks again whenever the user comes to this one.
 */
export function watchLostFiles(): void {
  const report = logError('[Files] Lost files not told:')
  tellLostFiles().catch(report)
  globalThis.addEventListener?.('focus', () => {
    for (const key of localStorageKeys(NOTE_PREFIX)) tell([key], awaitPageNote).catch(report)
  })
}

export const tellLostFiles = (): Promise<void> => tell(localStorageKeys(NOTE_PREFIX), takePageNote)

/** How long a report waits for the chat list, which does not come while a local node is away. */
const LIST_WAIT_MS = 3000

async function tell(keys: string[], take: (key: string) => Promise<unknown>): Promise<void> {
  if (!keys.length) return
  const store = useChatStore()
  // The notes are taken only then. If this page closes earlier, the next one tells of them.
  await until(() => store.chatsSnapshotSeen).toBe(true, { timeout: LIST_WAIT_MS })
  const lost = await Promise.all(
    keys.map(async (key) => {
      const names = await take(key)
      return Array.isArray(names) && names.length ? withChat(listNames(names), key) : []
    }),
  )
  const files = lost.flat().join(', ')
  if (files) showOutcome('danger', translate('share.send_failed', { files }))
}

function withChat(files: string, key: string): string {
  const title = useChatStore().rowOf(key.slice(NOTE_PREFIX.length).split(' ')[0])?.title
  const chat = title && shortLabel(title, NAME_MAX_CHARS)
  return chat ? translate('share.files_to_chat', { files, chat }) : files
}
