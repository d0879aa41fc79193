import { expect, test } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { contractDeps } from '@test/support/chat/contract'
import { chatOf, filesOf, randomFile, sha256, untilRow } from '@test/support/files/file-members'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import type { FilesToSend } from '@/client/contract/commands'
import { LocalClient } from '@/client/local/local-client'

const contractOf = (client: ChatClient) =>
  new LocalClient(contractDeps(client.service, () => client.avatar))

const attachment = (file: File, more = {}): FilesToSend['attachments'][number] => ({
  name: file.name,
  mime: file.type,
  size: file.size,
  bytes: { kind: 'blob', blob: file },
  ...more,
})

async function send(client: ChatClient, params: FilesToSend): Promise<string[]> {
  const answer = await contractOf(client).command('file.send', params)
  if (!answer.ok) throw new Error(answer.message)
  return answer.value.fileIds
}

async function twoMembers(creation?: Parameters<typeof chatOf>[1]) {
  const relay = await testRelay()
  const [anna, boris] = [
    await ChatClient.named('anna', relay),
    await ChatClient.named('boris', relay),
  ]
  return { relay, anna, boris, chat: await chatOf([anna, boris], creation) }
}

const messageWithFiles = (client: ChatClient, chat: string) =>
  until(async () => {
    const message = (await client.db.getChatMessages(chat)).find(({ fileRefs }) => fileRefs)
    expect(message).toBeDefined()
    return message!
  })

test.each([
  { encryptionMode: 'basic', inviteMode: 'open' },
  { encryptionMode: 'enhanced' },
  { encryptionMode: 'none', chatType: 'channel', inviteMode: 'open' },
] as const)('files sent through the contract arrive intact in %o', async (creation) => {
  const { anna, boris, chat } = await twoMembers(creation)
  const files = [0, 1, 600_000].map((size) => randomFile(size))
  const ids = await send(anna, {
    chat,
    text: 'look',
    attachments: files.map((file) => attachment(file)),
  })
  expect(await messageWithFiles(boris, chat)).toMatchObject({ content: 'look', fileRefs: ids })

  for (const [index, file] of ids.entries()) {
    await untilRow(boris, file)
    expect(await contractOf(boris).command('file.download', { chat, file })).toMatchObject({
      ok: true,
    })
    const row = await untilRow(boris, file, {
      downloadStatus: 'complete',
      downloadActive: undefined,
    })
    expect(await sha256(await filesOf(boris).assembleAndDecrypt(row))).toBe(
      await sha256(files[index]!),
    )
  }
})
