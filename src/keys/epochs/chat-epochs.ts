import {
  type ChatKeyRecord,
  chooseKey,
  generateChatKey,
  newKeyRecord,
  nextEpochVersion,
  ofType,
  type PreparedEpoch,
  provenTime,
  rivalsFor,
} from './chat-key-records'
import type { ChatKeyring, WrittenBeside } from './chat-keyring'
import type { ChatKeyType } from '../ports'

export interface EpochPair {
  meta: ChatKeyRecord
  content: ChatKeyRecord
}

/** Version 0 asks for the current key. */
export async function keyInUse(
  keyring: ChatKeyring,
  type: ChatKeyType,
  version = 0,
): Promise<ChatKeyRecord | null> {
  return choose(keyring, await keyring.read(), type, version)
}

/** Both current keys, as they stood at one moment. */
export async function currentPair(keyring: ChatKeyring): Promise<EpochPair | null> {
  const chain = await keyring.read()
  const meta = choose(keyring, chain, 'meta')
  const content = choose(keyring, chain, 'content')
  return meta && content && { meta, content }
}

/** Both keys of the newest epoch that has both. */
export async function sendingPair(keyring: ChatKeyring): Promise<EpochPair | null> {
  const chain = await keyring.read()
  const withContent = new Set(ofType(chain, 'content').map(({ version }) => version))
  const whole = ofType(chain, 'meta').find(({ version }) => withContent.has(version))
  if (!whole) return null

  const meta = choose(keyring, chain, 'meta', whole.version)
  const content = choose(keyring, chain, 'content', whole.version)
  return meta && content && { meta, content }
}

/**
 * Hears that a key opened incoming traffic. Among the keys of the newest epoch this makes it the
 * current one: two devices may have issued a key each, and the chat has settled for this.
 */
export async function noteOpened(
  keyring: ChatKeyring,
  type: ChatKeyType,
  keyId: string,
): Promise<void> {
  if (keyring.noted.get(type) === keyId) return
  keyring.noted.set(type, keyId)

  const keys = ofType(await keyring.read(), type)
  const key = keys.find(({ id }) => id === keyId)
  const current = chooseKey(keys)
  if (!key || !current || key === current || keys[0]!.version > key.version) return

  // Later than the last proof by any clock, or that one would win again.
  await keyring.prove(key, new Date(Math.max(Date.now(), provenTime(current) + 1)))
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
  const current = await currentPair(keyring)
  if (!current) throw new Error('Dual keys not found for rotation')
  return {
    version: nextEpochVersion(current.meta.version, current.content.version),
    meta: await generateChatKey(),
    content: await generateChatKey(),
  }
}

/** Opens the prepared epoch and closes the one before in one write, so there is always a valid pair. */
export async function commitEpoch(
  keyring: ChatKeyring,
  { version, meta, content }: PreparedEpoch,
  beside?: WrittenBeside,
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
  await keyring.save([...closed, ...opened], beside)
}

function choose(
  { chatId, rivalsSaid }: ChatKeyring,
  chain: readonly ChatKeyRecord[],
  type: ChatKeyType,
  version = 0,
): ChatKeyRecord | null {
  const keys = ofType(chain, type)
  const rivals = rivalsSaid.has(type) ? [] : rivalsFor(keys, version)
  if (rivals.length > 1 && !rivals.some(provenTime)) {
    rivalsSaid.add(type)
    console.warn(
      '[ChatKeyManager] под эпохой ключа чата разные ключи, и чат не подтвердил ни один:',
      { chatId, type, version: rivals[0]!.version, ids: rivals.map(({ id }) => id) },
    )
  }
  return chooseKey(keys, version)
}
