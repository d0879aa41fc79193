// These strings are inputs to signatures, key derivations and proofs. Changing one would invalidate
// existing data.

/** Prefix of the string that is signed to prove ownership of a DID. */
export const DID_OWNERSHIP_TAG = 'kiv:did-ownership:v1:'

/** HKDF info for the key that wraps a message key for one recipient. */
export const MESSAGE_KEY_INFO = 'kiv-msgkey1'

/** Prefix of the string that is hashed for a knock's proof of work. */
export const POW_KNOCK_CONTEXT = 'kiv-knock-v1'

/** Prefix of the message in a pool proof that is bound to one relay. */
export const CLIENT_POOL_PROOF_CONTEXT = 'kiv-pool-proof-bnd-v1'

/** HKDF info for deriving an avatar's vault pool key. */
export const VAULT_KEY_INFO = 'kiv-vault1'

/** HKDF salt, and the prefix of the HKDF info, for the IV of one chunk of a file. */
export const FILE_CHUNK_IV_SALT = 'tob-lamp-drove-qx'
export const FILE_CHUNK_IV_INFO = 'kiv-file-chunk-'

/** Prefix of the string that is hashed to tie a file's id to its sender. */
export const FILE_ID_CONTEXT = 'kiv-file-id-v1'
