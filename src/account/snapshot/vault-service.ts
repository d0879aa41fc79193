import { logError } from '@/base/errors'
import { ConcurrencyLimiter } from '@/base/limiter'
import { SharedRuns } from '@/base/shared-runs'
import { sleep } from '@/base/sleep'
import { waitWithin, WaitExpired } from '@/base/wait-within'
import { liveQuery } from '@/storage/db/live-query'
import type { FileMetadataRow } from '@/storage/schema'
import type { VaultServiceDeps } from './deps'
import { importSnapshotChats } from './import-snapshot-chats'
import { mergeSnapshot } from './merge-snapshot'
import { restoreVaultPool } from './restore-vault-pool'
import { SnapshotSender } from './snapshot-sender'
import { readVaultSnapshot, VAULT_FILE } from './vault-snapshot'

const RESTORE_WAIT_MS = 10_000
/** Snapshots arrive together when a device has been away, and the newest should be read first. */
const ARRIVAL_PAUSE_MS = 300
/**
 * How many received snapshots to keep for devices that are away. Each of the account's devices may
 * know of a chat that the others lack.
 */
const KEPT_RECEIVED = 10

/**
 * Keeps the account's devices in step with snapshots: encrypted files in the account's sync chat.
 * They hold the keys of all chats, and the settings, folders and picture.
 */
export class VaultService {
  readonly #sender: SnapshotSender
  readonly #watchedChats = new Set<string>()
  readonly #fileWaiters = new Map<string, Set<() => void>>()
  /** The snapshots that wait to be read. */
  readonly #arrived = new Map<string, FileMetadataRow>()
  readonly #reads = new Map<string, Promise<number>>()
  readonly #reading = new SharedRuns(() => this.#readArrived())
  readonly #merges = new ConcurrencyLimiter(1)
  /** Stop functions for the snapshots whose download has stalled. */
  readonly #stalled = new Map<string, () => void>()

  constructor(private readonly deps: VaultServiceDeps) {
    this.#sender = new SnapshotSender(deps, (chatId) => this.#dropSuperseded(chatId))
  }

