import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import {
  appendFile,
  copyFile,
  mkdir,
  mkdtemp,
  readdir,
  rename,
  rm,
  stat,
  writeFile,
} from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join, parse, resolve, sep } from 'node:path'
import type { FileStat } from '@/files/shell/types'
import type { ChunkFact } from '@/storage/chunk-store'

type Folder = 'chunks' | 'copies' | 'downloads' | 'shared' | 'staged' | 'folders'

/** The disk of a stand-in shell: a real temporary folder. */
export class ShellDisk {
  /** While set, every write fails as it would on a full disk. */
  isFull = false
  /** The free bytes that the shell reports. */
  free = 50 * 1024 ** 3

  private constructor(readonly root: string) {}

  static async create(): Promise<ShellDisk> {
    return new ShellDisk(await mkdtemp(join(tmpdir(), 'kiv-shell-')))
  }

  /**
   * Returns a path inside one of the disk's folders. Throws on a name that is not a plain file name,
   * so that a test notices when the app passes one on.
   */
  path(folder: Folder, ...names: string[]): string {
    for (const name of names)
      if (/^\.{0,2}$|[/\\\0]/.test(name)) throw new Error(`Unsafe file name: ${name}`)
    return join(this.root, folder, ...names)
  }

  /** Returns a path that came from the page, or throws if it is not on this disk. */
  checked(path: string): string {
    if (!resolve(path).startsWith(this.root + sep)) throw new Error(`Foreign path: ${path}`)
    return path
  }

  async write(path: string, bytes: Uint8Array, append = false): Promise<void> {
    await this.#prepare(path)
    await (append ? appendFile : writeFile)(path, bytes)
  }

  /** Copies a file into the downloads, under a name that is not taken yet. */
  async saveToDownloads(from: string, name: string) {
    const { name: stem, ext } = parse(name)
    let location = this.path('downloads', name)
    for (let n = 1; existsSync(location); n++)
      location = this.path('downloads', `${stem} (${n})${ext}`)
    await this.#prepare(location)
    await copyFile(this.checked(from), location)
    return { location, name: basename(location), ...(await this.stat(location)) }
  }

  async stat(path: string): Promise<FileStat | null> {
    const found = await stat(this.checked(path)).catch(() => null)
    return found && { size: found.size, mtime: found.mtimeMs }
  }

  async remove(path: string): Promise<void> {
    await rm(this.checked(path), { force: true })
  }

  /** Returns the files in a folder and below it, as paths relative to it. */
  async list(folder: Folder): Promise<string[]> {
    const root = this.path(folder)
    if (!existsSync(root)) return []
    const paths = await readdir(root, { recursive: true })
    const stats = await Promise.all(paths.map((path) => stat(join(root, path)).catch(() => null)))
    return paths.filter((_, index) => stats[index]?.isFile()).sort()
  }

  async putChunk(hash: string, bytes: Uint8Array): Promise<void> {
    // Renamed into place, so that a reader never sees half a chunk.
    const partial = join(this.root, `${randomUUID()}.partial`)
    const path = this.path('chunks', hash)
    await this.#prepare(path)
    await writeFile(partial, bytes)
    await rename(partial, path)
  }

  heldChunks(hashes: readonly string[]): string[] {
    return hashes.filter((hash) => existsSync(this.path('chunks', hash)))
  }

  async removeChunks(hashes: readonly string[]): Promise<void> {
    for (const hash of hashes) await this.remove(this.path('chunks', hash))
  }

  async chunkFacts(): Promise<ChunkFact[]> {
    const facts = (await this.list('chunks')).map(async (hash) => {
      const { size, mtimeMs, atimeMs } = await stat(this.path('chunks', hash))
      return { hash, size, storedAt: mtimeMs, usedAt: atimeMs }
    })
    return Promise.all(facts)
  }

  async listChunks(): Promise<{ hashes: string[]; bytes: number }> {
    const facts = await this.chunkFacts()
    return { hashes: facts.map(({ hash }) => hash), bytes: sumSizes(facts) }
  }

  destroy(): Promise<void> {
    return rm(this.root, { recursive: true, force: true })
  }

  async #prepare(path: string): Promise<void> {
    if (this.isFull) throw new Error('ENOSPC: no space left on device')
    await mkdir(dirname(path), { recursive: true })
  }
}

export const sumSizes = (files: readonly { size: number }[]): number =>
  files.reduce((sum, { size }) => sum + size, 0)
