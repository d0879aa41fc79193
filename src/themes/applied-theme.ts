import { isRecord } from '@/protocol/encoding'
import {
  onStoredElsewhere,
  readLocalStorageJson,
  writeLocalStorage,
} from '@/platform/local-storage'
import { setKeyboardStyle } from '@/platform/window/prepare-window'
import type { ThemeBase } from './theme-file'
import type { ThemeVariables } from './theme-variables'

// The theme that the page shows: variables on its root element, and a copy of them in localStorage,
// from which `public/theme-prepaint.js` sets them before the app has loaded.

export const THEME_STORAGE_KEY = 'kiv.theme'
export const THEME_BASE_ATTR = 'data-theme-base'

export interface ThemeSnapshot {
  /** The key of the theme. */
  id: string
  base: ThemeBase
  vars: ThemeVariables
}

/** Variables that other parts of the page keep on the root under the same prefix. */
const LAYOUT_VARIABLES = [
  '--kiv-keyboard-inset',
  '--kiv-viewport-height',
  '--kiv-viewport-offset',
  '--kiv-top-strip',
]

export function showThemeVariables(vars: ThemeVariables): void {
  clearThemeVariables()
  setRootVariables(vars)
}

export function clearThemeVariables(): void {
  const { style } = document.documentElement
  const names = [...style].filter(
    (name) => /^--(kiv|ion)-/.test(name) && !LAYOUT_VARIABLES.includes(name),
  )
  for (const name of names) style.removeProperty(name)
}

export function setRootVariables(vars: ThemeVariables): void {
  const { style } = document.documentElement
  for (const [name, value] of Object.entries(vars)) style.setProperty(name, value)
}

export function setThemeBase(base: ThemeBase, background: string): void {
  document.documentElement.setAttribute(THEME_BASE_ATTR, base)
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', background)
  setKeyboardStyle(base)
}

export function readThemeSnapshot(): ThemeSnapshot | undefined {
  const stored = readLocalStorageJson(THEME_STORAGE_KEY)
  if (!isRecord(stored) || typeof stored['id'] !== 'string') return undefined
  const { id, base, vars } = stored
  if (base !== 'dark' && base !== 'light') return undefined
  const known = Object.entries(isRecord(vars) ? vars : {})
  return { id, base, vars: Object.fromEntries(known.map(([name, value]) => [name, String(value)])) }
}

export const writeThemeSnapshot = (snapshot: ThemeSnapshot | undefined): void =>
  writeLocalStorage(THEME_STORAGE_KEY, snapshot && JSON.stringify(snapshot))

/** Calls back when another tab has applied a theme, or has gone back to the default one. */
export const onThemeSnapshot = (callback: () => void): void =>
  onStoredElsewhere(THEME_STORAGE_KEY, callback)