  /** Ends what would keep running after the engine has stopped. */
  stop(): void {
    this.#sender.stop()
    for (const stop of this.#stalled.values()) stop()
    this.#stalled.clear()
  }

  readonly scheduleVaultUpdate = (): void => this.#sender.sendSoon()
  readonly saveLater = (): void => this.#sender.sendLater()
  /** Sends a snapshot, unless nothing has changed since the last one. */
  saveVaultToAllBuddies = (): Promise<void> => this.#sender.send()

  /**
   * Reads the snapshots that the account's other devices send into the chat. Call again once more of
   * them may be read: those that came while sync was off, or before this device had caught up.
   */
  startWatching = (chatId: string): void => {
    if (!this.#watchedChats.has(chatId))
      console.log(`[VaultService] Watching ${chatId.slice(0, 40)}... for vault updates`)
    this.#watchedChats.add(chatId)
    this.#findUnread()
      .then(() => this.#reading.run(''))
      .catch(logError('[VaultService] Vault files were not looked for:'))
  }

  /** Called for each file with the name of a snapshot, in any chat. */
  async onVaultFileArrived(chatId: string, fileId: string): Promise<void> {
    const row = (await this.#vaultFiles(chatId)).find(({ id }) => id === fileId)
    if (!row)
      return console.log(
        `[VaultService] Файл хранилища ${fileId.slice(0, 12)} не от своей учётки — пропущен`,
      )
    const waiters = this.#fileWaiters.get(chatId)
    if (!waiters && !this.#isFollowing(chatId)) return
    if (isFromElsewhere(row)) this.#arrived.set(fileId, row)
    waiters?.forEach((wake) => wake())
    await this.#reading.run('')
  }

  /**
   * Merges the newest snapshot in the chat, and returns the number of chats taken from it. Returns 0
   * if that takes longer than `maxWaitMs`, and goes on in the background.
   */
  async restoreVault(
    avatarId: string,
    chatId: string,
    maxWaitMs = RESTORE_WAIT_MS,
  ): Promise<number> {
    const avatar = await this.deps.db.avatars.get(avatarId)
    if (!avatar?.currentHotKeyId) throw new Error('Avatar or hot key not found')
    if (!this.deps.isConnected(chatId))
      this.deps
        .connectForSync(avatarId)
        .catch(logError('[VaultService] connectForSync failed (may already be connected):'))
    try {
      return await waitWithin(this.#readLatest(chatId, maxWaitMs), maxWaitMs, 'Снимок учётки')
    } catch (error) {
      if (!(error instanceof WaitExpired)) throw error
      console.log('[VaultService] No vault file read in time, going on in the background')
      return 0
    }
  }

  async #readLatest(chatId: string, maxWaitMs: number): Promise<number> {
    let [latest] = await this.#vaultFiles(chatId)
    if (!latest && maxWaitMs > 0) {
      await this.waitVaultFile(chatId, maxWaitMs)
      await sleep(ARRIVAL_PAUSE_MS)
      ;[latest] = await this.#vaultFiles(chatId)
    }
    if (latest) return isFromElsewhere(latest) ? this.#read(latest) : 0
    console.log('[VaultService] No vault file found in owner chat after timeout, skipping')
    return 0
  }

  /** Resolves when a snapshot arrives in the chat, or when the time has passed. */
  waitVaultFile(chatId: string, ms: number): Promise<void> {
    return new Promise((resolve) => {
      const waiters = this.#fileWaiters.get(chatId) ?? new Set()
      this.#fileWaiters.set(chatId, waiters)
      const wake = () => {
        clearTimeout(timer)
        waiters.delete(wake)
        if (!waiters.size) this.#fileWaiters.delete(chatId)
        resolve()
      }
      const timer = setTimeout(wake, ms)
      waiters.add(wake)
    })
  }

  #isFollowing = (chatId: string): boolean =>
    this.#watchedChats.has(chatId) && this.deps.syncEnabled()

  /** Returns the snapshots that the account's own devices sent into the chat, newest first. */
  async #vaultFiles(chatId: string): Promise<FileMetadataRow[]> {
    const { db } = this.deps
    const [files, avatars] = await Promise.all([
      db.fileMetadata.where({ chatId }).toArray(),
      db.avatars.toArray(),
    ])
    const ownDids = new Set(avatars.map(({ did }) => did))
    return files
      .filter(
        ({ name, isDeleted, senderDid }) =>
          name === VAULT_FILE && !isDeleted && ownDids.has(senderDid),
      )
      .sort((a, b) => sentAt(b) - sentAt(a))
  }

  /** Whatever is older than a snapshot that was read has been superseded by it. */
  async #findUnread(): Promise<void> {
    for (const chatId of this.#watchedChats) {
      if (!this.#isFollowing(chatId)) continue
      // This device's own snapshots supersede nothing.
      for (const row of (await this.#vaultFiles(chatId)).filter(isFromElsewhere)) {
        if (row.downloadStatus === 'complete') break
        this.#arrived.set(row.id, row)
      }
    }
  }

  /** Reads one snapshot at a time, newest first. */
  async #readArrived(): Promise<void> {
    if (this.#arrived.size) await sleep(ARRIVAL_PAUSE_MS)
    for (;;) {
      const [newest] = [...this.#arrived.values()].sort((a, b) => sentAt(b) - sentAt(a))
      if (!newest) return this.#dropAllSuperseded()
      const isLatest = (await this.#vaultFiles(newest.chatId))[0]?.id === newest.id
      // An older snapshot may hold chats that were left since, which the account's records tell.
      if (!isLatest && !this.deps.isCaughtUp()) return
      this.#arrived.delete(newest.id)
      await this.#read(newest).catch((error: unknown) => {
        console.warn('[VaultService] Пришедший снимок не слит:', error)
        if (this.#reads.has(newest.id)) this.#forgetOlder(newest)
      })
    }
  }

  async #dropAllSuperseded(): Promise<void> {
    for (const chatId of this.#watchedChats) await this.#dropSuperseded(chatId)
  }

  /**
   * Frees the space of old snapshots on this device. The other members keep theirs: nobody here can
   * tell whether a keeper holds a newer one yet.
   */
  async #dropSuperseded(chatId: string): Promise<void> {
    const held = (await this.#vaultFiles(chatId)).filter(
      ({ downloadStatus }) => downloadStatus === 'complete',
    )
    const received = held.filter(isFromElsewhere)
    const sent = held.filter((row) => !isFromElsewhere(row))
    for (const { id } of [...sent.slice(1), ...received.slice(KEPT_RECEIVED)])
      await this.deps.dropFileBody(id)
  }

  /**
   * Called for a snapshot that was downloaded but cannot be opened, as after a change of the hot key.
   * The identity's older snapshots are encrypted to the same key or to an earlier one.
   */
  #forgetOlder(unreadable: FileMetadataRow): void {
    for (const row of this.#arrived.values())
      if (row.senderDid === unreadable.senderDid && sentAt(row) < sentAt(unreadable))
        this.#arrived.delete(row.id)
  }

  /** Downloads and merges a snapshot, once. A failed download is repeated when a holder appears. */
  #read(row: FileMetadataRow): Promise<number> {
    const known = this.#reads.get(row.id)
    if (known) return known
    const download = this.deps.downloadFile(row.chatId, row.id)
    download.catch(() => {
      this.#reads.delete(row.id)
      this.#readOnceDownloaded(row)
    })
    const reading = download.then(async (file) => this.#merge(row, await file.text()))
    this.#reads.set(row.id, reading)
    return reading
  }

  #readOnceDownloaded({ id }: FileMetadataRow): void {
    if (this.#stalled.has(id)) return
    const following = liveQuery(() => this.deps.db.fileMetadata.get(id)).subscribe({
      next: (row) => {
        if (row?.downloadStatus !== 'complete') return
        this.#stalled.get(id)?.()
        this.#stalled.delete(id)
        this.#arrived.set(id, row)
        void this.#reading.run('')
      },
      error: logError('[VaultService] A vault file is not followed:'),
    })
    this.#stalled.set(id, () => following.unsubscribe())
  }

  async #merge({ id, chatId, senderDid }: FileMetadataRow, sealed: string): Promise<number> {
    const { deps } = this
    const avatar = await deps.db.avatars.where({ did: senderDid }).first()
    if (!avatar) return 0
    const snapshot = readVaultSnapshot(await deps.hotKeys().decryptECIES(avatar.id, sealed))
    return this.#merges.run(async () => {
      const isLatest = (await this.#vaultFiles(chatId))[0]?.id === id
      await mergeSnapshot(deps.db, snapshot, avatar.id, isLatest)
      if (snapshot.vaultKeyPair) await restoreVaultPool(deps, snapshot.vaultKeyPair)
      const taken = await importSnapshotChats(deps, snapshot.entries, avatar, chatId)
      console.log(`[VaultService] Merged arrived snapshot ${id.slice(0, 12)} (latest: ${isLatest})`)
      return taken
    })
  }
}

const sentAt = ({ announcedAtMs, createdAt }: FileMetadataRow): number =>
  announcedAtMs ?? Number(createdAt)

const isFromElsewhere = ({ eventId }: FileMetadataRow): boolean => eventId !== ''
