/*
 * Times how long the app takes to send a 256 MiB file that a phone shares into it, against a bare
 * `fetch` and `file.send` command, and compares the page's peak memory with that for 32 MiB. The
 * two peaks are taken first, each on a phone of its own. Two further phones then stay open for the
 * timed runs, one with the app's screens and one with only the engine page. All runs share the
 * buffer `film`.
 */
import { randomFillSync } from 'node:crypto'
import type { ShellBridge } from '@/platform/native/bridge'
import { installShell } from '@dev/shell/install'
import { startPhoneShell } from '@dev/shell/phone'
import { ENGINE_PATH } from '@test/e2e/support/build'
import { bench } from '../bench'
import { watchPeakMemory } from '../support/peak-memory'
import { Stage } from '../support/stage'

const MIB = 2 ** 20
/** What a phone shares into the app. Each run changes it, because known content is not sent again. */
const film = randomFillSync(Buffer.alloc(256 * MIB))

const stage = await Stage.start({ record: false })
/**
 * The values are awaited one after the other, so the two runs never write to `film` at the same
 * time.
 */
const peaks = { small: await peakOfSharing(32 * MIB), large: await peakOfSharing(film.length) }
const [bare, ours] = [await enterPhone(), await enterPhone()]
await bare.page.goto(ENGINE_PATH)
// The page sets the global `engine` in its own time, and the call to `start` would fail before
// that.
await bare.page.waitForFunction(() => 'engine' in globalThis)
await bare.page.evaluate(() => engine.start('Boris'))

export default bench({
  in: 'node',
  close: async () => {
    await stage.stop()
    await Promise.all([bare.shell.close(), ours.shell.close()])
  },
  measures: [
    {
      name: 'a shared file of 256 MiB, from choosing the chat until it is reported as sent',
      atMost: 1.15,
      bare: sendBare,
      ours: () => share(ours, film.length),
    },
    {
      name: 'peak memory of the page meanwhile, against a file of 32 MiB',
      atMost: 1.2,
      unit: 'MiB',
      bare: () => peaks.small,
      ours: () => peaks.large,
    },
  ],
})

type Phone = Awaited<ReturnType<typeof enterPhone>>

/** Creates a user inside a phone's shell, in a chat whose other member is offline. */
async function enterPhone() {
  // An iPhone keeps chunks in the page's database. Android's would cross the stand-in's slow bridge.
  const shell = await startPhoneShell({ platform: 'ios' })
  const host = await stage.host(0)
  const { page, join } = await stage.guest(host.link)
  await join()
  await page.getByTestId('chat-title').waitFor()
  await installShell(page.context(), shell)
  // The guest joined before the shell was installed. The reload starts the app again, this time
  // with the shell in place.
  await page.reload()
  await page.getByTestId('chat-title').waitFor()
  // From here on the chat's other member is offline.
  await host.page.context().close()
  return { page, shell, chatId: host.chatId }
}

/** Returns the peak memory of a new user's page that sends one shared file. */
async function peakOfSharing(size: number): Promise<number> {
  const phone = await enterPhone()
  const stopWatching = await watchPeakMemory(phone.page)
  await share(phone, size)
  await phone.page.context().close()
  await phone.shell.close()
  return stopWatching()
}

/** Lets another app share a file, and returns how long the app takes to send it. */
async function share({ page, shell }: Phone, size: number): Promise<number> {
  // Both sizes include the first MiB, so new bytes there change the content of either file without
  // refilling all 256 MiB.
  randomFillSync(film, 0, MIB)
  await shell.phone.share([{ name: 'film.bin', mime: '', bytes: film.subarray(0, size) }])
  const chat = page.getByTestId('shared-files-chat-selector').getByText('Tea')
  // A trial click waits until the row can be pressed but does not press it, which keeps that wait
  // out of the timing.
  await chat.click({ trial: true })
  // The clock runs inside the page, so the calls between Node and the browser are not counted.
  return chat.evaluate(async (row: HTMLElement) => {
    const start = performance.now()
    row.click()
    const toast = () => document.querySelector('ion-toast')
    // The text is compared once per frame, and only the exact message for one file sent to this
    // chat ends the wait.
    while (toast()?.message !== 'Sent 1 file(s) to "Tea"') await new Promise(requestAnimationFrame)
    const taken = performance.now() - start
    // A toast left open would end the next run's wait at once, as its text is the same.
    await toast()?.dismiss()
    return taken
  })
}

async function sendBare(): Promise<number> {
  const { page, shell, chatId } = bare
  randomFillSync(film, 0, MIB)
  const path = shell.disk.path('shared', 'film.bin')
  // The file is on the disk before the clock starts, so the baseline covers reading and sending it
  // but not writing it.
  await shell.disk.write(path, film)
  return page.evaluate(
    async ({ chat, file }) => {
      const shellBridge = Reflect.get(globalThis, 'kivShell') as ShellBridge
      const start = performance.now()
      const blob = await (await fetch(shellBridge.fileUrl(file))).blob()
      const attachment = { name: 'film.bin', mime: '', size: blob.size }
      const attachments = [{ ...attachment, bytes: { kind: 'blob', blob } as const }]
      const answer = await engine.client.command('file.send', { chat, attachments })
      if (!answer.ok) throw new Error(answer.message)
      const [id] = answer.value.fileIds
      await new Promise<void>((sent) => {
        engine.client.watch('sending', { chat }, ({ sending }) => {
          // A missing row counts as sent too, since the file may have left the list before the
          // watch reports. Waiting for `done` alone could then last for ever.
          const row = sending.find((each) => each.id === id)
          if (!row || row.phase === 'done') sent()
        })
      })
      return performance.now() - start
    },
    { chat: chatId, file: path },
  )
}
