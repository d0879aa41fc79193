/*
 * Sends one file between two users whose apps move from a plain browser page into a phone and a
 * desktop shell, and follows its chunks from the database to the disk. The helpers run code inside
 * a user's page through the engine there, while the test inspects the shells' disks from outside.
 * Downloads report their progress in the file's metadata row, so the steps wait for that row to
 * change. The file is sent before the shells start, which leaves Anna's chunks in the database at
 * first.
 */
import { randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { expect, onTestFinished } from 'vitest'
import { startDesktopShell } from '@dev/shell/desktop'
import { installShell } from '@dev/shell/install'
import { startPhoneShell } from '@dev/shell/phone'
import type { Shell } from '@dev/shell/types'
import { type EngineClient, test, until } from './support/engines'

/** Restarts a user's app inside a shell. Their database stays as it is. */
async function moveInto(person: EngineClient, start: () => Promise<Shell>): Promise<Shell> {
  const shell = await start()
  // Registered before anything else can fail, so the shell is closed even if the page does not
  // open in it.
  onTestFinished(async () => {
    await shell.close()
  })
  // The shell has to be in the browser context before the app opens, since the app starts inside
  // it.
  await installShell(person.page.context(), shell)
  await person.open()
  return shell
}

async function createChat(anna: EngineClient, boris: EngineClient): Promise<string> {
  const chat = await anna.create({ chatName: 'Tea', chatType: 'group', encryptionMode: 'enhanced' })
  await anna.admit(boris, chat)
  await until(async () => expect(await anna.members(chat)).toHaveLength(2))
  return chat
}

async function send(sender: EngineClient, chat: string, content: Uint8Array<ArrayBuffer>) {
  // This function runs in the page and sees nothing of the surrounding scope, so the chat and the
  // bytes are passed in as arguments.
  const answer = await sender.do(
    ([chatId, data]) => {
      const bytes = { kind: 'blob', blob: new Blob([data]) } as const
      // The name contains a path on purpose, to check below where the file is saved.
      const attachment = { name: '../notes.bin', mime: '', size: data.length, bytes }
      return engine.client.command('file.send', { chat: chatId, attachments: [attachment] })
    },
    [chat, content] as const,
  )
  if (!answer.ok) throw new Error(answer.message)
  return answer.value.fileIds[0]!
}

const rowOf = (person: EngineClient, file: string) =>
  person.do((id) => engine.db.fileMetadata.get(id), file)

const download = (person: EngineClient, chat: string, file: string) =>
  person.do((params) => engine.client.command('file.download', params), { chat, file })

/**
 * A row that does not exist yet is undefined and fails the match, so this also waits for the row
 * to arrive.
 */
const reaches = (person: EngineClient, file: string, fields: object) =>
  until(async () => expect(await rowOf(person, file)).toMatchObject(fields))

const save = (person: EngineClient, chat: string, file: string) =>
  person.do(
    async ([fileId, chatId]) => {
      const files = await engine.service.whenFileService()
      const source = { download: files.downloadFile, assemblyPlan: files.assemblyPlan }
      await engine.vault.initialize(engine.db, source)
      return engine.vault.save(fileId, chatId, '../notes.bin')
    },
    [file, chat] as const,
  )

test('a file goes from a phone to a desktop through full disks and cleared space', async ({
  client,
}) => {
  const [anna, boris] = await Promise.all([client('Anna'), client('Boris')])
  const chat = await createChat(anna, boris)
  // Large enough for three chunks, the number that fetchToDisk expects.
  const content = new Uint8Array(randomBytes(600_000))
  const file = await send(anna, chat, content)
  await reaches(boris, file, { downloadStatus: 'none' })

  // Anna's chunks are still in her database, and move to the disk as she serves them.
  const phone = await moveInto(anna, startPhoneShell)
  const desktop = await moveInto(boris, startDesktopShell)
  desktop.disk.isFull = true
  await download(boris, chat, file)
  // The failure shows up in the row. The download is then requested anew once there is room.
  await reaches(boris, file, { downloadError: expect.stringContaining('Места на диске нет') })
  desktop.disk.isFull = false

  const { chunks } = (await rowOf(anna, file))!
  // Used twice, after the full disk and after the clearing, and both times the whole file has to
  // arrive.
  async function fetchToDisk(): Promise<void> {
    await download(boris, chat, file)
    await reaches(boris, file, { downloadStatus: 'complete', downloadedChunks: 3 })
    // The ids come from Anna's row, so both users name the chunks alike. Sorting a copy leaves the
    // row's own order alone.
    expect(await desktop.disk.list('chunks')).toEqual(chunks.toSorted())
  }
  await fetchToDisk()
  const cleared = await boris.do(() => engine.client.command('space.clear', { all: true }))
  expect(cleared).toEqual({ ok: true, value: { freedBytes: content.length } })
  expect(await desktop.disk.list('chunks')).toEqual([])
  // Clearing removes the chunks but keeps the row, set back to its initial state, so that the file
  // can be fetched again.
  expect(await rowOf(boris, file)).toMatchObject({ downloadStatus: 'none', downloadedChunks: 0 })
  await fetchToDisk()
  expect(await phone.disk.list('chunks')).toEqual(chunks.toSorted())

  for (const [person, { disk }] of [
    [anna, phone],
    [boris, desktop],
  ] as const) {
    // The slash becomes an underscore, so '../notes.bin' stays inside the downloads folder as
    // '.._notes.bin'.
    const location = disk.path('downloads', '.._notes.bin')
    expect(await save(person, chat, file)).toEqual({ location })
    expect((await readFile(location)).equals(content)).toBe(true)
    // Neither user has file content left in the database: it is all on the disks.
    expect(await person.do(() => engine.db.fileBlobs.count())).toBe(0)
  }
})
