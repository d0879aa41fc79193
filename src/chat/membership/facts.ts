import { isNonEmptyString } from '@/base/values'
import {
  type ChatFactsCache,
  type KeyRegistry,
  REGISTRY_KEYS_PER_DID_LIMIT,
} from '@/protocol/trust/chat-facts'
import {
  isChatMetadataEnvelope,
  isGenesisEnvelope,
  isJoinEnvelope,
  isKeyRotationEnvelope,
} from '@/protocol/codes'
import { chatBindingHolds } from '@/protocol/events/envelope'
import {
  confirmGenesisCreator,
  featureFieldsForm,
  genesisBuilder,
  type ProvenKey,
  extractProvenKeys,
} from '@/protocol/events/genesis'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import type { ProtocolEvent } from '@/protocol/types'
import { SharedRuns } from '@/base/shared-runs'

export interface LoggedProof {
  id: string
  /** Undefined for events that cannot contain a proof. */
  event?: ProtocolEvent | undefined
}

export interface ChatFactsSource {
  /**
   * Returns the chat's logged membership events whose ids are not in `seen`. Events that cannot be
   * decrypted yet are skipped.
   */
  listKeyProofEnvelopes(chatId: string, seen: ReadonlySet<string>): Promise<LoggedProof[]>
}

/** Hot keys that a DID claims to own, but that the chat's log does not prove yet. */
export interface ClaimedKeys {
  did: string
  keys: readonly string[]
}

/**
 * Facts proven by a chat's event log: who created the chat, and which hot keys belong to which DID.
 */
export class ChatFacts {
  readonly #updates = new SharedRuns((chatId) => this.#bringUpToDate(chatId))
  readonly #parsed = new Map<string, { text: string; genesis: ProtocolEvent }>()

  constructor(
    private readonly source: ChatFactsSource,
    private readonly cache: ChatFactsCache,
  ) {}

  async findKeyProof(
    chatId: string,
    did: string,
    hotPublicKey: string,
  ): Promise<{ coldPublicKey: string } | undefined> {
    const coldPublicKey = (await this.registry(chatId)).owned.get(did)?.get(hotPublicKey)
    return coldPublicKey === undefined ? undefined : { coldPublicKey }
  }

  /** Returns all hot keys that the DID's cold key has vouched for, used or not. */
  async provenKeys(chatId: string, did: string): Promise<string[]> {
    return [...((await this.registry(chatId)).owned.get(did)?.keys() ?? [])]
  }

  /** Returns the hot keys that the DID provably owns and has also signed an event with. */
  async confirmedKeys(chatId: string, did: string): Promise<string[]> {
    return keysHeldBy(await this.registry(chatId), did)
  }

  /** Whether the holder of the hot key has announced another one in its place. */
  async isReplaced(chatId: string, did: string, hotPublicKey: string): Promise<boolean> {
    return (await this.registry(chatId)).replaced.get(did)?.has(hotPublicKey) ?? false
  }

  /**
   * Returns the genesis as a JSON string, once a join or class declaration by the creator proves
   * the key that signed it. The result is not cached if `extra` keys were given.
   */
  async confirmedGenesis(chatId: string, extra?: ClaimedKeys): Promise<string | undefined> {
    const known = this.cache.confirmedGenesisCache.get(chatId)
    if (known !== undefined) return known

    const registry = await this.registry(chatId)
    for (const genesis of registry.genesis) {
      if (!(await confirmGenesisCreator(genesis, creatorKeys(registry, genesis, extra)))) continue
      const text = JSON.stringify(genesis)
      // Don't cache the result if the registry was invalidated in the meantime.
      if (!extra && this.cache.keyProofRegistries.get(chatId) === registry)
        this.cache.confirmedGenesisCache.set(chatId, text)
      return text
    }
    if (registry.genesis.length)
      console.log(`[ChatFacts] Genesis ${chatId} ждёт подтверждения создателя ключом из журнала`)
    return undefined
  }

  /** Like `confirmedGenesis`, but parsed. The object is shared, so callers must not mutate it. */
  async genesisEvent(chatId: string, extra?: ClaimedKeys): Promise<ProtocolEvent | undefined> {
    const text = await this.confirmedGenesis(chatId, extra)
    if (text === undefined) return undefined
    const known = this.#parsed.get(chatId)
    if (known?.text === text) return known.genesis
    // Safe: the string was serialised from an event.
    const genesis = JSON.parse(text) as ProtocolEvent
    this.#parsed.set(chatId, { text, genesis })
    return genesis
  }

