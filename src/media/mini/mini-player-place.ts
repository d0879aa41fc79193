import { shallowRef, watch } from 'vue'
import { readLocalStorageJson, writeLocalStorage } from '@/platform/local-storage'
import { isRecord } from '@/protocol/encoding'

export interface MiniPlayerPlace {
  /** The left and top edges, as fractions of the window's width and height. */
  x: number
  y: number
  /** Whether the user wants the player at the top of the chat instead of floating. */
  docked: boolean
}

const STORAGE_KEY = 'kiv.miniPlayer'
const MAX_FRACTION = 0.95
const DEFAULT_X = 0.72
const DEFAULT_Y = 0.8

/** Matches windows in which the mini player cannot be dragged. */
export const NARROW_WINDOW = '(max-width: 768px)'

/** Where the mini player stands. Kept on this device. */
export const miniPlayerPosition = shallowRef(readPlace())

watch(miniPlayerPosition, (place) => writeLocalStorage(STORAGE_KEY, JSON.stringify(place)))

export function setMiniPlayerPosition(x: number, y: number): void {
  const { docked } = miniPlayerPosition.value
  miniPlayerPosition.value = { x: fraction(x, DEFAULT_X), y: fraction(y, DEFAULT_Y), docked }
}

export function setMiniPlayerDocked(docked: boolean): void {
  miniPlayerPosition.value = { ...miniPlayerPosition.value, docked }
}

function readPlace(): MiniPlayerPlace {
  const stored = readLocalStorageJson(STORAGE_KEY)
  const { x, y, docked } = isRecord(stored)
    ? stored
    : { x: DEFAULT_X, y: DEFAULT_Y, docked: globalThis.matchMedia?.(NARROW_WINDOW).matches }
  return { x: fraction(x, DEFAULT_X), y: fraction(y, DEFAULT_Y), docked: docked === true }
}

// Hoisted, because the stored place is read while this module loads.
function fraction(value: unknown, fallback: number): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return fallback
  return Math.min(MAX_FRACTION, Math.max(0, value))
}
