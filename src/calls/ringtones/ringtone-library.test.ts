/*
 * Runs the real ringtone library against in-memory settings, files and decoding, and checks what
 * it leaves in `ringtoneState` and `catalogChoice`. Those two are shared by the whole module, so
 * after two devices were started they show what the library that settled last has set. Each device
 * has a database and files of its own. Passing one `settings` object to two devices is what makes
 * them devices of one account.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ChatDatabase } from '@/storage/database'
import { MemoryStorage } from '@test/support/memory-storage'
import { catalogChoice } from './catalog-choice'
import {
  RingtoneLibrary,
  type RingtoneLibraryDeps,
  type RingtoneSettings,
} from './ringtone-library'
import { ringtoneState } from './ringtone-state'

const STORAGE_CHAT = 'storage'
/**
 * Gives each device a database of its own name, so that none finds a ringtone that an earlier test
 * has cached.
 */
let count = 0

beforeEach(() => {
  vi.stubGlobal('localStorage', new MemoryStorage())
})

/** A device of the account. `files` holds what has reached it. */
function startDevice(
  settings: RingtoneSettings = {},
  overrides: Partial<RingtoneLibraryDeps> = {},
) {
  // Keyed by the file's name, which `sendFile` also returns as the file's id.
  const files = new Map<string, File>()
  let onArrived: (() => void) | undefined
  const sendFile = vi.fn(async (_chatId: string, file: File) => {
    files.set(file.name, file)
    return file.name
  })
  const readFile = async (_chatId: string, fileId: string) => files.get(fileId)
  const library = new RingtoneLibrary({
    db: new ChatDatabase(`ringtones-${count++}`),
    readSettings: async () => settings,
    writeSettings: async (patch) => void Object.assign(settings, patch),
    storageChat: async () => STORAGE_CHAT,
    sendFile,
    fetchFile: readFile,
    readFile,
    // One listener is enough, because the library cancels its earlier wait before it starts
    // another.
    awaitFile(_chatId, _fileId, listener) {
      onArrived = listener
      return () => (onArrived = undefined)
    },
    async decode(file) {
      // The duration is the file's size in bytes, so 'song' decodes to a duration of 4.
      if ((await file.text()) === 'text') throw new Error('not audio')
      // Node has no AudioBuffer, and the library only passes it on.
      return { duration: file.size } as AudioBuffer
    },
    publishNative: null,
    ...overrides,
  })
  const arrive = (file: File) => {
    files.set(file.name, file)
    onArrived?.()
  }
  return { library, settings, sendFile, arrive }
}

const song = new File(['song'], 'song.ogg', { type: 'audio/ogg' })

test('shares an own file, which rings on another device once it has arrived there', async () => {
  const laptop = startDevice()
  await laptop.library.chooseFile(song)
  expect(laptop.sendFile).toHaveBeenCalledWith(STORAGE_CHAT, song)
  expect(ringtoneState).toMatchObject({ status: 'ready', sound: { duration: 4 } })

  // The phone reads the laptop's choice from the shared settings, but its own `files` are empty,
  // so it knows the id without having the bytes.
  const phone = startDevice(laptop.settings)
  await phone.library.refresh()
  expect(ringtoneState).toMatchObject({ status: 'pending', sound: undefined })
  expect(catalogChoice.incoming).toBe('kalimba')
  phone.arrive(song)
  await vi.waitFor(() => expect(ringtoneState.status).toBe('ready'))
})

// When the write is rejected, the decoded song is already in use. The refresh in `finally` reads
// 'puls' again and drops the song, and the error still reaches the caller.
test('goes back to the earlier ringtone if the new one could not be stored', async () => {
  const writeSettings = () => Promise.reject(new Error('The disk is full'))
  const ringtone = { kind: 'catalog', id: 'puls' }
  const { library } = startDevice({ ringtone }, { writeSettings })
  await expect(library.chooseFile(song)).rejects.toThrow('The disk is full')
  expect(ringtoneState).toMatchObject({ choice: ringtone, status: 'catalog', sound: undefined })
  expect(catalogChoice.incoming).toBe('puls')
})

// The first file is one byte over the limit, as exactly 20 MiB would pass.
test.each([
  ['too_large', new File([new Uint8Array(20 * 1024 * 1024 + 1)], 'long.wav')],
  ['not_audio', new File(['text'], 'notes.txt')],
])('refuses a file as "%s" before anything is sent', async (code, file) => {
  const { library, sendFile } = startDevice()
  await expect(library.chooseFile(file)).rejects.toMatchObject({ code })
  expect(sendFile).not.toHaveBeenCalled()
})

test('sends a file of another chat to the storage chat, but not one that is there already', async () => {
  const { library, sendFile, arrive } = startDevice()
  arrive(song)
  await library.chooseFromChat(STORAGE_CHAT, song.name)
  expect(sendFile).not.toHaveBeenCalled()
  await library.chooseFromChat('friends', song.name)
  expect(sendFile).toHaveBeenCalledTimes(1)
  await expect(library.chooseFromChat('friends', 'gone')).rejects.toMatchObject({
    code: 'unavailable',
  })
})

test('rings with the default melody if the own file cannot be played', async () => {
  const choice = { kind: 'file', fileId: 'notes.txt', chatId: STORAGE_CHAT, name: 'notes.txt' }
  const { library, arrive } = startDevice({ ringtone: choice })
  arrive(new File(['text'], 'notes.txt'))
  await library.refresh()
  expect(ringtoneState).toMatchObject({ status: 'broken', sound: undefined })
})

// The account already has a ringback, so only the incoming melody is taken over. The stored choice
// is removed as a whole nevertheless.
test('takes over the choice of an earlier version, unless the account has one', async () => {
  localStorage.setItem('kiv.ringtone', '{"incoming":"puls","outgoing":"dyhanie"}')
  const { library, settings } = startDevice({ ringback: 'shagi' })
  await library.refresh()
  expect(settings).toEqual({ ringtone: { kind: 'catalog', id: 'puls' }, ringback: 'shagi' })
  expect([catalogChoice.incoming, localStorage.length]).toEqual(['puls', 0])
})

test('gives the shell each ringtone once, and the latest one last', async () => {
  const published: (Blob | undefined)[] = []
  const publishNative = async (file: Blob | undefined) => void published.push(file)
  const { library } = startDevice({}, { publishNative })
  await library.refresh()
  await library.chooseFile(song)
  await library.refresh()
  await library.chooseCatalog('kalimba')
  // The second refresh finds the same Blob in use and publishes nothing, hence three entries for
  // four steps. `undefined` means that a built-in melody rings.
  await vi.waitFor(() => expect(published).toEqual([undefined, song, undefined]))
})
