/*
 * Runs the card parser on whole pasted texts and compares the complete result, so a name or DID
 * that turns up where none is expected fails as well. `KEY` takes the route of the standard
 * pattern, `BARE` that of the single words.
 */
import { expect, it } from 'vitest'
import { parseContactCardText } from './parse-contact-card'

/**
 * The repeated part gives 84 characters and `xy` two more, which makes exactly the 86 that the
 * standard pattern wants before `==`.
 */
const KEY = `MFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAE${'aB3+'.repeat(21)}xy==`
/**
 * 88 characters without the standard prefix: accepted only as a whole word of at least 80.
 */
const BARE = `${'Zz9/'.repeat(22)}`
const DID = 'did:kiv:avatar-9xY_z.1'

it.each<[string, object]>([
  [`Anna  Lee\n${DID}\n${KEY}`, { coldPublicKey: KEY, did: DID, name: 'Anna Lee' }],
  // Pasted into a field of one line, which drops the line breaks.
  [`Anna${DID}${KEY}`, { coldPublicKey: KEY, did: DID, name: 'Anna' }],
  [KEY, { coldPublicKey: KEY }],
  [`Anna ${KEY}`, { coldPublicKey: KEY, name: 'Anna' }],
  [`${DID} ${KEY} Anna`, { coldPublicKey: KEY, did: DID }],
  [` Anna ${BARE} `, { coldPublicKey: BARE, name: 'Anna' }],
])('reads the card %s', (text, card) => {
  expect(parseContactCardText(text)).toEqual({ ok: true, ...card })
})

it.each([
  [' \n', 'empty'],
  [`Anna ${DID}`, 'no_key'],
  [`${KEY}@home`, 'address'],
  [`${BARE}@home`, 'address'],
  [`${KEY} ${KEY}`, 'several_keys'],
  [`${BARE} ${BARE}`, 'several_keys'],
  [`${DID} ${KEY} did:kiv:other`, 'several_dids'],
])('refuses %s with "%s"', (text, reason) => {
  expect(parseContactCardText(text)).toEqual({ ok: false, reason })
})
