import { isRecord } from '@/protocol/encoding'
import {
  isVideoNotePath,
  isVideoNoteShapeName,
  VIDEO_NOTE_SHAPES,
  videoNotePathOf,
  videoNoteShapeOf,
} from '@/protocol/events/file-info'
import type { InfoBlock } from '@/protocol/types'

/** The frame of a video note: an SVG path in a square box of 100 units, filled by even-odd. */
export interface VideoNoteShape {
  name: string
  path: string
}

export type BuiltinShapeName = (typeof VIDEO_NOTE_SHAPES)[number]
export type ShapeRefusal = 'bad-name' | 'builtin-name' | 'bad-path' | 'name-taken' | 'full'

export const MAX_OWN_VIDEO_NOTE_SHAPES = 16
export const VIDEO_NOTE_VIEW_BOX = '0 0 100 100'

/**
 * The outlines start at the top, where the progress line begins. Never change one: sent notes carry
 * their outline, and `takeableVideoNoteShape` recognises the built-in ones by their text.
 */
export const BUILTIN_VIDEO_NOTE_PATHS: Readonly<Record<BuiltinShapeName, string>> = {
  circle: 'M50 0A50 50 0 0 1 50 100A50 50 0 0 1 50 0Z',
  triangle:
    'M50 2.12Q53.4 2.12 56.81 8.23L97.19 80.77Q104 93 90 93L10 93Q-4 93 2.81 80.77L43.19 8.23Q46.6 2.12 50 2.12Z',
  heart:
    'M50 20.5C54.5 10 64 4 74.5 4C89.5 4 100 15 100 30.5C100 56 71 77 50 96C29 77 0 56 0 30.5C0 15 10.5 4 25.5 4C36 4 45.5 10 50 20.5Z',
  star: 'M50 3.89Q53.47 3.89 56.95 8.78L65.92 21.41Q69.4 26.3 75.12 28.1L89.91 32.73Q101.36 36.31 94.2 45.95L84.96 58.38Q81.38 63.2 81.45 69.2L81.61 84.69Q81.74 96.69 70.37 92.86L55.69 87.91Q50 86 44.31 87.91L29.63 92.86Q18.26 96.69 18.39 84.69L18.55 69.2Q18.62 63.2 15.04 58.38L5.8 45.95Q-1.36 36.31 10.09 32.73L24.88 28.1Q30.6 26.3 34.08 21.41L43.05 8.78Q46.53 3.89 50 3.89Z',
  // The speech bubble of the logo, with its keyhole.
  kiv: 'M50 2.08C78.4 2.08 100 20.6 100 44.68C100 68.44 78.4 86.96 50 86.96C46.91 86.96 44.14 86.65 41.05 86.03L23.77 97.45C21.6 99 18.52 97.45 18.52 94.68V78.32C7.1 70.6 0 58.56 0 44.68C0 20.6 21.6 2.08 50 2.08ZM50 24.31A11.11 11.11 0 0 0 44.14 44.68L40.12 63.81A2.47 2.47 0 0 0 42.59 66.9H57.41A2.47 2.47 0 0 0 59.88 63.81L55.86 44.68A11.11 11.11 0 0 0 50 24.31Z',
}

export const isBuiltinVideoNoteShape = (name: unknown): name is BuiltinShapeName =>
  VIDEO_NOTE_SHAPES.some((builtin) => builtin === name)

/** Returns the outline of a built-in shape, and the circle's for any other name. */
export const videoNoteShapePath = (name: string): string =>
  BUILTIN_VIDEO_NOTE_PATHS[isBuiltinVideoNoteShape(name) ? name : 'circle']

/** Finds the chosen shape by its name. A shape that no longer exists gives the circle. */
export function resolveVideoNoteShape(
  name: string,
  own: readonly VideoNoteShape[],
): VideoNoteShape {
  if (isBuiltinVideoNoteShape(name)) return { name, path: BUILTIN_VIDEO_NOTE_PATHS[name] }
  const found = own.find((shape) => shape.name === name)
  return found ?? { name: 'circle', path: BUILTIN_VIDEO_NOTE_PATHS.circle }
}

/** Reads the setting "videoNoteShapes", which may come from another version of the app. */
export function validOwnVideoNoteShapes(value: unknown): VideoNoteShape[] {
  const kept = new Map<string, VideoNoteShape>()
  for (const entry of Array.isArray(value) ? (value as readonly unknown[]) : []) {
    if (kept.size === MAX_OWN_VIDEO_NOTE_SHAPES) break
    if (!isRecord(entry)) continue
    const { name, path } = entry
    if (!isVideoNoteShapeName(name) || isBuiltinVideoNoteShape(name) || kept.has(name)) continue
    if (isVideoNotePath(path)) kept.set(name, { name, path })
  }
  return [...kept.values()]
}

export type AddedShape = { ok: true; list: VideoNoteShape[] } | { ok: false; reason: ShapeRefusal }

export function addOwnVideoNoteShape(
  own: readonly VideoNoteShape[],
  { name, path }: VideoNoteShape,
): AddedShape {
  const refuse = (reason: ShapeRefusal): AddedShape => ({ ok: false, reason })
  if (!isVideoNoteShapeName(name)) return refuse('bad-name')
  if (isBuiltinVideoNoteShape(name)) return refuse('builtin-name')
  if (!isVideoNotePath(path)) return refuse('bad-path')
  const namesake = own.find((shape) => shape.name === name)
  if (namesake) return namesake.path === path ? { ok: true, list: [...own] } : refuse('name-taken')
  if (own.length >= MAX_OWN_VIDEO_NOTE_SHAPES) return refuse('full')
  return { ok: true, list: [...own, { name, path }] }
}

export const removeOwnVideoNoteShape = (
  own: readonly VideoNoteShape[],
  name: string,
): VideoNoteShape[] => own.filter((shape) => shape.name !== name)

/** A shape that a received note offers. Its name is missing if the user has to choose one. */
export type TakeableShape = Pick<VideoNoteShape, 'path'> & Partial<VideoNoteShape>

/** Returns the shape that can be taken from a note, unless it is one of the built-in shapes. */
export function takeableVideoNoteShape(
  info: readonly InfoBlock[] | undefined,
): TakeableShape | undefined {
  const path = videoNotePathOf(info)
  if (!path) return undefined
  const name = videoNoteShapeOf(info)
  if (!isBuiltinVideoNoteShape(name)) return { path, ...(name && { name }) }
  return path === BUILTIN_VIDEO_NOTE_PATHS[name] ? undefined : { path }
}
