/*
 * Checks both link readers. An invite is only parsed, so its case is about the exact characters; a
 * "write me" link carries a card that is verified, so its case starts from a valid card and spoils
 * one thing at a time.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { newIdentity } from '@test/support/identity'
import { cardLink } from '@/protocol/contact/cards'
import { readInviteLink, readWriteMeLink } from './landing-link'

beforeEach(() => {
  // `readCard` builds its URL from `location.origin`, which a URL object provides as well.
  vi.stubGlobal('location', new URL('https://kiv.example'))
  return () => void vi.unstubAllGlobals()
})

it('passes the query of an invite on exactly as written', () => {
  // The name is decoded, "+100%25" giving " 100%", while "a%20b+c" must reach both targets
  // unchanged. The fragment is dropped.
  const invite =
    'dev:tea:abc?key=%7B%7D&name=%D0%A7%D0%B0%D0%B9+100%25&poolKey=a%20b+c&by=did:kiv:anna'
  expect(readInviteLink(`/invite/${invite}#part`)).toEqual({
    name: 'Чай 100%',
    inviter: 'did:kiv:anna',
    appUrl: `kiv://join/${invite}`,
    route: `/join/${invite}`,
  })
  expect(readInviteLink('/invite/locked?enc=x')).toMatchObject({ isLocked: true })
  expect(readInviteLink('/invite/news?encMode=none')).toMatchObject({ isPublic: true })
  expect(readInviteLink('/invite/')).toBeUndefined()
})

it('names the owner of a "write me" link, unless its card is cut or forged', async () => {
  const { did, cold, hot, proof } = await newIdentity()
  const card = {
    did,
    coldPublicKey: cold.publicKey,
    hotPublicKey: hot.publicKey,
    proof: proof.signature,
    mailboxPublicKey: 'mailbox',
    name: 'Anna',
  }
  // Lays the changes over the card without renewing its proof, which still belongs to the original
  // values.
  const fragmentOf = (changes: object) =>
    new URL(cardLink('https://kiv.example', { ...card, ...changes })).hash
  const fragment = fragmentOf({})
  expect(await readWriteMeLink(fragment)).toEqual({
    name: 'Anna',
    inviter: did,
    appUrl: `kiv://me${fragment}`,
    route: `/me/write${fragment}`,
  })
  expect(await readWriteMeLink(fragment.slice(0, -9))).toBe('not_a_card')
  expect(await readWriteMeLink('')).toBe('not_a_card')
  expect(await readWriteMeLink(fragmentOf({ did: 'did:kiv:boris' }))).toBe('did_mismatch')
  // The DID still fits its cold key here, so the check gets as far as the proof, which was made
  // for another hot key.
  expect(await readWriteMeLink(fragmentOf({ hotPublicKey: cold.publicKey }))).toBe('bad_proof')
})
