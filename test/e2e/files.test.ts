/*
 * Sends a file between two people who each have two tabs open, and checks the transfer from the
 * tabs, from the stored file rows and from the relay's frames. The first file covers content, a
 * single upload and secrecy. The second is held up by a relay rule, so that a download can be
 * cancelled from another tab and then taken over when its own tab closes.
 */
import { expect } from 'vitest'
import { EngineClient, test, until } from './support/engines'

const NAME = 'holiday-plans.bin'
const LINE = 'plain bytes of the file. '
/**
 * The line has 25 characters and is repeated 120,000 times, which makes 3,000,000 bytes, or
 * 250,000 per frame on average.
 */
const CHUNKS = 12

const rowOf = (person: EngineClient, id: string) =>
  person.do((fileId) => engine.db.fileMetadata.get(fileId), id)

test('a file goes between two browsers with two tabs each, once and unseen by the relay', async ({
  client,
  relay,
}) => {
  const [anna, boris] = [await client('anna'), await client('boris')]
  const chat = await anna.create({ chatName: 'Tea', chatType: 'group', encryptionMode: 'enhanced' })
  await anna.admit(boris, chat)
  await until(async () => {
    const members = await anna.members(chat)
    expect(members).toHaveLength(2)
    expect(await boris.members(chat)).toEqual(members)
  })
  const secondTab = async ({ name, page }: EngineClient) =>
    new EngineClient(name, await page.context().newPage()).open()
  const [, borisTab] = [await secondTab(anna), await secondTab(boris)]

  const send = async (line: string) => {
    const id = await anna.do(
      async ({ chat, name, line }) => {
        const blob = new Blob([line.repeat(120_000)])
        const bytes = { kind: 'blob', blob } as const
        const attachments = [{ name, mime: '', size: blob.size, bytes }]
        const answer = await engine.client.command('file.send', { chat, attachments })
        // On failure the message takes the place of the id. No row is found under it, so the wait
        // below fails instead of passing unnoticed.
        return answer.ok ? answer.value.fileIds[0]! : answer.message
      },
      { chat, name: NAME, line },
    )
    await until(async () => expect(await rowOf(boris, id)).toMatchObject({ name: NAME }))
    return id
  }
  const download = (person: EngineClient, file: string) =>
    person.do(
      async ({ chat, file }) => (await engine.service.downloadFileFromChat(file, chat)).text(),
      { chat, file },
    )

  const first = await send(LINE)
  for (const text of await Promise.all([download(boris, first), download(borisTab, first)]))
    expect(text === LINE.repeat(120_000)).toBe(true)
  const sent = relay.frames.filter(({ dir }) => dir === 'in').map(({ text }) => text)
  // Two tabs have downloaded the file by now, but its chunks must have come in to the relay only
  // once.
  expect(sent.filter((text) => text.includes('"cl":"b"'))).toHaveLength(CHUNKS)
  // Three lines make 75 bytes, a multiple of 3, so their base64 has no padding and would appear
  // unchanged inside a longer encoding. A single line of 25 bytes would end in "==".
  const secrets = [NAME, (await rowOf(boris, first))!.ek, LINE, btoa(LINE.repeat(3))]
  expect(secrets.filter((secret) => sent.some((text) => text.includes(secret)))).toEqual([])

  const second = await send('other bytes. ')
  // Dropping the chunks keeps the download unfinished until `deliver` lifts the rule.
  const deliver = relay.rule({ cl: 'b' }, 'drop')
  const isRunning = async () =>
    expect(await rowOf(borisTab, second)).toMatchObject({ downloadActive: true })
  // The `catch` is attached at once, so a rejection during the waits below becomes text instead of
  // an unhandled error.
  const cancelled = download(boris, second).catch(String)
  await until(isRunning)
  await borisTab.do((id) => engine.service.fileService!.cancelDownload(id), second)
  expect(await cancelled).toContain('Download cancelled')

  const interrupted = download(boris, second).catch(String)
  await until(isRunning)
  await boris.page.close()
  await interrupted
  // The rule is lifted only after the downloading tab has closed, so the other tab has to be the
  // one that completes the file.
  deliver()
  await until(async () =>
    expect(await rowOf(borisTab, second)).toMatchObject({ downloadStatus: 'complete' }),
  )
  expect([...anna.complaints, ...borisTab.complaints]).toEqual([])
})
