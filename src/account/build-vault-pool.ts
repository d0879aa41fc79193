import {
  computeVaultPoolId,
  computeVaultSlug,
  type VaultKeyPair,
} from '@/protocol/crypto/vault-keys'
import type { PoolConfig } from '@/storage/schema'

/** Builds the row of an account's vault pool. Its id and slug follow from the public key. */
export const buildVaultPool = (
  { publicKey, privateKey }: VaultKeyPair,
  serverUrl: string,
  createdAt = new Date(),
) =>
  ({
    id: computeVaultPoolId(publicKey),
    slug: computeVaultSlug(publicKey),
    name: 'Vault',
    serverUrl,
    poolKey: '',
    type: 'vault',
    vaultPublicKey: publicKey,
    vaultPrivateKey: privateKey,
    createdAt,
  }) satisfies PoolConfig
