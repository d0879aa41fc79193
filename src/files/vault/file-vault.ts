import { SingleFlight } from '@/base/single-flight'
import { omitNullish } from '@/base/values'
import type { ChatTables } from '@/storage/db/tables'
import type { UserCopySource, VaultFileRow } from '@/storage/schema'
import { isApkFileName, isExecutableFileName } from '../describe/file-names'
import type { AssemblyPlan, SavedCopy } from '../shell/types'
import { locate, type LocateDeps } from './locate'
import { fileReach } from './reach'
import { safeFileName } from './safe-file-name'
import { assertSavedWhole } from './save-blob'
import { deviceFileSink } from './sinks'
import { removeCopies, totalSize, VAULT_LIMITS, vaultSweepPick } from './sweep'
import type { FileSink, VaultFileSource, VaultLimits } from './types'
import { isVaultOwned, VaultFileRepository } from './vault-file-repository'

export interface FileVaultDeps extends LocateDeps {
  files?: VaultFileSource | undefined
  sink: FileSink
  limits?: VaultLimits
}

/** Returns a vault over this device's sink, or undefined in a browser. */
export function createFileVault(
  db: Pick<ChatTables, 'vaultFiles'>,
  files?: VaultFileSource,
): FileVault | undefined {
  const sink = deviceFileSink()
  const repository = new VaultFileRepository(db)
  return sink && new FileVault({ files, repository, sink, reach: fileReach() })
}

/** Keeps plaintext copies of files on the device, so that other apps can use them. */
export class FileVault {
  readonly canReveal: boolean
  /** Whether `open` works, if only through the share sheet. */
  readonly canOpen: boolean
  /** Whether `open` starts another app directly. */
  readonly canOpenOutward: boolean
  readonly canShare: boolean
  readonly canSave: boolean
  readonly canInstall: boolean

  #files: VaultFileSource | undefined
  readonly #inFlight = new SingleFlight<this, VaultFileRow>()

  constructor(private readonly deps: FileVaultDeps) {
    const { files, sink, reach } = deps
    this.#files = files
    this.canReveal = Boolean(sink.reveal)
    this.canOpenOutward = Boolean(sink.open)
    this.canShare = Boolean(sink.share)
    this.canOpen = this.canOpenOutward || this.canShare
    this.canSave = Boolean(sink.save)
    this.canInstall = Boolean(sink.save && reach)
  }

  get canMaterialize(): boolean {
    return this.#files !== undefined
  }

  /** Sets the file source, unless there already is one. */
  useFiles(files: VaultFileSource | undefined): void {
    this.#files ??= files
  }

