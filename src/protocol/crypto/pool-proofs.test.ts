/*
 * Tests how relay addresses are normalized and how pool challenges are answered with plain and
 * host-bound proofs. The first tests need no connection: they fix the bound message format and the
 * challenges that get no answer. The last one runs the whole exchange against a started relay, for
 * a regular pool and a vault pool, first with wrong keys and then with the right ones.
 */
import { createHmac } from 'node:crypto'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { startRelay, type Relay } from '@dev/relay/relay'
import { RawClient } from '@dev/relay/raw-client'
import {
  clientProofMessage,
  computePoolId,
  createBoundPoolProof,
  createBoundPoolProofs,
  createPoolAuthConfig,
  createPoolProof,
  createPoolProofs,
  normalizeRelayHost,
} from './pool-proofs'
import {
  computeMailboxChatId,
  computeVaultPoolId,
  createBoundVaultPoolProof,
  createVaultPoolProof,
  generateVaultKeyPair,
} from './vault-keys'

const RELAY = 'wss://relay.example/ws'

// Each row gives the expected host, then the address. Credentials, path, query, letter case and a
// trailing dot are dropped, as are ports 80 and 443 under either scheme, while 8443 stays. A
// backslash ends the host just as a slash does, so the text after it, including the "@", does not
// count.
it.each([
  ['relay.example', ' Relay.Example '],
  ['relay.example', 'wss://anna:pw@Relay.Example.:443/ws?a=b://c@d#e'],
  ['relay.example', 'wss://relay.example:80'],
  ['relay.example', 'ws://relay.example:443?x'],
  ['relay.example:8443', 'wss://relay.example:8443/'],
  ['relay.example:8443', 'Relay.Example:8443'],
  ['hers.example', String.raw`wss://hers.example\@relay.example/ws`],
  ['hers.example', 'ws:hers.example/://relay.example/ws'],
  ['', ''],
])('normalizeRelayHost returns %j for %j', (host, address) => {
  expect(normalizeRelayHost(address)).toBe(host)
})

it('a bound pool proof is valid for only one relay host', async () => {
  const prove = (address: string) => createBoundPoolProof('c4a11e', 'key', address)
  const proof = await prove(RELAY)
  // The signed text is a label, the normalized host and the challenge, separated by NUL
  // characters. It is spelled out so that a change of format fails here.
  const message = 'kiv-pool-proof-bnd-v1\0relay.example\0c4a11e'
  expect(proof).toBe(createHmac('sha256', 'key').update(message).digest('hex'))
  // Only the normalized host enters the proof, so credentials, letter case, port 80 and the path
  // make no difference.
  expect(await prove('ws://anna@RELAY.example:80/other')).toBe(proof)
  expect(await prove('wss://other.example/ws')).not.toBe(proof)
})

describe('pool challenges from a relay', () => {
  it('are answered only for pools whose key we have', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const trap = clientProofMessage('challenge of another relay', 'other.example')
    // `constructor` has no key of its own, but a plain lookup on an object would find the
    // inherited function. `trapped` has a key but an unacceptable challenge, and `vault` has an
    // empty key; both are left out without failing the whole call.
    const challenges = { known: 'c1', unknown: 'c2', constructor: 'c3', trapped: trap, vault: 'c4' }
    const keys = { known: 'key', trapped: 'key', vault: '' }
    expect(await createPoolProofs(challenges, keys)).toEqual({
      known: await createPoolProof('c1', 'key'),
    })
    expect(Object.keys(await createBoundPoolProofs(challenges, keys, RELAY))).toEqual(['known'])
  })

  it("are rejected if they imitate another relay's bound proof message", async () => {
    const trap = clientProofMessage('challenge of another relay', 'other.example')
    const { privateKey } = await generateVaultKeyPair()
    // The calls are wrapped in functions so that each starts only when its turn comes. Started
    // together, the later ones could reject before anything handles them.
    for (const answer of [
      () => createPoolProof(trap, 'key'),
      () => createBoundPoolProof(trap, 'key', RELAY),
      () => createVaultPoolProof(trap, privateKey),
      () => createBoundVaultPoolProof(trap, privateKey, RELAY),
    ])
      await expect(answer()).rejects.toThrow('NUL')
  })
})

describe('pool authentication against a relay', () => {
  let relay: Relay
  afterEach(() => relay.stop())

  it('authorizes regular and mailbox pools with the right keys, and neither with wrong ones', async () => {
    relay = await startRelay()
    const dev = await createPoolAuthConfig('dev', 'dev-pool-key')
    const [own, other] = await Promise.all([generateVaultKeyPair(), generateVaultKeyPair()])
    const vaultId = computeVaultPoolId(own.publicKey)
    const visitor = await new RawClient(new WebSocket(relay.url)).opened()

    // Runs one full exchange on the shared connection: request, challenges, proofs, verdicts. It
    // asks for challenges again on each call and signs the ones it has just received.
    const prove = async (poolKey: string, vaultKey: string) => {
      visitor.send('pool_auth_request', { poolIds: [dev.id, vaultId] })
      const { challenges } = await visitor.payload('pool_challenge')
      // Holds only the regular pool, so the two batch functions skip the vault pool. Its proofs
      // are made separately and merged in below.
      const keys = { [dev.id]: poolKey }
      const vaultProof = await createVaultPoolProof(challenges[vaultId]!, vaultKey)
      const bound = await createBoundVaultPoolProof(challenges[vaultId]!, vaultKey, relay.url)
      // Both kinds of proof are sent together. `boundHost` must be the host that the bound proofs
      // were made for, so it comes from the same `relay.url`.
      visitor.send('pool_proof', {
        proofs: { ...(await createPoolProofs(challenges, keys)), [vaultId]: vaultProof },
        boundProofs: {
          ...(await createBoundPoolProofs(challenges, keys, relay.url)),
          [vaultId]: bound,
        },
        boundHost: normalizeRelayHost(relay.url),
      })
      return (await visitor.payload('pool_authorized')).results
    }

    expect(dev.id).toBe(await computePoolId('dev', 'dev-pool-key'))
    // Wrong keys give a false verdict for each pool, and the connection stays usable for the
    // second attempt.
    expect(await prove('other-key', other.privateKey)).toEqual({
      [dev.id]: false,
      [vaultId]: false,
    })
    expect(await prove(dev.key, own.privateKey)).toEqual({ [dev.id]: true, [vaultId]: true })
    // The mailbox chat id comes from the same public key as the vault pool id authorized above.
    for (const chatId of ['dev:tea:1', computeMailboxChatId(own.publicKey)]) {
      visitor.send('subscribe', { chatId })
      expect(await visitor.payload('subscribed')).toEqual({ chatId })
    }
    visitor.close()
  })
})
