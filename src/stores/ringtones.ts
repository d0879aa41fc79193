/*
 * Creates the page's single ringtone library on first use and connects it to the account settings,
 * the storage chat, the file cache, the sound decoder and the native call screen. A ringtone file
 * can be read only once its metadata says it is complete, so the library can either fetch it now
 * or wait for it to arrive. Decoding and the default native sound load their modules on demand.
 */
import { effectScope, watch } from 'vue'
import { logError } from '@/base/errors'
import { catalogChoice } from '@/calls/ringtones/catalog-choice'
import { RingtoneError } from '@/calls/ringtones/ringtone-error'
import { RingtoneLibrary, type RingtoneSettings } from '@/calls/ringtones/ringtone-library'
import { hasNativeCalls, setNativeRingtone } from '@/calls/native-calls'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { RING_EXPIRY_MS } from '@/protocol/events/calls'
import { db } from '@/storage/database'
import { changeSettings } from '@/storage/settings/actions'
import { firstLocalUser } from '@/storage/user/local-user'
import { useChatStore } from './chat'
import { sendFile, storageChat } from './chat/storage-chat'
import { fileDescription } from './files/file-descriptions'
import { useFileMetadata } from './files/use-file-metadata'

let library: RingtoneLibrary | undefined

/** Returns the page's ringtone library. */
export const getRingtoneLibrary = (): RingtoneLibrary => (library ??= createRingtoneLibrary())

function createRingtoneLibrary(): RingtoneLibrary {
  return new RingtoneLibrary({
    db,
    async readSettings(): Promise<RingtoneSettings> {
      return (await firstLocalUser(db))?.settings ?? {}
    },
    async writeSettings(patch) {
      // Reading without an account yields empty settings, but a write would have nowhere to go, so
      // it fails loudly.
      if (!(await firstLocalUser(db))) throw new Error('There is no account to keep the ringtone')
      await changeSettings({ ...patch })
    },
    storageChat,
    sendFile: (chatId, file) => sendFile(file, chatId),
    async fetchFile(chatId, fileId) {
      // The download must finish first, because `readFile` returns undefined for a file that is
      // not complete.
      await useChatStore().ensureFileHere(fileId, chatId)
      return readFile(chatId, fileId)
    },
    readFile,
    awaitFile,
    decode: decodeRingtone,
    publishNative: hasNativeCalls() ? publishNative : null,
  })
}

async function readFile(chatId: string, fileId: string): Promise<File | undefined> {
  const row = await fileDescription(fileId, chatId)
  // A row of another chat, a deleted file and a partial download all count as no file.
  if (row?.chatId !== chatId || row.isDeleted || row.downloadStatus !== 'complete') return undefined
  const lease = await getMediaBlobCache().acquire(fileId, chatId)
  lease?.release()
  return lease && new File([lease.blob], row.name, { type: row.mime })
}

/** The file is announced at any time, and may take longer still to arrive. */
function awaitFile(chatId: string, fileId: string, onArrived: () => void): () => void {
  // Detached, so the wait outlives the component that started it. It ends only when the file
  // arrives or the caller runs the returned function.
  const scope = effectScope(true)
  scope.run(() => {
    const files = useFileMetadata([fileId], [chatId])
    const statusOf = () => files.get(fileId)?.downloadStatus
    watch(
      statusOf,
      (status) => {
        // No metadata yet means the file is not announced; the watcher runs again once a status
        // appears.
        if (!status) return
        // Each change to another unfinished status asks for the file again. A failure is only
        // logged, and the watcher stays.
        if (status !== 'complete')
          return void useChatStore()
            .ensureFileHere(fileId, chatId)
            .catch(logError('[Ringtones] The own file was not downloaded:'))
        // Stopped first, so that later status changes cannot report the arrival twice. If the
        // status is complete from the start, `onArrived` runs before `awaitFile` returns.
        scope.stop()
        onArrived()
      },
      { immediate: true },
    )
  })
  return () => scope.stop()
}

async function decodeRingtone(file: Blob): Promise<AudioBuffer> {
  const { decodeSound, SoundTooLongError } = await import('@/calls/sound/decode-sound')
  // The limit is in seconds: a ringtone need not outlast the ring itself. Only a sound that is too
  // long becomes a `RingtoneError`; other errors pass through unchanged.
  return decodeSound(file, RING_EXPIRY_MS / 1000).catch((error: unknown) => {
    throw error instanceof SoundTooLongError ? new RingtoneError('too_large', error) : error
  })
}

async function publishNative(file: Blob | undefined): Promise<void> {
  // With no file, the native side gets the catalog's incoming choice instead.
  if (file) return setNativeRingtone(new Uint8Array(await file.arrayBuffer()))
  const { nativeRingtoneBytes } = await import('@/calls/sound/native-ringtone-bytes')
  await setNativeRingtone(await nativeRingtoneBytes(catalogChoice.incoming))
}
