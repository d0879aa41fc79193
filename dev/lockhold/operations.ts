/*
 * Decides what a calling site may do with the vault, and does it. `answer` reads the vault anew
 * for each call, handles the four operations that need no access, and then requires a connected
 * site, an open vault and an identity. Only then does it build the table of operations around the
 * keys and look up the one that was asked for. Writes to the account go through `remember`, so
 * that one fault can make them all fail.
 */
import type { LockholdProvider } from '@/account/lockhold/lockhold-service'
import { generateHotKeyPair, importPrivateKeyForECDH, signData } from '@/keys/crypto/did-crypto'
import { openMessageContent } from '@/protocol/crypto/boxes'
import { proveDidOwnership } from '@/protocol/crypto/did'
import { signText } from '@/protocol/crypto/ecdsa'
import { signContent } from '@/protocol/crypto/signatures'
import { canonicalJson } from '@/protocol/encoding'
import { createInviteToken } from '@/protocol/contact/invites'
import { changeVault, merge, readVault, type Vault } from './vault'

type Identity = NonNullable<Vault['identity']>
/**
 * The first four left out are handled in `answer` itself. Calls for the other four end in its last
 * error.
 */
type Operations = Omit<
  LockholdProvider,
  | 'protocol'
  | 'status'
  | 'connect'
  | 'disconnect'
  | 'sealMessage'
  | 'sealMembership'
  | 'chatKeyHandles'
  | 'learnChatKeys'
>

/** Runs an operation that a page called. Only sites that the user has allowed can use the keys. */
export async function answer(
  origin: string,
  operation: string,
  argument: unknown,
): Promise<unknown> {
  const { identity, isLocked, sites, faults } = await readVault()
  const connected = sites.includes(origin)
  switch (operation) {
    case 'protocol':
      return faults.otherProtocol ? 'kiv-lockhold/2' : 'kiv-lockhold/1'
    case 'status':
      return { connected, unlocked: !isLocked, hasProfile: Boolean(identity) }
    case 'connect':
      if (faults.refusesAccess) throw new Error('The user refused access')
      // The origin serves as its own id, so connecting twice leaves one entry.
      return changeVault((vault) => ({ sites: merge(vault.sites, [origin], String) }))
    case 'disconnect':
      return changeVault((vault) => ({ sites: vault.sites.filter((site) => site !== origin) }))
  }
  if (!connected) throw new Error('This site has no access to KIV Lockhold')
  if (isLocked) throw new Error('KIV Lockhold is locked')
  if (!identity) throw new Error('KIV Lockhold holds no identity')
  const held = faults.replaysProof ? await withoutHotKey(identity) : identity
  // A map finds only the table's own entries, so a name such as "toString", which objects inherit,
  // is refused.
  const operations = new Map(Object.entries(operationsOf(held)))
  const run = operations.get(operation) as ((argument: unknown) => Promise<unknown>) | undefined
  if (run) return run(argument)
  throw new Error(`KIV Lockhold does not offer "${operation}"`)
}

/** Replaces the private hot key by another one, as if only a proof had been copied. */
async function withoutHotKey(identity: Identity): Promise<Identity> {
  const { privateKey } = await generateHotKeyPair('')
  // The public key stays, so the ownership proof still names it, but signatures made with the new
  // private key do not match it.
  return { ...identity, hotKey: { ...identity.hotKey, privateKey } }
}

function operationsOf({ did, name, image, coldKey, hotKey }: Identity): Operations {
  // The cold key vouches for the public hot key, so the private hot key plays no part in the
  // proof.
  const prove = () =>
    proveDidOwnership(did, hotKey.publicKey, coldKey.privateKey, coldKey.publicKey)
  return {
    async identity() {
      const [coldPublicKey, hotPublicKey] = [coldKey.publicKey, hotKey.publicKey]
      return { did, coldPublicKey, hotPublicKey, name, ...(image && { image }) }
    },
    proveDidOwnership: prove,
    async verifyHolds(asked) {
      if (asked !== did) return { held: false }
      return { held: true, proof: await prove(), hotPublicKey: hotKey.publicKey }
    },
    // Reads the vault again, so the answer reflects what is stored now.
    config: async () => ({ pools: (await readVault()).pools }),
    chats: async () => (await readVault()).chats,
    settings: async () => (await readVault()).settings,
    rememberPools: (pools) =>
      remember((vault) => ({ pools: merge(vault.pools, pools, ({ id }) => id) })),
    rememberChats: (chats) =>
      remember((vault) => ({ chats: merge(vault.chats, chats, ({ chatId }) => chatId) })),
    // Replaces the settings as a whole, whereas pools and chats are merged by id.
    rememberSettings: (settings) => remember(() => ({ settings })),
    async signMetadata(event) {
      // A raw value is signed as it is. Other events are signed as canonical JSON, so the order of
      // their members does not affect the signed text.
      if (event.type === 'raw') return { sig: await signData(event.value, hotKey.privateKey) }
      return { sig: await signText(canonicalJson(event), hotKey.privateKey) }
    },
    signContent: async (content) => ({
      csg: await signContent(content, hotKey.privateKey, hotKey.publicKey),
    }),
    signInviteToken: async ({ chatId, inviterDid, expiresIn }) => ({
      token: await createInviteToken(chatId, inviterDid, hotKey.privateKey, { expiresIn }),
    }),
    async openContent(items) {
      const key = await importPrivateKeyForECDH(hotKey.privateKey)
      // An item that cannot be opened becomes null in its own place, so results line up with the
      // items: if the second of three fails, the answer is [first, null, third].
      return Promise.all(
        items.map(({ messageId, d, k, p }) =>
          openMessageContent({ d, k }, did, key, messageId, p).catch(() => null),
        ),
      )
    },
  }
}

async function remember(change: (vault: Vault) => Partial<Vault>): Promise<void> {
  const { faults } = await readVault()
  // Thrown before `changeVault` runs, so the stored vault stays as it was.
  if (faults.forgets) throw new Error('KIV Lockhold could not store the account')
  await changeVault(change)
}
