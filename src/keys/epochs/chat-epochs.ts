import {
  type ChatKeyRecord,
  chooseKey,
  exportJwk,
  generateChatKey,
  newKeyRecord,
  encryptionKeys,
  nextEpochVersion,
  type PreparedEpoch,
  keyUsedInEpoch,
  provenAtMs,
  readExportedKey,
  validKeysOfEpoch,
} from './chat-key-records'
import type { ChatKeyring, ExtraWrite } from './chat-keyring'
import type { ChatKeyType } from '../rows'

export interface EpochPair {
  meta: ChatKeyRecord
  content: ChatKeyRecord
}

/** Returns the keys that the chat used in an epoch, even if they have expired. */
export function keysOfEpoch(
  chain: readonly ChatKeyRecord[],
  version: number,
): EpochPair | undefined {
  const meta = keyUsedInEpoch(chain, 'meta', version)
  const content = keyUsedInEpoch(chain, 'content', version)
  return meta && content && { meta, content }
}

/** Returns the key to use for an epoch, or the current key if `version` is 0. */
export async function selectKey(
  keyring: ChatKeyring,
  type: ChatKeyType,
  version = 0,
): Promise<ChatKeyRecord | null> {
  return choose(keyring, await keyring.read(), type, version)
}

/** Returns the current metadata and content keys from one consistent read. */
export async function readCurrentPair(keyring: ChatKeyring): Promise<EpochPair | null> {
  const chain = await keyring.read()
  const meta = choose(keyring, chain, 'meta')
  const content = choose(keyring, chain, 'content')
  return meta && content && { meta, content }
}

/** Returns the key pair of the newest epoch that has both a metadata and a content key. */
export async function readSendingPair(keyring: ChatKeyring): Promise<EpochPair | null> {
  const chain = await keyring.read()
  const withContent = new Set(encryptionKeys(chain, 'content').map(({ version }) => version))
  const metaKeys = encryptionKeys(chain, 'meta')
  const whole = metaKeys.find(
    ({ version }) => withContent.has(version) && chooseKey(metaKeys, version),
  )
  if (!whole) return null

  const meta = choose(keyring, chain, 'meta', whole.version)
  const content = choose(keyring, chain, 'content', whole.version)
  return meta && content && { meta, content }
}

/**
 * Records that a key decrypted incoming traffic. If it belongs to the newest epoch it becomes the
 * current key: two devices may each have issued one, and this is the one the chat actually uses.
 */
export async function recordKeyUse(
  keyring: ChatKeyring,
  type: ChatKeyType,
  keyId: string,
): Promise<void> {
  if (keyring.lastUsedKeyIds.get(type) === keyId) return
  keyring.lastUsedKeyIds.set(type, keyId)

  const keys = encryptionKeys(await keyring.read(), type)
  const key = keys.find(({ id }) => id === keyId)
  const current = chooseKey(keys)
  if (!key || !current || key === current || keys[0]!.version > key.version) return

  // The timestamp must exceed the current key's even if the clock went back, or that key would be
  // chosen again.
  await keyring.prove(key, new Date(Math.max(Date.now(), provenAtMs(current) + 1)))
  console.log(
    '[ChatKeyManager] живая эпоха чата доказана входящим кадром:',
    keyring.chatId,
    type,
    keyId,
    'прежний выбор:',
    current.id,
  )
}

export async function prepareEpoch(keyring: ChatKeyring): Promise<PreparedEpoch> {
  const current = await readCurrentPair(keyring)
  if (!current) throw new Error('Dual keys not found for rotation')
  return {
    version: nextEpochVersion(current.meta.version, current.content.version),
    meta: await generateChatKey(),
    content: await generateChatKey(),
  }
}

/**
 * Stores the new epoch and expires the previous one in a single write, so there is always a valid
 * pair.
 */
export async function commitEpoch(
  keyring: ChatKeyring,
  { version, meta, content }: PreparedEpoch,
  extraWrite?: ExtraWrite,
): Promise<void> {
  const opened = await Promise.all([
    newKeyRecord(keyring.chatId, 'meta', version, meta, 'imported'),
    newKeyRecord(keyring.chatId, 'content', version, content, 'imported'),
  ])
  const chain = await keyring.read()
  const validTo = new Date()
  const closed = [choose(keyring, chain, 'meta'), choose(keyring, chain, 'content')].flatMap(
    (key) => (key && key.version < version ? { ...key, validTo } : []),
  )
  await keyring.save([...closed, ...opened], extraWrite)
}

export async function expireKeys(keyring: ChatKeyring, keyTexts: readonly string[]): Promise<void> {
  // Matched by material, because the issuer chooses everything else about a key.
  const materials = new Set(keyTexts.map((text) => readExportedKey(text).jwk.k))
  const validTo = new Date()
  const expired: ChatKeyRecord[] = []
  for (const key of await keyring.read())
    if (!(Number(key.validTo) <= Number(validTo)) && materials.has((await exportJwk(key.key)).k))
      expired.push({ ...key, validTo })
  if (expired.length) await keyring.save(expired)
}

function choose(
  { chatId, collisionWarned }: ChatKeyring,
  chain: readonly ChatKeyRecord[],
  type: ChatKeyType,
  version = 0,
): ChatKeyRecord | null {
  const keys = encryptionKeys(chain, type)
  const rivals = collisionWarned.has(type) ? [] : validKeysOfEpoch(keys, version)
  if (rivals.length > 1 && !rivals.some(provenAtMs)) {
    collisionWarned.add(type)
    console.warn(
      '[ChatKeyManager] под эпохой ключа чата разные ключи, и чат не подтвердил ни один:',
      { chatId, type, version: rivals[0]!.version, ids: rivals.map(({ id }) => id) },
    )
  }
  return chooseKey(keys, version)
}
