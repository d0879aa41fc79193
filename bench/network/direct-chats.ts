/*
 * Measures how long a first message request takes from Anna's page to Boris's database, for the
 * app's own call and for a bare version that creates the chat and sends one knock. Both engines
 * open a mailbox first, and the card that Boris's returns is the address for every turn.
 * `untilRequested` resets both databases, starts the write and polls Boris's side.
 */
import type { PeerCard } from '@/protocol/contact/cards'
import type { DirectRequest } from '@/protocol/contact/knock-messages'
import { bench } from '../bench'
import { Stage } from '../support/stage'

const stage = await Stage.start()
const anna = await stage.engine('anna', 'Anna')
const boris = await stage.engine('boris', 'Boris')
await anna.page.evaluate(() => engine.openMailbox())
const card = await boris.page.evaluate(() => engine.openMailbox())

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: 'writing to a stranger by their card, until they have the request',
      atMost: 2,
      bare: () => untilRequested(createAndKnock),
      ours: () => untilRequested((peer) => engine.writeByCard(peer)),
    },
  ],
})

/** Runs `write` in Anna's page, and returns the milliseconds until Boris has stored the request. */
async function untilRequested(write: (peer: PeerCard) => Promise<string>): Promise<number> {
  // Each turn writes to Boris for the first time.
  await anna.page.evaluate(() => engine.db.chats.filter(({ type }) => type === 'direct').delete())
  // A request left from the last turn would end the polling at once.
  await boris.page.evaluate(() => engine.db.knocks.clear())
  const start = performance.now()
  // Not awaited yet, so that Boris's page is watched while the write is still running.
  const chat = anna.page.evaluate(write, card)
  await boris.page.evaluate(async () => {
    // Looks about every 5 ms, so the result can be late by roughly that much.
    while (!(await engine.db.knocks.count())) await new Promise((later) => setTimeout(later, 5))
  })
  const taken = performance.now() - start
  // Lets the write finish before the next turn deletes its chat, and passes on its error if it
  // failed.
  await chat
  return taken
}

/** Runs in Anna's page: founds the chat, and sends a single knock of the same size. */
async function createAndKnock(peer: PeerCard): Promise<string> {
  // Playwright sends this function to the page as text, so it can use its argument and the page's
  // globals, but no constants or imports of this module.
  const { service } = engine
  const chatId = await engine.create({
    chatName: 'Boris',
    chatType: 'direct',
    encryptionMode: 'enhanced',
    targetDid: peer.did,
  })
  const sharing = { purpose: 'direct-knock', confirmed: true } as const
  const keys = await service.keys.chatKeys.exportDualKeys(chatId, sharing)
  const [me] = await engine.db.avatars.toArray()
  const request: DirectRequest = {
    kind: 'direct.request',
    v: 1,
    invite: {
      chatId,
      chatName: 'Boris',
      ...keys,
      encryptionMode: 'enhanced',
      inviteToken: 'x'.repeat(1500),
    },
  }
  await service.ports.knocks?.seal(me!, peer, request)
  return chatId
}
