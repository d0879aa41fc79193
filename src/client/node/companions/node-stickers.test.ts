/*
 * Runs the real sticker service over a fake node, from making a pack to sending one of its
 * stickers and joining a pack announced in a message. The steps build on each other: the sticker
 * sent is the one created first, and the commands recorded by the fake are what the checks read.
 */
import { expect, it } from 'vitest'
import { fakeContract } from '@test/support/fakes/contract'
import { applyIdentityChange } from '@/account/identity/identities'
import { StickerPackService } from '@/stickers/service/sticker-pack-service'
import { ChatDatabase } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import type { ChatRow, ContractClient } from '../../contract/types'
import { nodeStickerDeps, sendStickerThroughContract } from './node-stickers'

const PACK = 'dev:pack:1'

it('makes a pack from records, sends its stickers by reference, and gets a pack from a message', async () => {
  const anna = { id: 'did:anna', did: 'did:anna', name: 'Anna', isDefault: true } as AvatarRow
  applyIdentityChange([anna])
  const node = fakeContract()
  node.push('chats', [])
  node.push('collection', { chatId: PACK, exists: true, values: [] } as never) // only `values` is read
  // Lists the new chat before answering, so the service can find it as a pack when it looks.
  node.answer('chat.create', ({ name }) => {
    node.push('chats', [{ id: PACK, title: name, isStickerPack: true } as ChatRow])
    return { chatId: PACK }
  })
  node.answer('file.send', () => ({ fileIds: ['sent'] }))
  const client = node.client as ContractClient
  const stickers = new StickerPackService(
    nodeStickerDeps({
      client,
      db: new ChatDatabase('node-stickers'),
      // Returns another id than 'file.send' does, so the checks can tell the stored picture from
      // the sent message's file.
      sendFile: async () => ({ ok: true, value: { fileIds: ['picture'] } }),
    }),
  )
  const picture = { webpBlob: new Blob(['x']), thumbBase64: 'dGh1bWI=', width: 512, height: 256 }
  const order = { name: 'Cats', stickers: [picture], poolSlug: 'dev', creatorAvatarId: anna.id }
  const { pack } = await stickers.createPack(order)
  // The picture goes through `sendFile`, so no 'file.send' shows up among these commands.
  expect(node.asked.map(({ name, params }) => [name, 'name' in params && params.name])).toEqual([
    ['chat.create', 'SP: Cats'],
    ['collection.declare', 'stickers'],
    ['collection.write', 'stickers'],
  ])

  const { id } = pack.stickers[0]!
  expect(await sendStickerThroughContract(client, stickers, [PACK, id, 'dev:tea:1'])).toBe('sent')
  // The sticker must refer to the picture in the pack's chat, not carry bytes.
  expect(node.asked.at(-1)?.params).toMatchObject({
    attachments: [{ mime: 'image/webp', bytes: { kind: 'held', chat: PACK, file: 'picture' } }],
    sticker: { pack: PACK, id, format: 'webp' },
  })
  // The refusal names the stickers that the pack does have.
  await expect(
    sendStickerThroughContract(client, stickers, [PACK, 'gone', 'dev:tea:1']),
  ).rejects.toMatchObject({ code: 'sticker-missing', known: [id] })

  const from = { chat: 'dev:tea:1', message: 'm1' }
  await stickers.installAnnouncedPack('dev:dogs:1', from)
  expect(node.asked.at(-1)).toMatchObject({
    name: 'chat.join',
    params: { chat: 'dev:dogs:1', from },
  })
})
