import { beforeEach, expect, it, vi } from 'vitest'
import { Author, eventIn } from '@test/support/chat/chat'
import { ChatFactsCache, REGISTRY_KEYS_PER_DID_LIMIT } from '@/protocol/trust/chat-facts'
import type { KeyProof, TransportEnvelope } from '@/protocol/types'
import { ChatFacts, type ChatFactsSource } from './facts'

const CHAT = 'dev:tea:abc'

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

function factsOver(log: readonly TransportEnvelope[]) {
  const listKeyProofEnvelopes = vi.fn<ChatFactsSource['listKeyProofEnvelopes']>(async (_, seen) =>
    log
      .filter(({ id }) => !seen.has(id))
      .map((envelope) => ({ id: envelope.id, event: eventIn(envelope) })),
  )
  const cache = new ChatFactsCache()
  return { cache, listKeyProofEnvelopes, facts: new ChatFacts({ listKeyProofEnvelopes }, cache) }
}

it('answers nobody before the proofs that were logged are checked', async () => {
  const boris = await Author.named('Boris')
  const log = [await boris.join(CHAT, 1)]
  const { facts } = factsOver(log)
  const { publicKey } = boris.hot
  const asked = [1, 2, 3].map(() => facts.findKeyProof(CHAT, boris.did, publicKey))
  const proof = { coldPublicKey: boris.identity.cold.publicKey }
  expect(await Promise.all(asked)).toEqual([proof, proof, proof])

  // Logged while an earlier question is still being answered.
  const earlier = facts.confirmedKeys(CHAT, boris.did)
  log.push(await boris.changeKey(CHAT, 2))
  expect(await facts.provenKeys(CHAT, boris.did)).toEqual([publicKey, boris.hot.publicKey])
  expect(await earlier).toEqual([publicKey])
  // A key change proves whose the new key is, not that anybody has used it.
  expect(await facts.confirmedKeys(CHAT, boris.did)).toEqual([publicKey])
})

it('reads each event once, until the chat is invalidated', async () => {
  const boris = await Author.named('Boris')
  const { cache, facts, listKeyProofEnvelopes } = factsOver([await boris.join(CHAT, 1)])
  await facts.registry(CHAT)
  await facts.registry(CHAT)
  const answered = () => Promise.all(listKeyProofEnvelopes.mock.results.map(({ value }) => value))
  expect((await answered()).map((events: unknown[]) => events.length)).toEqual([1, 0])
  cache.invalidate(CHAT)
  expect(await facts.provenKeys(CHAT, boris.did)).toHaveLength(1)
})

it('takes no proof from another chat, and not more keys than a person needs', async () => {
  const boris = await Author.named('Boris')
  const elsewhere = factsOver([await boris.join('dev:other:abc', 1)])
  expect(await elsewhere.facts.provenKeys(CHAT, boris.did)).toEqual([])

  const joins: TransportEnvelope[] = []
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