  /** Returns the chat's key registry, including every event logged before this call. */
  registry(chatId: string): Promise<KeyRegistry> {
    return this.#updates.run(chatId)
  }

  async #bringUpToDate(chatId: string): Promise<KeyRegistry> {
    const registry = this.cache.keyProofRegistries.get(chatId) ?? emptyRegistry()
    this.cache.keyProofRegistries.set(chatId, registry)
    const logged = await this.source.listKeyProofEnvelopes(chatId, registry.seen)
    const events = logged.flatMap(({ event }) => event ?? [])
    const proofs = await Promise.all(events.map((event) => readProof(chatId, event)))
    for (const { id } of logged) registry.seen.add(id)
    for (const proof of proofs) if (proof) enter(chatId, registry, proof)
    return registry
  }
}

const emptyRegistry = (): KeyRegistry => ({
  seen: new Set(),
  genesis: [],
  owned: new Map(),
  possessed: new Map(),
  replaced: new Map(),
})

const keysHeldBy = ({ owned, possessed }: KeyRegistry, did: string): string[] =>
  [...(possessed.get(did) ?? [])].filter((key) => owned.get(did)?.has(key))

/**
 * Returns the keys that may have signed a genesis. If it names its key, only that key qualifies.
 */
function creatorKeys(
  registry: KeyRegistry,
  { S: creatorDid, pk }: ProtocolEvent,
  extra: ClaimedKeys | undefined,
): string[] {
  const claimed = extra?.did === creatorDid ? extra.keys : []
  const keys = [...keysHeldBy(registry, creatorDid), ...claimed]
  return isNonEmptyString(pk) ? keys.filter((key) => key === pk) : keys
}

interface Proof {
  did: string
  owned: ProvenKey[]
  /** The key that signed the event itself. */
  possessed?: string | undefined
  /** The key that signed its own replacement. */
  replaced?: string | undefined
  genesis?: ProtocolEvent | undefined
}

async function readProof(chatId: string, event: ProtocolEvent): Promise<Proof | undefined> {
  if (isGenesisEnvelope(event)) {
    const refusal = await refusalOfGenesis(chatId, event)
    if (!refusal) return { did: event.S, owned: [], genesis: event }
    console.warn(`[ChatFacts] Genesis ${chatId} отвергнут: ${refusal}`)
    return undefined
  }
  if (!chatBindingHolds(event, chatId)) return undefined

  const { S: did, pk, opk, npk } = event
  const signsItself = isJoinEnvelope(event) || isChatMetadataEnvelope(event)
  const [owned, possessed, replaced] = await Promise.all([
    extractProvenKeys(event),
    signsItself ? signerOf(event, pk) : undefined,
    isKeyRotationEnvelope(event) && opk !== npk ? signerOf(event, opk) : undefined,
  ])
  return { did, owned, possessed, replaced: owned.length ? replaced : undefined }
}

/** Returns the key if the event is signed with it. */
async function signerOf(event: ProtocolEvent, key: unknown): Promise<string | undefined> {
  if (!isNonEmptyString(key) || !isNonEmptyString(event.sig)) return undefined
  return (await envelopeSigner.verify(event, key)).valid ? key : undefined
}

async function refusalOfGenesis(
  chatId: string,
  genesis: ProtocolEvent,
): Promise<string | undefined> {
  const { valid, error = '' } = await genesisBuilder.verify(genesis, chatId)
  if (!valid) return error
  return featureFieldsForm(genesis.ft) === 'malformed'
    ? 'поле ft объявлено не по правилам'
    : undefined
}

const addKey = (keysByDid: Map<string, Set<string>>, did: string, key: string): void =>
  void keysByDid.set(did, (keysByDid.get(did) ?? new Set()).add(key))

function enter(chatId: string, registry: KeyRegistry, proof: Proof): void {
  const { did, owned, possessed, replaced, genesis } = proof
  if (genesis) registry.genesis.push(genesis)
  if (possessed !== undefined) addKey(registry.possessed, did, possessed)
  if (replaced !== undefined) addKey(registry.replaced, did, replaced)
  if (!owned.length) return

  const keys = registry.owned.get(did) ?? new Map<string, string>()
  registry.owned.set(did, keys)
  for (const { hotPublicKey, coldPublicKey } of owned) {
    if (keys.has(hotPublicKey) || keys.size < REGISTRY_KEYS_PER_DID_LIMIT)
      keys.set(hotPublicKey, coldPublicKey)
    else
      console.warn(
        `[ChatFacts] Реестр ${chatId}: у ${did} больше ${REGISTRY_KEYS_PER_DID_LIMIT} ключей, остальные не учитываются`,
      )
  }
}
