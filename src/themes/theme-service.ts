import { Listeners } from '@/base/listeners'
import { translate } from '@/locales'
import { getRandomValues, sha256Hex, utf8 } from '@/protocol/encoding'
import { type ChatDatabase, db } from '@/storage/database'
import type { ThemeRow } from '@/storage/schema'
import {
  clearThemeVariables,
  onThemeSnapshot,
  readThemeSnapshot,
  setThemeBase,
  showThemeVariables,
  writeThemeSnapshot,
} from './applied-theme'
import { allTokens, BUILT_IN_THEMES, builtInTheme } from './built-in-themes'
import { drawableBackground } from './patterns'
import {
  THEME_FILE_MAX_BYTES,
  THEME_NAME_MAX,
  THEME_SCHEMA_VERSION,
  type ThemeBase,
  type ThemeFault,
  type ThemeFile,
  themeOfRow,
  validateTheme,
} from './theme-file'
import { themeCssVariables } from './theme-variables'

/** What a list of themes shows of one. */
export interface ThemeInfo {
  /** The theme's key. A built-in theme's key is its id. */
  id: string
  name: string
  base: ThemeBase
  preview: ThemeRow['preview']
  origin: 'builtin' | 'file' | 'mine'
  /** The hash of the theme's file. Missing for a built-in theme. */
  hash?: string
}

export type ThemeInstallation = { ok: true; info: ThemeInfo } | { ok: false; errors: ThemeFault[] }
export type ThemeSaving = { ok: true; hash: string } | { ok: false; errors: ThemeFault[] }

const DEFAULT_THEME = BUILT_IN_THEMES.dark
/** The ids of the themes that users make themselves begin with it. */
const OWN_ID_PREFIX = 'custom-'
const HEX_HASH = /^[\da-f]{64}$/

/** The themes of this device, and the one that this page shows. */
export class ThemeService {
  #currentId = readThemeSnapshot()?.id ?? DEFAULT_THEME.id
  /** Counts the requests to show a theme. */
  #requests = 0
  /** The number of the request whose theme is shown. */
  #shown = 0
  readonly #changed = new Listeners<[id: string]>('[theme]')

