import { createHash } from 'node:crypto'
import { type FSWatcher, existsSync, watch } from 'node:fs'
import { lstat, mkdir, open, readdir, rename, stat } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import type { FolderEntry } from '@/folder-sync/access/folder-access'
import type { ShellDisk } from './disk'

/** A call that a page made, without the bytes. */
export interface FolderCall {
  method: string
  folder?: string
  name?: string
}

interface Hold {
  method: string
  when: 'before' | 'after'
  reached: () => void
  released: Promise<void>
}

/**
 * The user's folders as a stand-in shell reaches them. It is as careless as a shell may be: it
 * replaces files and takes runnable ones. Only names that lead out of a folder are refused, and make
 * closing the shell fail, so that the test notices.
 */
export class ShellFolders {
  readonly faults = {
    /** Names that differ only in case or Unicode form mean the same file. */
    ignoresCase: false,
    /** No folder can be read or written. */
    isUnreadable: false,
    /** Every folder is listed as empty. */
    listsNothing: false,
  }
  readonly calls: FolderCall[] = []
  readonly escapes: string[] = []
  /** The folders that the app may use. Picking one adds it. */
  readonly granted = new Set<string>()
  readonly #disk: ShellDisk
  readonly #listeners = new Set<(folder: string) => unknown>()
  readonly #watchers = new Map<string, FSWatcher>()
  readonly #toPick: string[] = []
  #holds: Hold[] = []

  constructor(disk: ShellDisk) {
    this.#disk = disk
  }

  /** Creates a folder of the user's, and returns its path. */
  async create(name: string): Promise<string> {
    const folder = this.#disk.path('folders', name)
    await mkdir(folder, { recursive: true })
    return folder
  }

  /** Adds folders that the user will choose, one for each time that the app asks. */
  setPick(...folders: string[]): void {
    this.#toPick.push(...folders)
  }

  /** Returns the folder that the user chooses next, or undefined if they cancel. */
  pick(): string | undefined {
    const folder = this.#toPick.shift()
    if (folder) this.granted.add(folder)
    return folder
  }

  /** Takes the folder away, like a drive that is unplugged. */
  async unplug(folder: string): Promise<void> {
    await rename(folder, `${folder}.unplugged`)
  }

