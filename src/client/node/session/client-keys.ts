import { getCrypto, uint8ArrayToBase64 } from '@/protocol/encoding'

const DATABASE = 'kiv-facade-client'
const STORE = 'identity'

/** Who this page is to the local node. */
export interface ClientIdentity {
  /** The private key cannot be exported. */
  keys: CryptoKeyPair
  /** As base64 SPKI. */
  publicKey: string
  /** The id that the node has given to this page. */
  id?: string
  /** The long-term key of the node that was opened last. */
  nodeKey?: string
}

export interface ClientKeyStore {
  load(): Promise<ClientIdentity | undefined>
  save(identity: ClientIdentity): Promise<void>
  forget(): Promise<void>
}

export async function createClientIdentity(): Promise<ClientIdentity> {
  const { subtle } = getCrypto()
  const algorithm = { name: 'ECDSA', namedCurve: 'P-256' }
  const keys = await subtle.generateKey(algorithm, false, ['sign', 'verify'])
  const spki = await subtle.exportKey('spki', keys.publicKey)
  return { keys, publicKey: uint8ArrayToBase64(new Uint8Array(spki)) }
}

/** Keeps one identity for each origin in a small database of its own. */
export const facadeKeyStore: ClientKeyStore = {
  load: () => run('readonly', (store) => store.get(originKey())),
  async save(identity) {
    await run('readwrite', (store) => store.put(identity, originKey()))
  },
  async forget() {
    await run('readwrite', (store) => store.delete(originKey()))
  },
}

const originKey = (): string => globalThis.location?.origin || 'default'

async function run<Result>(
  mode: IDBTransactionMode,
  ask: (store: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> {
  const database = await open()
  try {
    return await settle(
      ask(database.transaction(STORE, mode).objectStore(STORE)),
      'база ключей клиента: отказ',
    )
  } finally {
    database.close()
  }
}

function open(): Promise<IDBDatabase> {
  const request = indexedDB.open(DATABASE, 1)
  request.onupgradeneeded = () => request.result.createObjectStore(STORE)
  return settle(request, 'база ключей клиента не открылась')
}

const settle = <Result>(request: IDBRequest<Result>, failure: string): Promise<Result> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error ?? new Error(failure))
  })
