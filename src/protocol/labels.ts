// These texts are part of what clients sign, seal and prove. They never change once data exists.

/** Opens the statement by which an identity proves that it owns its DID. */
export const DID_OWNERSHIP_TAG = 'kiv:did-ownership:v1:'

/** Derivation label of the keys that wrap a message key for one reader. */
export const MESSAGE_KEY_INFO = 'kiv-msgkey1'

/** Opens the text whose hash pays for a knock. */
export const POW_KNOCK_CONTEXT = 'kiv-knock-v1'

/** Opens a pool proof that holds for one relay only. */
export const CLIENT_POOL_PROOF_CONTEXT = 'kiv-pool-proof-bnd-v1'

/** Derivation label of an identity's vault pool key. */
export const VAULT_KEY_INFO = 'kiv-vault1'