  async open(fileId: string, chatId: string, name: string): Promise<void> {
    assertNotExecutable(name)
    await this.#exclusively(async () => {
      const copy = await this.#materialize(fileId, chatId, name)
      await this.#openCopy(copy, name, 'Открывать файл этой платформе нечем')
    })
  }

  async reveal(fileId: string, chatId: string, name: string): Promise<void> {
    const { sink, reach } = this.deps
    await this.#exclusively(async () => {
      const copy = await this.#materialize(fileId, chatId, name)
      if (copy.source && reach?.reveal) return reach.reveal(copy.source)
      if (!(copy.source && reach) && sink.reveal) return sink.reveal(copy.path)
      await this.#openCopy(copy, name, 'Показывать файл этой платформе нечем')
    })
  }

  async share(fileId: string, chatId: string, name: string): Promise<void> {
    const { share } = this.deps.sink
    if (!share) throw new Error('Системного листа на этой платформе нет')
    await this.#exclusively(async () => {
      const { path } = await this.#sinkCopy(fileId, chatId, name)
      await share(path, safeFileName(name, fileId))
    })
  }

  async save(fileId: string, chatId: string, name: string): Promise<{ location: string }> {
    const { location } = await this.#exclusively(() => this.#saveCopy(fileId, chatId, name))
    return { location }
  }

  /** Saves an Android package to the downloads and hands it to the system's installer. */
  async install(fileId: string, chatId: string, name: string): Promise<void> {
    const { sink, reach } = this.deps
    if (!isApkFileName(name)) throw new Error(`Ставить можно только пакет Android: ${name}`)
    if (!sink.save || !reach) throw new Error('Ставить пакеты этой платформе нечем')
    const saved = await this.#exclusively(() => this.#saveCopy(fileId, chatId, name))
    const source = sourceOf(saved)
    if (!source) throw new Error('Площадка не сказала, куда лёг пакет: ставить нечего')
    await reach.open(source)
  }

  /** Removes the vault's copies that exceed its limits, and returns how many there were. */
  sweep(now = Date.now(), keep: readonly string[] = []): Promise<number> {
    return this.#exclusively(() => this.#sweep(now, keep))
  }

  async usedBytes(): Promise<number> {
    return totalSize((await this.deps.repository.all()).filter(isVaultOwned))
  }

  async clear(): Promise<void> {
    await this.#exclusively(() => removeCopies(this.deps, (rows) => rows.filter(isVaultOwned)))
  }

  /** Runs a task that uses copies. No copy is written or removed meanwhile if they share paths. */
  #exclusively<Result>(task: () => Promise<Result>): Promise<Result> {
    const { exclusively } = this.deps.sink
    return exclusively ? exclusively(task) : task()
  }

  /** Returns an intact copy of a file, and writes one if there is none. */
  #materialize(fileId: string, chatId: string, name: string): Promise<VaultFileRow> {
    return this.#inFlight.share(this, fileId, async () => {
      const plan = await this.#planOf(fileId, chatId)
      const found = await locate(this.deps, fileId, plan?.hash)
      if (!found) return this.#writeCopy(fileId, chatId, name, plan)
      const row = { ...found, usedAt: Date.now() }
      await this.deps.repository.put(row)
      return row
    })
  }

  #sweep(now: number, keep: readonly string[]): Promise<number> {
    const { limits = VAULT_LIMITS } = this.deps
    return removeCopies(this.deps, (rows) => vaultSweepPick(rows, limits, now, keep))
  }

  async #openCopy(copy: VaultFileRow, name: string, unsupported: string): Promise<void> {
    const { sink, reach } = this.deps
    // A copy that was found by its content can have another name than the file that was asked for.
    assertNotExecutable(copy.source?.name ?? copy.name)
    if (copy.source && reach) return reach.open(copy.source)
    if (sink.open) return sink.open(copy.path)
    if (!sink.share) throw new Error(unsupported)
    await sink.share(copy.path, safeFileName(name, copy.fileId))
  }

  async #saveCopy(fileId: string, chatId: string, name: string): Promise<SavedCopy> {
    const { sink, repository } = this.deps
    if (!sink.save) throw new Error('Сохранять файл этой платформе некуда')
    const safeName = safeFileName(name, fileId)
    let copy = await this.#sinkCopy(fileId, chatId, name)
    let saved: SavedCopy
    try {
      saved = await sink.save(copy.path, safeName)
      assertSavedWhole(saved, copy.size)
    } catch (error) {
      await repository.remove(fileId)
      copy = await this.#sinkCopy(fileId, chatId, name)
      saved = await sink.save(copy.path, safeName)
      assertSavedWhole(saved, copy.size)
      console.warn('[FileVault] Выложенное исчезло до сохранения — выложили заново:', name, error)
    }
    const row = savedCopyRow(copy, saved)
    if (row) await repository.put(row)
    return saved
  }

  /** Like `#materialize`, but never returns one of the user's copies, which the sink cannot use. */
  async #sinkCopy(fileId: string, chatId: string, name: string): Promise<VaultFileRow> {
    const copy = await this.#materialize(fileId, chatId, name)
    if (!copy.source) return copy
    return this.#inFlight.share(this, fileId, async () =>
      this.#writeCopy(fileId, chatId, name, await this.#planOf(fileId, chatId)),
    )
  }

  async #writeCopy(
    fileId: string,
    chatId: string,
    givenName: string,
    plan: AssemblyPlan | undefined,
  ): Promise<VaultFileRow> {
    const { sink, repository } = this.deps
    if (!this.#files) throw new Error('Файловая подсистема не готова: выкладывать нечего')
    const name = safeFileName(givenName, fileId)
    let written = plan && (await this.#assemble(fileId, name, plan))
    if (!written) {
      const content = await this.#files.download(fileId, chatId)
      written = { path: await sink.write(fileId, name, content), size: content.size }
    }
    const stat = await sink.stat?.(written.path)
    const row: VaultFileRow = {
      fileId,
      name,
      ...written,
      usedAt: Date.now(),
      owner: 'vault',
      ...omitNullish({ hash: plan?.hash, mtime: stat?.mtime }),
    }
    await repository.removeOthersAt(row.path, fileId)
    await repository.put(row)
    await this.#sweep(row.usedAt, [fileId])
    return row
  }

  /**
   * Has the shell decrypt the file itself. Returns undefined if it cannot, as when some chunks were
   * evicted or have not moved from the database to its disk yet.
   */
  async #assemble(fileId: string, name: string, plan: AssemblyPlan) {
    try {
      const path = await this.deps.sink.assemble?.(fileId, name, plan)
      return path === undefined ? undefined : { path, size: plan.size }
    } catch (error) {
      console.warn('[FileVault] The shell could not assemble a copy:', name, error)
      return undefined
    }
  }

  async #planOf(fileId: string, chatId: string): Promise<AssemblyPlan | undefined> {
    return (await this.#files?.assemblyPlan?.(fileId, chatId).catch(() => null)) ?? undefined
  }
}

function assertNotExecutable(name: string): void {
  if (isExecutableFileName(name) || isExecutableFileName(safeFileName(name, '')))
    throw new Error(`Запускаемый файл не открываем: ${name}`)
}

const sourceOf = ({ locator, name }: SavedCopy): UserCopySource | undefined =>
  locator && name ? { via: 'downloads', locator, name } : undefined

/** Builds the row for a saved copy. Undefined without a hash or a way to locate it later. */
function savedCopyRow({ hash, size }: VaultFileRow, saved: SavedCopy): VaultFileRow | undefined {
  const source = sourceOf(saved)
  if (!hash || !source) return undefined
  return {
    fileId: `сохранено:${hash}`,
    name: source.name,
    size: saved.size ?? size,
    path: saved.location,
    usedAt: Date.now(),
    hash,
    ...omitNullish({ mtime: saved.mtime }),
    owner: 'user',
    source,
  }
}
