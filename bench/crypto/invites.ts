/*
 * Times three things in Chromium: creating open invite links, creating a link sealed with a
 * password, and opening such a link. The set-up runs once while the module loads. It makes an
 * identity, fills the chat ports with it, readies the service and creates one group chat, which
 * all the links then share. The baselines call Web Crypto, the database or the key derivation
 * directly.
 */
import '@test/support/key-ports'
import { chatPorts } from '@/chat/ports'
import { InviteService } from '@/invites/invite-service'
import { deriveSealKey, randomSalt } from '@/keys/sealed/sealing'
import { db } from '@/storage/database'
import { makeIdentity } from '@test/support/identity'
import { testPorts } from '@test/support/fakes/chat-ports'
import { bench } from '../bench'

/** Creating one link is too fast to time reliably, so several are created. */
const LINKS = 20

// As in the app, the engine may load only after the key ports have been filled.
await import('@/app/engine-wiring')
const { sharedChatService: service } = await import('@/chat/shared-chat-service')

const anna = await makeIdentity(db, 'anna')
chatPorts.fill(testPorts(anna, { account: null }))
await service.ensureReady(anna.id)
const { chatId } = await service.createChatWithGenesis({
  chatName: 'Tea',
  chatType: 'group',
  encryptionMode: 'basic',
  inviteMode: 'open',
  poolSlug: 'dev',
  creatorAvatarId: anna.id,
})
const invites = new InviteService(service)
const issue = (password?: string) =>
  invites.generateInviteLink(chatId, { confirmed: true, ...(password && { password }) })
/**
 * The sealed link is kept for the opening measure. The open one lends its `inviteData` to the rows
 * that the bare run stores.
 */
const { url: sealed } = await issue('tea')
const { inviteData } = await issue()

const { subtle } = crypto
const signing = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' }
const signer = await subtle.generateKey(signing, false, ['sign', 'verify'])
const keys = await service.keys.chatKeys.getSendingPair(chatId)
/**
 * Both password measures use this single derivation as their baseline, with a new salt for each
 * call.
 */
const deriveOnce = async () => {
  await deriveSealKey('tea', randomSalt())
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `${LINKS} open links`,
      atMost: 2,
      async bare() {
        for (let made = 0; made < LINKS; made++) {
          // One pass stands for one open link: a signature over 200 bytes, two key exports and one
          // stored row.
          await subtle.sign(signing, signer.privateKey, new Uint8Array(200))
          await subtle.exportKey('jwk', keys!.meta.key)
          await subtle.exportKey('jwk', keys!.content.key)
          const row = { code: crypto.randomUUID(), data: inviteData }
          await db.invites.add({ ...row, createdAt: new Date(), usedCount: 0 })
        }
      },
      async ours() {
        for (let made = 0; made < LINKS; made++) await issue()
      },
    },
    {
      name: 'a sealed link',
      atMost: 1.1,
      bare: deriveOnce,
      async ours() {
        await issue('tea')
      },
    },
    {
      name: 'opening a sealed link',
      atMost: 1.1,
      bare: deriveOnce,
      async ours() {
        await invites.parseInviteLink(sealed, 'tea')
      },
    },
  ],
})
