/*
 * Checks what ChatFacts learns from a log of sealed events, using real signatures but an array in
 * place of storage. `factsOver` joins a mocked source to a fresh cache, and the tests then ask for
 * keys, append events or invalidate the cache. They cover look-ups that overlap, reading a log
 * incrementally, the binding of proofs to a chat and the limit on keys per DID.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { Author, decodeEvent } from '@test/support/chat/chat'
import { ChatFactsCache, REGISTRY_KEYS_PER_DID_LIMIT } from '@/protocol/trust/chat-facts'
import type { KeyProof, TransportEnvelope } from '@/protocol/types'
import { ChatFacts, type ChatFactsSource } from './facts'

const CHAT = 'dev:tea:abc'

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

/**
 * The source honours `seen` as the interface demands, so a second read returns only new events. It
 * filters the array anew on each call, which lets a test push an event after the facts were
 * created.
 */
function factsOver(log: readonly TransportEnvelope[]) {
  const listKeyProofEnvelopes = vi.fn<ChatFactsSource['listKeyProofEnvelopes']>(async (_, seen) =>
    log
      .filter(({ id }) => !seen.has(id))
      .map((envelope) => ({ id: envelope.id, event: decodeEvent(envelope) })),
  )
  const cache = new ChatFactsCache()
  return { cache, listKeyProofEnvelopes, facts: new ChatFacts({ listKeyProofEnvelopes }, cache) }
}

it('concurrent look-ups wait until all logged proofs are verified', async () => {
  const boris = await Author.named('Boris')
  const log = [await boris.join(CHAT, 1)]
  const { facts } = factsOver(log)
  const { publicKey } = boris.hot
  // None of the three look-ups is awaited before the next one starts, so they overlap. A registry
  // handed out before its proofs were entered would make one of them return undefined.
  const asked = [1, 2, 3].map(() => facts.findKeyProof(CHAT, boris.did, publicKey))
  const proof = { coldPublicKey: boris.identity.cold.publicKey }
  expect(await Promise.all(asked)).toEqual([proof, proof, proof])

  // A new proof is logged while an earlier look-up is still in flight.
  const earlier = facts.confirmedKeys(CHAT, boris.did)
  log.push(await boris.changeKey(CHAT, 2))
  // `publicKey` is still the key from before the change, while `boris.hot` now holds the new one.
  // A look-up that merely joined the run already in flight could miss the new key.
  expect(await facts.provenKeys(CHAT, boris.did)).toEqual([publicKey, boris.hot.publicKey])
  expect(await earlier).toEqual([publicKey])
  // A key rotation proves who owns the new key, but not that they hold its private half.
  expect(await facts.confirmedKeys(CHAT, boris.did)).toEqual([publicKey])
})

it("reads each event once, until the chat's cache is invalidated", async () => {
  const boris = await Author.named('Boris')
  const { cache, facts, listKeyProofEnvelopes } = factsOver([await boris.join(CHAT, 1)])
  await facts.registry(CHAT)
  await facts.registry(CHAT)
  const answered = () => Promise.all(listKeyProofEnvelopes.mock.results.map(({ value }) => value))
  // The first read returns the join and puts its id into `seen`, so the second read has nothing
  // left to verify.
  expect((await answered()).map((events: unknown[]) => events.length)).toEqual([1, 0])
  // Invalidation has to drop the `seen` ids together with the keys. If the ids survived, the join
  // would be skipped and the DID would have no proven key.
  cache.invalidate(CHAT)
  expect(await facts.provenKeys(CHAT, boris.did)).toHaveLength(1)
})

it('ignores proofs from another chat, and limits the number of keys per DID', async () => {
  const boris = await Author.named('Boris')
  const elsewhere = factsOver([await boris.join('dev:other:abc', 1)])
  expect(await elsewhere.facts.provenKeys(CHAT, boris.did)).toEqual([])

  const joins: TransportEnvelope[] = []
  // The `<=` makes the joins carry more keys than the limit, even if it is a multiple of 16. With
  // a limit of 32, for example, batches start at 0, 16 and 32 and give 48 keys.
  for (let first = 0; first <= REGISTRY_KEYS_PER_DID_LIMIT; first += 16) {
    const keys = Array.from({ length: 16 }, (_, index) => `key-${first + index}`)
    const proofs = keys.map(async (pk): Promise<KeyProof> => {
      const { signature: cps } = await boris.vouchFor({ publicKey: pk, privateKey: '' })
      return { pk, cps }
    })
    joins.push(await boris.join(CHAT, 1, { keyProofs: await Promise.all(proofs) }))
  }
  const { facts } = factsOver(joins)
  expect(await facts.provenKeys(CHAT, boris.did)).toHaveLength(REGISTRY_KEYS_PER_DID_LIMIT)
})
