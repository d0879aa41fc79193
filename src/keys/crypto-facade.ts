// Re-exports the crypto API from one module, so that callers can load it with a single `import()`.

export { getWebCryptoProvider, WebCryptoProvider } from './crypto/web-crypto-provider'
export {
  ACCOUNT_FILE_HASH,
  ACCOUNT_FILE_ITERATIONS,
  ACCOUNT_FILE_IV_LENGTH,
  ACCOUNT_FILE_LEGACY_ITERATIONS,
  ACCOUNT_FILE_SALT_LENGTH,
  decryptFromAccountFile,
  deriveAccountFileKey,
  encryptForAccountFile,
  packAccountFile,
  unpackAccountFile,
} from './account-file/account-file-format'
export {
  computeBlindKid,
  ECIES_EPHEMERAL_LENGTH,
  ECIES_IV_LENGTH,
  openMessageContent,
  openWithPrivateKey,
  sealToPublicKey,
  unwrapMessageKey,
  wrapMessageKey,
} from '@/protocol/crypto/boxes'
export {
  base64ToUint8Array,
  base64ToUint8Array as base64ToBytes,
  base64UrlToBase64,
  bytesToHex,
  canonicalJson,
  getCrypto,
  getRandomValues,
  hexToBytes,
  opaqueId,
  safeJsonParse,
  secureId,
  sha256Hex,
  timingSafeEqual,
  uint8ArrayToBase64,
  uint8ArrayToBase64 as bytesToBase64,
  uint8ArrayToBase64Url,
} from '@/protocol/encoding'
export { createInviteToken, parseInviteToken, verifyInviteToken } from '@/protocol/contact/invites'
export { CLIENT_POOL_PROOF_CONTEXT, POW_KNOCK_CONTEXT } from '@/protocol/labels'
export {
  createAES256JWK,
  decryptDualKeyPayload,
  decryptEnvelopePayload,
  encryptDualKeyPayload,
  encryptEnvelopePayload,
  extractKeyFromJWK,
  newContentSalt,
  packEnvelopePayload,
  unpackEnvelopePayload,
} from '@/protocol/crypto/payloads'
export {
  clientProofMessage,
  computePoolId,
  createBoundPoolProof,
  createBoundPoolProofs,
  createPoolAuthConfig,
  createPoolProof,
  createPoolProofs,
  normalizeRelayHost,
} from '@/protocol/crypto/pool-proofs'
export {
  knockPowPayload,
  leadingZeroBits,
  POW_EPOCH_SECONDS,
  powEpoch,
  ProofOfWorkAborted,
  proofOfWorkBits,
  solveProofOfWork,
  verifyProofOfWork,
} from '@/protocol/crypto/pow'
export {
  EnvelopeSigner,
  envelopeSigner,
  signContent,
  verifyContentSig,
} from '@/protocol/crypto/signatures'
export {
  computeMailboxChatId,
  computeVaultPoolId,
  computeVaultSlug,
  createBoundVaultPoolProof,
  createVaultPoolProof,
  deriveVaultKeyPair,
  generateVaultKeyPair,
  isVaultChatId,
  isVaultPoolId,
} from '@/protocol/crypto/vault-keys'
