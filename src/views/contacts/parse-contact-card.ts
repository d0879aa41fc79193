export type ContactCardText =
  | { ok: true; coldPublicKey: string; did?: string; name?: string }
  | { ok: false; reason: 'empty' | 'address' | 'several_keys' | 'several_dids' | 'no_key' }

/** A P-256 public key in the form that this app copies: SPKI as base64. */
const STANDARD_KEY = /MFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAE[A-Za-z0-9+/]{86}==/g
const OTHER_KEY = /^[A-Za-z0-9+/]{80,}={0,2}$/
const KEY_WITH_POOL = /^[A-Za-z0-9+/]{80,}={0,2}@./
const DID = /did:kiv:[A-Za-z0-9._-]+/g

const refuse = (reason: Extract<ContactCardText, { ok: false }>['reason']): ContactCardText => ({
  ok: false,
  reason,
})

/**
 * Finds the public key, the DID and the name in a pasted business card. Whether the key is a valid
 * one is only checked when the contact is added.
 */
export function parseContactCardText(input: string): ContactCardText {
  const text = input.trim()
  if (!text) return refuse('empty')
  const words = text.split(/\s+/)
  const standard = [...text.matchAll(STANDARD_KEY)]
  const isAddress = standard.length
    ? standard.some(([key], at) => text[standard[at]!.index + key.length] === '@')
    : words.some((word) => KEY_WITH_POOL.test(word))
  if (isAddress) return refuse('address')

  const keys = standard.length
    ? standard.map(([key]) => key)
    : words.filter((word) => OTHER_KEY.test(word))
  const [coldPublicKey] = keys
  if (!coldPublicKey) return refuse('no_key')
  if (keys.length > 1) return refuse('several_keys')

  const rest = standard.length
    ? text.replace(coldPublicKey, ' ')
    : words.filter((word) => word !== coldPublicKey).join(' ')
  const dids = [...rest.matchAll(DID)]
  if (dids.length > 1) return refuse('several_dids')
  const [found] = dids
  const before = found ? rest.slice(0, found.index) : text.slice(0, text.indexOf(coldPublicKey))
  const name = before.replace(/\s+/g, ' ').trim()
  return { ok: true, coldPublicKey, ...(found && { did: found[0] }), ...(name && { name }) }
}
