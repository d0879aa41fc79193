import { SharedRuns } from '@/base/shared-runs'
import { logSendFailure } from '@/keys/identity/hot-key-pending'
import type { AvatarRow } from '@/storage/schema'
import { knownSyncChat } from '../sync-chat'
import { buildVaultSnapshot } from './build-snapshot'
import type { VaultServiceDeps } from './deps'
import { sealVaultSnapshot, VAULT_FILE, type VaultSnapshot } from './vault-snapshot'

const SEND_DELAY_MS = 1000
const LATER_MS = 5 * 60_000

type SenderDeps = Pick<
  VaultServiceDeps,
  'db' | 'hotKeys' | 'openPoolKey' | 'sendFile' | 'syncEnabled'
>

/** Sends snapshots of this device's account into the account's sync chat. */
export class SnapshotSender {
  #timer: ReturnType<typeof setTimeout> | undefined
  readonly #runs = new SharedRuns(() => this.#sendIfChanged())
  /** The last snapshot sent, without its times. */
  #lastSent = ''

  constructor(
    private readonly deps: SenderDeps,
    /** Called after a snapshot has been sent. */
    private readonly onSent: (chatId: string) => Promise<void>,
  ) {}

  /** Sends a snapshot once no further change has been made for a while. */
  sendSoon(): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(this.#sendScheduled, SEND_DELAY_MS)
  }

  /**
   * Sends a snapshot within minutes, for a change that the other devices already know from its record.
   * A snapshot holds the keys of all chats, so it is fifty times as large as that record.
   */
  sendLater(): void {
    this.#timer ??= setTimeout(this.#sendScheduled, LATER_MS)
  }

  readonly #sendScheduled = (): void => {
    this.#timer = undefined
    this.send().catch((error: unknown) =>
      logSendFailure('[VaultService] Failed to save vault:', error),
    )
  }

  /** Sends a snapshot, unless nothing has changed since the last one. */
  send(): Promise<void> {
    return this.#runs.run('')
  }

  stop(): void {
    clearTimeout(this.#timer)
  }

  async #sendIfChanged(): Promise<void> {
    const { db } = this.deps
    if (!this.deps.syncEnabled()) return
    const chatId = await knownSyncChat(db)
    if (!chatId)
      return console.log(
        '[VaultService] снимок не уехал: служебного чата учётки нет — ни у узла, ни в базе окна',
      )
    const chat = await db.chats.get(chatId)
    const avatar = await this.#avatar(chat?.participantAvatarId || chat?.createdBy)
    if (!avatar)
      return console.log('[VaultService] снимок не уехал: в базе окна нет ни одного аватара')
    const snapshot = await buildVaultSnapshot(this.deps, avatar)
    if (!snapshot) return console.log('[VaultService] No chat keys to vault, skipping')
    const content = JSON.stringify(snapshot, withoutTimes)
    if (content === this.#lastSent) return
    await this.#sealAndSend(snapshot, avatar, chatId)
    this.#lastSent = content
    console.log(`[VaultService] Saved vault with ${snapshot.entries.length} entries`)
    await this.onSent(chatId)
  }

  async #sealAndSend(snapshot: VaultSnapshot, { id }: AvatarRow, chatId: string): Promise<void> {
    const hotPublicKey = await this.deps.hotKeys().publicKey(id)
    if (!hotPublicKey) throw new Error('Avatar has no hot public key')
    const sealed = await sealVaultSnapshot(JSON.stringify(snapshot), hotPublicKey)
    const file = new File([sealed], VAULT_FILE, { type: 'application/octet-stream' })
    await this.deps.sendFile(chatId, file)
  }

  /** Returns the identity, or the default one if there is none with this id. */
  async #avatar(avatarId = ''): Promise<AvatarRow | undefined> {
    const avatars = await this.deps.db.avatars.toArray()
    return (
      avatars.find(({ id }) => id === avatarId) ??
      avatars.find(({ isDefault }) => isDefault) ??
      avatars[0]
    )
  }
}

/** A `JSON.stringify` replacer. A snapshot that differs only in these brings nothing new. */
const withoutTimes = (key: string, value: unknown): unknown =>
  key === 'createdAt' || key === 'lastActivity' ? undefined : value
