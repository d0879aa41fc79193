/*
 * Measures an inbox that already holds 200 requests while 200 more arrive from strangers. The
 * sealed knocks are made once when the module loads, and `fullInbox` refills the table and awaits
 * them before any clock starts. The baseline only opens each knock and stores a ready-made row,
 * while the other side sends every knock through a new `KnockInbox`.
 */
import '@test/support/key-ports'
import { newIdentity } from '@test/support/identity'
import { KnockInbox } from '@/knocks/inbox/knock-inbox'
import { buildDirectRequest } from '@/protocol/contact/knock-messages'
import { buildSealedKnock, openSealedKnock } from '@/protocol/contact/knocks'
import { openWithPrivateKey } from '@/protocol/crypto/boxes'
import { signText } from '@/protocol/crypto/ecdsa'
import { computeMailboxChatId } from '@/protocol/crypto/vault-keys'
import type { TransportEnvelope } from '@/protocol/types'
import { db } from '@/storage/database'
import type { KnockRecord } from '@/storage/schema'
import { bench } from '../bench'

const COUNT = 200
const mailboxChatId = computeMailboxChatId('mailbox')
const owner = newIdentity()
const content = buildDirectRequest({
  invite: {
    chatId: 'dev:tea:1',
    chatName: 'Tea',
    metaKey: 'm'.repeat(250),
    contentKey: 'c'.repeat(250),
    inviteToken: 't'.repeat(250),
    encryptionMode: 'enhanced',
  },
  note: 'Shall we have tea?',
})

/** One knock of each of 200 people. */
const knocks = Promise.all(
  Array.from({ length: COUNT }, async (): Promise<TransportEnvelope> => {
    // Every knock has a sender with keys of its own, so no two come from the same person.
    const { did, hot, proof } = await newIdentity()
    const sign = (text: string) => signText(text, hot.privateKey)
    return buildSealedKnock({
      sender: { did, hotPublicKey: hot.publicKey, proof, sign },
      content,
      lobbyChatId: mailboxChatId,
      recipientHotPublicKey: (await owner).hot.publicKey,
    })
  }),
)

/**
 * A higher number is a later arrival: row 0 is dated 200 ms ago and row 199 just 1 ms ago.
 */
const rowOf = (at: number): KnockRecord => ({
  id: `sig:${at}`,
  mailboxChatId,
  senderDid: `did:kiv:${at}`,
  senderHotPublicKey: 'hot',
  kind: content.kind,
  content,
  receivedAt: new Date(Date.now() - COUNT + at),
  status: 'pending',
})

async function fullInbox() {
  await db.knocks.clear()
  await db.knocks.bulkPut(Array.from({ length: COUNT }, (_, at) => rowOf(at)))
  const { hot } = await owner
  const decrypt = (sealed: string) => openWithPrivateKey(sealed, hot.privateKey)
  return { frames: await knocks, decrypt, hotPublicKey: hot.publicKey }
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: '200 knocks into a full inbox',
      atMost: 3,
      async bare() {
        const { frames, ...opener } = await fullInbox()
        const start = performance.now()
        for (const [at, frame] of frames.entries()) {
          const { ok } = await openSealedKnock(frame, { ...opener, mailboxChatId })
          // Numbers 200 to 399 are not in use yet, so these rows are added and replace none.
          if (ok) await db.knocks.put(rowOf(COUNT + at))
        }
        return performance.now() - start
      },
      async ours() {
        const { frames, ...opener } = await fullInbox()
        // New for each run, so nothing that an inbox keeps in memory carries over.
        const inbox = new KnockInbox(db)
        inbox.configure({
          ...opener,
          mailboxPublicKey: 'mailbox',
          strangersMayKnock: () => true,
          // Makes every sender a stranger.
          isKnown: async () => false,
        })
        const start = performance.now()
        for (const frame of frames) await inbox.accept(frame)
        const taken = performance.now() - start
        // The table must still hold exactly 200 rows after 200 further knocks, so the run fails if
        // the inbox grew or shrank.
        if ((await db.knocks.count()) !== COUNT) throw new Error('The inbox is not full')
        return taken
      },
    },
  ],
})
