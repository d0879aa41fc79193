/*
 * Checks that opening old messages stays about as fast as opening new ones in a chat whose key has
 * changed many times. A separate database gets a chain of 100 epochs, and equal envelopes are
 * sealed under its first and its last keys. Both sides of the measure run the same `openAll`, so
 * the ratio shows just the cost of finding an older key.
 */
import { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import { sealUnder } from '@/keys/epochs/epoch-seals'
import { ChatDatabase } from '@/storage/database'
import { bench } from '../bench'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
const EPOCHS = 100
const ENVELOPES = 1000
const AT_ONCE = 100

const db = new ChatDatabase('epochs')
// Removes what an earlier run left behind. With `disableAutoOpen` set to false, Dexie opens the
// database again on the next access.
await db.delete({ disableAutoOpen: false })
const keys = new ChatKeyManager(db)
await keys.generateDualKeys(CHAT)
// Starts at 1 because `generateDualKeys` already made the first epoch, so 99 commits complete the
// 100.
for (let epoch = 1; epoch < EPOCHS; epoch++)
  await keys.commitEpoch(CHAT, await keys.prepareEpoch(CHAT))

const chain = await keys.getChatKeyChain(CHAT)
const sealedUnder = async (version: number) => {
  const [content, meta] = (['content', 'meta'] as const).map(
    (type) => chain.find((key) => key.keyType === type && key.version === version)!.key,
  )
  return Promise.all(
    Array.from({ length: ENVELOPES }, async (_, index) => ({
      e: await sealUnder(meta!, JSON.stringify({ T: 'M', S: 'did:kiv:anna', index })),
      p: await sealUnder(content!, JSON.stringify({ m: 'Чай в пять? '.repeat(8) })),
    })),
  )
}
const oldest = await sealedUnder(1)
/**
 * Relies on the chain listing its newest key first.
 */
const newest = await sealedUnder(chain[0]!.version)

async function openAll(envelopes: typeof oldest) {
  for (let start = 0; start < ENVELOPES; start += AT_ONCE)
    await Promise.all(
      envelopes.slice(start, start + AT_ONCE).map(async ({ e, p }) => {
        const metadata = await keys.openUnderAnyEpoch(CHAT, 'meta', e)
        const content = await keys.openUnderAnyEpoch(CHAT, 'content', p)
        if (!metadata || !content) throw new Error('An envelope stayed closed')
      }),
    )
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'opening 1,000 envelopes whose key is the 100th of its chat',
      atMost: 1.3,
      bare: () => openAll(newest),
      ours: () => openAll(oldest),
    },
  ],
})
