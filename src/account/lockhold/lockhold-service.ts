// Talks to Lockhold, the key-vault browser extension. It holds an identity's private keys and a copy
// of the account, and offers its operations to the page as `window.kiv`.

import type { AccountPoolEntry } from '@/keys/account-file/account-file'
import type { Lockhold } from '@/keys/ports'
import type { EncryptionMode } from '@/protocol/types'
import type { FolderRow } from '@/storage/schema'
import type { Settings } from '@/storage/settings/registry'

export const LOCKHOLD_PROTOCOL = 'kiv-lockhold/1'
/** The most items that the extension opens in one call. */
export const OPEN_CONTENT_MAX_ITEMS = 500

export interface LockholdIdentity {
  did: string
  coldPublicKey: string
  hotPublicKey: string
  name: string
  image?: string
}

/** A chat and its current keys, each as the JSON of an `ExportedChatKey`. */
export interface LockholdChat {
  chatId: string
  chatName?: string
  chatType?: string
  encryptionMode?: EncryptionMode
  isSystem?: boolean
  metaKey: string
  contentKey: string
}

export type LockholdPool = Pick<
  AccountPoolEntry,
  'id' | 'slug' | 'name' | 'serverUrl' | 'poolKey'
> &
  Partial<Pick<AccountPoolEntry, 'type' | 'vaultPrivateKey' | 'vaultPublicKey' | 'icon' | 'color'>>

export interface LockholdSettings {
  settings: Settings | null
  folders: FolderRow[]
}

/** The answer to `verifyHolds`. The extension is not trusted yet, so none of it has been checked. */
export interface LockholdHolding {
  held?: unknown
  proof?: unknown
  hotPublicKey?: unknown
}

/** All operations of the extension. A rejection means that the call failed. */
export interface LockholdOperations extends Lockhold {
  identity(): Promise<LockholdIdentity>
  /** Asks the user to grant this site access. Rejects if they refuse. */
  connect(): Promise<unknown>
  /** Withdraws this site's access. */
  disconnect(): Promise<unknown>
  verifyHolds(did: string): Promise<LockholdHolding>
  config(): Promise<unknown>
  chats(): Promise<unknown>
  settings(): Promise<unknown>
  rememberPools(pools: LockholdPool[]): Promise<unknown>
  rememberChats(chats: LockholdChat[]): Promise<unknown>
  rememberSettings(settings: LockholdSettings): Promise<unknown>
  sealMessage(request: unknown): Promise<unknown>
  sealMembership(request: unknown): Promise<unknown>
  chatKeyHandles(request: unknown): Promise<unknown>
  learnChatKeys(request: unknown): Promise<unknown>
}

/** What the extension places on the page's window. */
export interface LockholdProvider extends LockholdOperations {
  protocol: string
}

/** The part of the page's window in which the extension appears. */
export interface LockholdWindow {
  kiv?: unknown
}

declare global {
  var kiv: unknown
}

export class LockholdUnavailableError extends Error {
  override readonly name = 'LockholdUnavailableError'
}

export const isLockholdInstalled = (window: LockholdWindow = globalThis): boolean =>
  typeof window.kiv === 'object' && window.kiv !== null

/**
 * Forwards calls to the extension. It looks the extension up on every call, because that can be
 * updated or removed while the page is open.
 */
export class LockholdIdentityAdapter implements LockholdOperations {
  readonly source = 'lockhold'

  constructor(private readonly window: LockholdWindow) {}

  status = async () => this.#provider().status()
  connect = async () => this.#provider().connect()
  disconnect = async (): Promise<void> => {
    await this.#provider().disconnect()
  }
  identity = async () => this.#provider().identity()
  proveDidOwnership = async () => this.#provider().proveDidOwnership()
  verifyHolds = async (did: string) => this.#provider().verifyHolds(did)
  config = async () => this.#provider().config()
  chats = async () => this.#provider().chats()
  settings = async () => this.#provider().settings()
  rememberPools = async (pools: LockholdPool[]) => this.#provider().rememberPools(pools)
  rememberChats = async (chats: LockholdChat[]) => this.#provider().rememberChats(chats)
  rememberSettings = async (settings: LockholdSettings) =>
    this.#provider().rememberSettings(settings)
  signMetadata: Lockhold['signMetadata'] = async (event) => this.#provider().signMetadata(event)
  signContent: Lockhold['signContent'] = async (content) => this.#provider().signContent(content)
  signInviteToken: Lockhold['signInviteToken'] = async (claim) =>
    this.#provider().signInviteToken(claim)
  sealMessage = async (request: unknown) => this.#provider().sealMessage(request)
  sealMembership = async (request: unknown) => this.#provider().sealMembership(request)
  chatKeyHandles = async (request: unknown) => this.#provider().chatKeyHandles(request)
  learnChatKeys = async (request: unknown) => this.#provider().learnChatKeys(request)

  openContent: Lockhold['openContent'] = async (items) => {
    const opened: (string | null)[] = []
    for (let from = 0; from < items.length; from += OPEN_CONTENT_MAX_ITEMS) {
      const batch = items.slice(from, from + OPEN_CONTENT_MAX_ITEMS)
      const answers = await this.#provider().openContent(batch)
      // Texts are told apart by their place alone, so one too few would put them under other messages.
      if (answers.length !== batch.length)
        throw new Error('[Lockhold] Not one answer for each item')
      opened.push(...answers)
    }
    return opened
  }

  #provider(): LockholdProvider {
    if (!isLockholdInstalled(this.window))
      throw new LockholdUnavailableError('расширение-хранилище не установлено')
    // Its protocol tag says which operations it has.
    const provider = this.window.kiv as LockholdProvider
    if (provider.protocol === LOCKHOLD_PROTOCOL) return provider
    throw new LockholdUnavailableError(
      `несовместимая версия хранилища: ${provider.protocol}, нужна ${LOCKHOLD_PROTOCOL}`,
    )
  }
}

let adapter: LockholdIdentityAdapter | undefined

/** Returns the page's adapter, or null if the extension is not installed. */
export function getLockhold(window: LockholdWindow = globalThis): LockholdIdentityAdapter | null {
  if (!isLockholdInstalled(window)) return null
  return (adapter ??= new LockholdIdentityAdapter(window))
}