  async plugIn(folder: string): Promise<void> {
    await rename(`${folder}.unplugged`, folder)
    // A watcher does not notice that its folder is back.
    if (this.#watchers.has(folder)) this.watch(folder)
    this.#reportChange(folder)
  }

  /**
   * Holds the next call of a method before or after its work. `reached` resolves once it has come,
   * and the call goes on after `release`.
   */
  hold(method: string, when: Hold['when'] = 'before'): { reached: Promise<void>; release(): void } {
    let [reach, release] = [() => {}, () => {}]
    const reached = new Promise<void>((resolve) => (reach = resolve))
    const released = new Promise<void>((resolve) => (release = resolve))
    this.#holds.push({ method, when, reached: reach, released })
    return { reached, release }
  }

  /** Wraps a bridge so that its calls are recorded and can be held. */
  observe<Bridge extends object>(bridge: Bridge): Bridge {
    const observed = Object.entries(bridge).map(([method, run]: [string, unknown]) => [
      method,
      async (...args: unknown[]) => {
        this.calls.push({ method, ...describeTarget(args) })
        await this.#pass(method, 'before')
        const result: unknown = await (run as (...args: unknown[]) => unknown)(...args)
        await this.#pass(method, 'after')
        return result
      },
    ])
    // Each method keeps its parameters and result.
    return Object.fromEntries(observed) as Bridge
  }

  /** Lists the files of a folder and of those below it. Fails if anything cannot be read. */
  async list(folder: string, { deep }: { deep: boolean }): Promise<FolderEntry[]> {
    await this.#open(folder)
    if (this.faults.listsNothing) return []
    const walk = async (path: string): Promise<FolderEntry[]> => {
      const entries = await readdir(path, { withFileTypes: true })
      const found = entries.map(async (entry) => {
        const entryPath = join(path, entry.name)
        if (entry.isDirectory()) return deep ? walk(entryPath) : []
        if (!entry.isFile()) return []
        const name = relative(folder, entryPath).replaceAll(sep, '/')
        return [{ name, ...(await fileStat(entryPath)) }]
      })
      return (await Promise.all(found)).flat()
    }
    return walk(folder)
  }

  async stat(folder: string, name: string) {
    const path = await this.find(folder, name)
    return { path, ...(await fileStat(path)) }
  }

  async read(folder: string, name: string, offset: number, length: number) {
    const file = await open(await this.find(folder, name))
    try {
      const { bytesRead, buffer } = await file.read(new Uint8Array(length), 0, length, offset)
      return buffer.subarray(0, bytesRead)
    } finally {
      await file.close()
    }
  }

  /** Stages bytes outside the folder. Writers that use the same key write into the same file. */
  stage(key: string, bytes: Uint8Array, append: boolean): Promise<void> {
    return this.#disk.write(this.#staged(key), bytes, append)
  }

  discard(key: string): Promise<void> {
    return this.#disk.remove(this.#staged(key))
  }

  async commit(folder: string, name: string, key: string): Promise<void> {
    this.#checkName(name)
    const path = await this.find(folder, name)
    if (this.#disk.isFull) throw new Error('ENOSPC: no space left on device')
    await mkdir(dirname(path), { recursive: true })
    await rename(this.#staged(key), path)
  }

  /** Returns the path of a file in a folder, whether or not it exists. */
  async find(folder: string, name: string): Promise<string> {
    await this.#open(folder)
    let path = folder
    for (const part of name.split('/')) {
      path = join(path, await this.#nameOnDisk(path, part))
      if ((await lstat(path).catch(() => undefined))?.isSymbolicLink())
        throw new Error(`ELOOP: ${path} is a symbolic link`)
    }
    if (!path.startsWith(folder + sep)) this.#reportEscape(name)
    return path
  }

  async onChanged(listener: (folder: string) => unknown): Promise<{ remove(): unknown }> {
    this.#listeners.add(listener)
    return { remove: () => this.#listeners.delete(listener) }
  }

  /** Reports later changes in the folder to the listeners. */
  watch(folder: string): void {
    this.unwatch(folder)
    const watcher = watch(folder, { recursive: true }, () => this.#reportChange(folder))
    // A folder that disappears ends its watcher with an error.
    watcher.on('error', () => {})
    this.#watchers.set(folder, watcher)
  }

  unwatch(folder: string): void {
    this.#watchers.get(folder)?.close()
    this.#watchers.delete(folder)
  }

  /** Throws if a page has tried to leave a folder. */
  async close(): Promise<void> {
    for (const folder of this.#watchers.keys()) this.unwatch(folder)
    if (this.escapes.length) throw new Error(`Names led outside: ${JSON.stringify(this.escapes)}`)
  }

  #reportChange(folder: string): void {
    // A listener fails if its page has been closed.
    for (const listen of this.#listeners) Promise.resolve(listen(folder)).catch(() => {})
  }

  async #open(folder: string): Promise<void> {
    this.#disk.checked(folder)
    if (!this.granted.has(folder) || this.faults.isUnreadable)
      throw new Error(`EACCES: permission denied, ${folder}`)
    if (!(await stat(folder)).isDirectory()) throw new Error(`ENOTDIR: ${folder}`)
  }

  async #nameOnDisk(parent: string, name: string): Promise<string> {
    if (!this.faults.ignoresCase || !existsSync(parent)) return name
    const names = await readdir(parent).catch(() => [])
    return names.find((taken) => foldName(taken) === foldName(name)) ?? name
  }

  /** Refuses the names that lead outside on any system that has such a shell. */
  #checkName(name: string): void {
    const leadsOutside = /[\\\0]|^[a-z]:/i.test(name) || name.split('/').some(isDots)
    if (leadsOutside) this.#reportEscape(name)
  }

  #reportEscape(name: string): never {
    this.escapes.push(name)
    throw new Error(`The name leads out of the folder: ${JSON.stringify(name)}`)
  }

  #staged(key: string): string {
    return this.#disk.path('staged', createHash('sha256').update(key).digest('hex'))
  }

  async #pass(method: string, when: Hold['when']): Promise<void> {
    const hold = this.#holds.find((hold) => hold.method === method && hold.when === when)
    if (!hold) return
    this.#holds = this.#holds.filter((other) => other !== hold)
    hold.reached()
    await hold.released
  }
}

/** Some systems ignore the blanks and further dots around a "..". */
const isDots = (part: string): boolean => /^[\s.]*$/.test(part)

const foldName = (name: string): string => name.normalize('NFC').toUpperCase().toLowerCase()

async function fileStat(path: string): Promise<{ size: number; mtime: number }> {
  const { size, mtimeMs } = await stat(path)
  return { size, mtime: Math.floor(mtimeMs) }
}

/** Desktop calls name folder and file as two arguments, phone calls as fields of one. */
function describeTarget([target, name]: unknown[]): Omit<FolderCall, 'method'> {
  if (typeof target === 'string')
    return { folder: target, ...(typeof name === 'string' && { name }) }
  const { uri, name: item } = (target ?? {}) as { uri?: string; name?: string }
  return { ...(uri && { folder: uri }), ...(item && { name: item }) }
}
