/*
 * Keeps a view of the shared folder in step with the chat that `chatId` returns. Each change of
 * chat stops the earlier subscriptions, clears the state and subscribes to the file rows, then to
 * the collection records once the folder's owner is known. The records, the current path and the
 * limit yield one level of the folder, whose files are joined with their rows by id. Moving about
 * changes just the path and the limit, so it needs no new subscription.
 */
import { computed, shallowRef, watch } from 'vue'
import { logError } from '@/base/errors'
import type { CollectionRecord, FileEntry, StopWatch } from '@/client/contract/types'
import { FILES_COLLECTION_NAME } from '@/folder-sync/paths/files-collection-writer'
import { useChatStore } from '@/stores/chat'
import { collectionOwnerDid } from '@/stores/pins/message-pins'
import {
  chatFolderOf,
  folderLevel,
  folderListingEntry,
  type PreviewFile,
} from './folder-preview-listing'

export const FOLDER_PREVIEW_PAGE_SIZE = 200

/**
 * A "waiting" download was accepted, but its answer has a non-empty `stalled`. "refused" carries
 * the code of a failed command, except for a timeout, which counts as started.
 */
type FetchResult =
  | { kind: 'started' }
  | { kind: 'waiting'; stalled: string }
  | { kind: 'refused'; code: string }

/** Walks through the folder that a chat's members share, and fetches files from it. */
export function useFolderBrowser(chatId: () => string) {
  const { facade } = useChatStore()
  const records = shallowRef<readonly CollectionRecord[]>([])
  const rows = shallowRef<ReadonlyMap<string, FileEntry>>(new Map())
  const ready = shallowRef(false)
  /** Why the folder cannot be shown, or "". */
  const refusal = shallowRef('')
  const at = shallowRef('')
  const limit = shallowRef(FOLDER_PREVIEW_PAGE_SIZE)

  watch(
    chatId,
    (chat, _, onCleanup) => {
      const stops: StopWatch[] = []
      // `open` awaits the owner, and the chat may change meanwhile. This flag tells the late
      // continuation that its run has ended.
      const run = { isOver: false }
      onCleanup(() => {
        run.isOver = true
        for (const stop of stops) stop()
      })
      records.value = []
      rows.value = new Map()
      ready.value = false
      refusal.value = ''
      // The immediate first run gets here before the computed values below exist, so this path may
      // use only the refs above and hoisted functions.
      moveTo('')
      if (chat) void open(chat, stops, run)
    },
    { immediate: true },
  )

  async function open(chat: string, stops: StopWatch[], run: { isOver: boolean }): Promise<void> {
    // A new map replaces the old one on each delivery, because a shallow ref does not notice
    // changes inside a map. Files missing from the delivery disappear with it.
    const onFiles = ({ files }: { files: FileEntry[] }) =>
      (rows.value = new Map(files.map((file) => [file.id, file])))
    try {
      // If this throws, the folder can still be listed, with an undefined row for each file.
      stops.push(facade.watch('files', { chat }, onFiles, { origin: 'auto' }))
    } catch (error) {
      console.warn('[предпросмотр] вид files не подписан:', error)
    }
    const logOwner = logError('[предпросмотр] владелец папки не назван:')
    const owner = await collectionOwnerDid(facade, chat).catch(logOwner)
    // The cleanup has already emptied its work by now if the chat changed, so a subscription added
    // after this point would never be stopped.
    if (run.isOver) return
    if (owner) return readFolder(chat, owner, stops)

    refusal.value = 'no-owner'
    // The creator may become known at any time, for example when the chat's history arrives.
    const stop = facade.watch(
      'members',
      { chat },
      ({ active, former }) => {
        const creator = [...active, ...former].find(({ isCreator }) => isCreator)
        // An empty `refusal` means that the folder is already being read, so later member updates
        // do not subscribe again. If `readFolder` fails, it sets `refusal` anew, and the next
        // update tries once more.
        if (!creator || run.isOver || !refusal.value) return
        refusal.value = ''
        readFolder(chat, creator.did, stops)
      },
      { origin: 'auto' },
    )
    stops.push(stop)
  }

  function readFolder(chat: string, owner: string, stops: StopWatch[]): void {
    const place = { chat, owner, name: FILES_COLLECTION_NAME }
    const onRecords = ({ values }: { values: CollectionRecord[] }) => {
      records.value = values
      // Set even when the delivery is empty, which tells an empty folder from one that has not
      // been read yet.
      ready.value = true
    }
    try {
      stops.push(facade.watch('collection', place, onRecords, { origin: 'auto' }))
    } catch (error) {
      console.warn('[предпросмотр] вид collection не подписан:', error)
      refusal.value = 'no-collection'
    }
  }

  const root = computed(() => chatFolderOf(records.value))
  const listed = computed(() => folderLevel(root.value, at.value, limit.value))
  /** Unchanged files keep their objects, so that a download redraws only its own row. */
  let shown = new Map<string, { record: CollectionRecord; file: PreviewFile }>()
  const files = computed(() => {
    const previous = shown
    // Starting from an empty map drops the files that have left the level, so old entries do not
    // pile up.
    shown = new Map()
    for (const { path, record } of listed.value.files) {
      const row = rows.value.get(record.pointer!.i)
      const before = previous.get(path)
      // Both are compared by identity. Two undefined rows also count as the same, so a file
      // without a row keeps its object too.
      const isSame = before?.record === record && before.file.row === row
      shown.set(path, isSame ? before : { record, file: folderListingEntry(path, record, row) })
    }
    return Array.from(shown.values(), ({ file }) => file)
  })
  // From "docs/old" the way up is "docs". For "docs", `lastIndexOf` gives -1, which becomes 0 and
  // yields "", the root; without `Math.max` the slice would give "doc".
  const level = computed(() => ({
    dirs: listed.value.dirs,
    files: files.value,
    /** The path of the folder above, or undefined at the root. */
    up: at.value ? at.value.slice(0, Math.max(0, at.value.lastIndexOf('/'))) : undefined,
  }))

  function moveTo(path: string): void {
    at.value = path
    limit.value = FOLDER_PREVIEW_PAGE_SIZE
  }

  async function fetchBytes({ fileId }: PreviewFile): Promise<FetchResult> {
    const answer = await facade.command('file.download', { chat: chatId(), file: fileId })
    // A download that takes long goes on after the command has stopped waiting for it.
    if (!answer.ok)
      return answer.code === 'timeout'
        ? { kind: 'started' }
        : { kind: 'refused', code: answer.code }
    const { stalled } = answer.value
    return stalled ? { kind: 'waiting', stalled } : { kind: 'started' }
  }

  return {
    level,
    /** How many files the level has, shown or not. */
    total: computed(() => listed.value.total),
    chatHasFiles: computed(() => rows.value.size > 0),
    at,
    ready,
    refusal,
    enter: moveTo,
    // At the root `up` is undefined, so this stays at the root and just resets the limit.
    goUp: () => moveTo(level.value.up ?? ''),
    showMore: () => (limit.value += FOLDER_PREVIEW_PAGE_SIZE),
    fetchBytes,
  }
}