  constructor(private readonly db: Pick<ChatDatabase, 'themes'>) {
    onThemeSnapshot(this.#followSnapshot)
  }

  /** Returns the key of the theme that this page shows. */
  currentId = (): string => this.#currentId
  /** Calls back after this page has changed its theme, at the request of another tab too. */
  onChange = (listener: (id: string) => void): (() => void) => this.#changed.add(listener)

  available = (): ThemeInfo[] => Object.values(BUILT_IN_THEMES).map(builtInInfo)
  installed = async (): Promise<ThemeInfo[]> =>
    (await this.db.themes.toArray())
      .toSorted((a, b) => +a.installedAt - +b.installedAt)
      .map(infoOfRow)

  getRecord = (key: string): Promise<ThemeRow | undefined> => this.db.themes.get(key)

  async getTheme(id: string): Promise<ThemeFile | undefined> {
    const builtIn = builtInTheme(id)
    if (builtIn) return structuredClone(builtIn)
    const row = await this.getRecord(id)
    return row && themeOfRow(row)
  }

  // ── Showing a theme ──

  /** Shows the theme on the page. Of overlapping requests, the last one wins. */
  async apply(theme: ThemeFile, key = theme.id, request = ++this.#requests): Promise<void> {
    const background = await drawableBackground(theme.background)
    if (request < this.#shown) return
    this.#shown = request
    const vars = themeCssVariables(allTokens(theme), background)
    showThemeVariables(vars)
    setThemeBase(theme.base, vars['--kiv-bg']!)
    writeThemeSnapshot({ id: key, base: theme.base, vars })
    this.#setCurrent(key)
  }

  /** Returns false if there is no such theme here. */
  async applyById(id: string, request = ++this.#requests): Promise<boolean> {
    const builtIn = builtInTheme(id)
    const row = builtIn ? undefined : await this.findRecord(id)
    const theme = builtIn ?? (row && themeOfRow(row))
    if (theme) await this.apply(theme, row?.key, request)
    return Boolean(theme)
  }

  /**
   * Finds an installed theme by its key, in its older form too. The account's devices know a theme
   * that was made here by the hash of the file that they received, so that finds it as well.
   */
  async findRecord(id: string): Promise<ThemeRow | undefined> {
    const key = HEX_HASH.test(id) ? `file:${id}` : id
    const row = await this.getRecord(key)
    if (row || !key.startsWith('file:')) return row
    return (await this.#ownThemes()).find(({ pinnedHash }) => key === `file:${pinnedHash}`)
  }

  #ownThemes = (): Promise<ThemeRow[]> => this.db.themes.where({ origin: 'mine' }).toArray()

  reset(): void {
    this.#shown = ++this.#requests
    this.#showDefault()
    writeThemeSnapshot(undefined)
  }

  /** Shows the theme of the last visit, unless another one has been asked for since the page began. */
  async init(): Promise<void> {
    const snapshot = readThemeSnapshot()
    const isKnown = !snapshot || (await this.applyById(snapshot.id, 0))
    if (!isKnown && !this.#shown) this.reset()
  }

  /**
   * Shows the theme that another tab has applied. The snapshot is not written again, or two tabs
   * could answer each other for ever.
   */
  #followSnapshot = (): void => {
    this.#shown = ++this.#requests
    const snapshot = readThemeSnapshot()
    if (!snapshot) return this.#showDefault()
    const { id, base, vars } = snapshot
    showThemeVariables(vars)
    setThemeBase(base, vars['--kiv-bg'] ?? BUILT_IN_THEMES[base].tokens.bg)
    this.#setCurrent(id)
  }

  #showDefault(): void {
    clearThemeVariables()
    setThemeBase(DEFAULT_THEME.base, DEFAULT_THEME.tokens.bg)
    this.#setCurrent(DEFAULT_THEME.id)
  }

  #setCurrent(id: string): void {
    this.#currentId = id
    this.#changed.emit(id)
  }

  // ── The user's own themes ──

  /** Stores a copy of a theme for editing, without showing it. */
  async createMine(sourceId: string): Promise<ThemeInfo> {
    const source = await this.getTheme(sourceId)
    if (!source) throw new Error(`Нет темы ${sourceId}`)
    const now = new Date()
    const theme: ThemeFile = {
      schema: THEME_SCHEMA_VERSION,
      id: OWN_ID_PREFIX + randomDigits(6),
      name: builtInTheme(sourceId) ? '' : nameOfCopy(source.name),
      version: 1,
      base: source.base,
      tokens: source.tokens,
      ...(source.background && { background: source.background }),
    }
    const row = this.buildRecord(`mine:${theme.id}`, 'mine', theme, ownSource(theme), now, now)
    await this.db.themes.put(row)
    return infoOfRow(row)
  }

  /** Stores an edited theme, and shows it if it is the current one. Its name may be blank. */
  async saveMine(key: string, theme: ThemeFile): Promise<ThemeSaving> {
    const before = await this.getRecord(key)
    if (before?.origin !== 'mine') return { ok: false, errors: [refused(`Нет своей темы ${key}`)] }
    const name = theme.name.trim() && theme.name
    const checked = validateTheme({ ...theme, name: name || 'draft' })
    if (!checked.ok) return checked
    const saved = { ...checked.theme, name }
    const { installedAt } = before
    const row = this.buildRecord(key, 'mine', saved, ownSource(saved), installedAt, new Date())
    // The stored row may have been pinned or deleted meanwhile.
    await this.db.themes
      .where({ key })
      .modify((stored, change) => void (change.value = { ...row, ...pinOf(stored) }))
    // This is no new choice, so one that is under way still wins.
    if (key === this.#currentId) await this.apply(saved, key, this.#shown)
    return { ok: true, hash: row.hash }
  }

  /**
   * Deletes an own theme that is not in use and was neither named nor changed since it was created.
   * Returns whether it did.
   */
  async dropUntouched(key: string): Promise<boolean> {
    const row = await this.getRecord(key)
    const isUntouched =
      row?.origin === 'mine' && !row.name && row.updatedAt.getTime() === row.installedAt.getTime()
    if (!isUntouched || key === this.#currentId) return false
    await this.db.themes.delete(key)
    return true
  }

  buildRecord(
    key: string,
    origin: ThemeRow['origin'],
    theme: ThemeFile,
    source: string,
    installedAt: Date,
    updatedAt: Date,
  ): ThemeRow {
    const { schema: _schema, ...fields } = theme
    const hash = sha256Hex(source)
    return {
      key,
      origin,
      hash,
      ...fields,
      preview: previewOf(theme),
      source,
      installedAt,
      updatedAt,
    }
  }

  async remove(key: string): Promise<void> {
    await this.db.themes.delete(key)
    if (key === this.#currentId) this.reset()
  }

  // ── Theme files ──

  /** Installs a theme file and shows its theme. The file of an own theme stands for that theme. */
  applyFromFile = (text: string): Promise<ThemeInstallation> => this.#fromFile(text, true)
  installFromFile = (text: string): Promise<ThemeInstallation> => this.#fromFile(text, false)

  async #fromFile(text: string, isShown: boolean): Promise<ThemeInstallation> {
    const request = isShown ? ++this.#requests : 0
    if (utf8(text).length > THEME_FILE_MAX_BYTES)
      return { ok: false, errors: [refused(`файл больше ${THEME_FILE_MAX_BYTES} байт`)] }
    const parsed = parseJson(text)
    if (parsed === undefined) return { ok: false, errors: [refused('файл — не JSON')] }
    const checked = validateTheme(parsed)
    if (!checked.ok) return checked

    const hash = sha256Hex(text)
    const key = `file:${hash}`
    const own = (await this.#ownThemes()).find((row) => row.hash === hash)
    if (own) {
      if (isShown) await this.apply(themeOfRow(own), own.key, request)
      return { ok: true, info: infoOfRow(own) }
    }
    const before = await this.getRecord(key)
    const now = new Date()
    const { theme } = checked
    const row = this.buildRecord(key, 'file', theme, text, before?.installedAt ?? now, now)
    const isFromSync = !isShown && (!before || before.isFromSync === true)
    await this.db.themes.put({
      ...row,
      ...(before && pinOf(before)),
      ...(isFromSync && { isFromSync }),
    })
    if (isShown) await this.apply(theme, key, request)
    return { ok: true, info: infoOfRow(row) }
  }

  /** Returns the text of the theme's file. */
  async exportSource(id: string): Promise<string | undefined> {
    const builtIn = builtInTheme(id)
    return builtIn ? toSource(builtIn) : (await this.getRecord(id))?.source
  }

  // ── Pins: the files in the account's storage chat that hold the themes ──

  /** Whether the account's other devices still lack this theme, or its latest version. */
  async needsPin(key: string): Promise<boolean> {
    const row = await this.getRecord(key)
    return row !== undefined && row.pinnedHash !== row.hash
  }

  /** Notes which file holds the theme. `hash` is the theme's hash when that file was made. */
  async markPinned(key: string, syncFileId: string, hash?: string): Promise<void> {
    const row = await this.getRecord(key)
    if (row) await this.db.themes.update(key, { syncFileId, pinnedHash: hash ?? row.hash })
  }

  /**
   * Every edit of an own theme on another device arrives as a theme of its own. Removes those that a
   * later one replaces, except the current theme and `keptKey`. `newestFirst` lists the files in the
   * storage chat.
   */
  async removeReplaced(newestFirst: readonly string[], keptKey: string): Promise<void> {
    const rows = await this.db.themes.where({ origin: 'file' }).toArray()
    const synced = rows.filter(({ id, isFromSync }) => isFromSync && id.startsWith(OWN_ID_PREFIX))
    const rowOfFile = new Map(synced.map((row) => [row.syncFileId, row]))
    const found = new Set<string>()
    for (const fileId of newestFirst) {
      const { id, key } = rowOfFile.get(fileId) ?? {}
      if (!id || !key) continue
      const isReplaced = found.has(id)
      found.add(id)
      if (isReplaced && key !== keptKey && key !== this.#currentId) await this.db.themes.delete(key)
    }
  }

  /**
   * Returns the key by which the account's other devices can find a theme, or undefined as long as
   * it is not pinned.
   */
  async sharedKeyOf(id: string): Promise<string | undefined> {
    if (builtInTheme(id)) return id
    const row = await this.getRecord(id)
    return row && row.pinnedHash === row.hash ? `file:${row.hash}` : undefined
  }
}

/** A fault for which the user gets no text of its own. */
const refused = (text: string): ThemeFault => ({ code: 'invalid', text })

/** The page's themes. */
export const themeService = new ThemeService(db)

const toSource = (theme: ThemeFile): string => JSON.stringify(theme, undefined, 2)

/** A theme file without a name would be refused, so a nameless theme goes by its id there. */
const ownSource = (theme: ThemeFile): string => toSource({ ...theme, name: theme.name || theme.id })

function nameOfCopy(original: string): string {
  const copyOf = (name: string) => translate('theme.editor.copy_name', { name })
  return original && copyOf(original.slice(0, THEME_NAME_MAX - copyOf('').length).trimEnd())
}

const randomDigits = (count: number): string =>
  [...getRandomValues(new Uint8Array(count))].map((byte) => (byte % 36).toString(36)).join('')

const pinOf = ({ syncFileId, pinnedHash }: ThemeRow): Partial<ThemeRow> => ({
  ...(syncFileId !== undefined && { syncFileId }),
  ...(pinnedHash !== undefined && { pinnedHash }),
})

function previewOf(theme: ThemeFile): ThemeRow['preview'] {
  const { brand, bg, surface1: surface, text } = allTokens(theme)
  return { brand, bg, surface, text }
}

const builtInInfo = (theme: ThemeFile): ThemeInfo => ({
  id: theme.id,
  name: theme.name,
  base: theme.base,
  preview: previewOf(theme),
  origin: 'builtin',
})

const infoOfRow = ({ key, name, base, preview, origin, hash }: ThemeRow): ThemeInfo => ({
  id: key,
  name,
  base,
  preview,
  origin,
  hash,
})

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
