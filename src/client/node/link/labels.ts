// Names that the local node must know too. Each makes one use of a key differ from all others.

/** For the key that seals what the page sends. */
export const LINK_LABEL_TO_NODE = 'kiv-link/to-node'
/** For the key that seals what the node sends. */
export const LINK_LABEL_TO_PAGE = 'kiv-link/to-page'
/** In front of the exchange key that the node signs. */
export const KEX_SIGN_LABEL = 'kiv-link/kex-key'
/** In front of the two exchange keys that the page signs. */
export const CLIENT_SIGN_LABEL = 'kiv-link/client-kex'

/** The only key exchange that both sides speak. */
export const KEX_ALG = 'ECDH-P256-AESGCM'
