import { expect, test } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { chatOf, filesOf, randomFile, sha256, untilRow } from '@test/support/files/file-members'
import { testRelay } from '@test/support/relay/relay-client'

/** Anna has sent a file of six chunks, and Clara has fetched it. Boris has only its announcement. */
async function twoHolders() {
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const boris = await ChatClient.named('boris', relay)
  const clara = await ChatClient.named('clara', relay)
  const chat = await chatOf([anna, boris, clara])
  const file = randomFile(1_500_000)
  const id = await filesOf(anna).sendFile(chat, file)
  await Promise.all([untilRow(boris, id), untilRow(clara, id)])
  await filesOf(clara).ensureFile(id, chat)
  return { relay, boris, chat, file, id }
}

test('another member serves a file while its sender is away', async () => {
  const { relay, boris, chat, file, id } = await twoHolders()
  relay.client('anna').cut({ outMs: 600_000 })

  expect(await sha256(await filesOf(boris).downloadFile(id, chat))).toBe(await sha256(file))
})

test('a file arrives intact although chunks are damaged, dropped and doubled', async () => {
  const { relay, boris, chat, file, id } = await twoHolders()
  for (const mishap of [{ damage: 'b' }, 'drop', 'twice'] as const)
    relay.rule({ client: 'boris', cl: 'b', times: 1 }, mishap)

  expect(await sha256(await filesOf(boris).downloadFile(id, chat))).toBe(await sha256(file))
})
