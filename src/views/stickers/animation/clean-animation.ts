import { isNonEmptyString } from '@/base/values'
import { loadImage } from '@/platform/canvas'
import { STICKER_MAX_SIDE } from '@/protocol/events/sticker-packs'
import { isRecord } from '@/protocol/encoding'
import { weighAnimation } from './weigh-animation'

const MAX_WEIGHT = 10_000

/** Set in other players' files too, but only useful for reaching outside the animation. */
const DROPPED_FIELDS = new Set([
  'fPath', // loads a font, and writes its name into a style sheet of the page
  'fClass',
  'segments', // loads further parts of the animation
  'slots', // replace values, among them images, after they have been checked
  'sid',
  'length', // lets an object pass for a list of any length
])
/** A layer's id and class in the page. Masks have a boolean `cl`. */
const PAGE_NAMES = new Set(['ln', 'cl'])

const LAYER_TYPES = { image: 2, empty: 3, text: 5, audio: 6, camera: 13, footage: 15 }
const EMBEDDED_IMAGE = /^data:image\/(png|jpeg|webp|gif);base64,[A-Za-z\d+/=]*$/

/**
 * Removes from a stranger's vector animation everything by which the player would fetch something or
 * touch the page. Throws if the file is no animation, or would take too long to draw.
 */
export async function cleanAnimation(source: string): Promise<string> {
  const animation: unknown = JSON.parse(source)
  if (!isRecord(animation) || !Array.isArray(animation['layers'])) {
    throw new Error('Not an animation')
  }
  dropFields(animation)
  // Without outlines for its letters, the player would measure them in the page and never tidy up.
  const hasOutlines = Array.isArray(animation['chars']) && animation['chars'].length > 0
  if (!hasOutlines) delete animation['fonts']

  const assets = Array.isArray(animation['assets']) ? animation['assets'].filter(isRecord) : []
  const isKept = await Promise.all(
    assets.map(async (asset) => Array.isArray(asset['layers']) || isSafeImage(asset)),
  )
  const kept = assets.filter((_, index) => isKept[index])
  animation['assets'] = kept
  const known = new Set(kept.map(({ id }) => id))
  const lists = [animation, ...kept].map(({ layers }) => layers)
  for (const layer of lists.filter(Array.isArray).flat().filter(isRecord)) {
    const { ty, refId, sc } = layer
    const { audio, camera, footage, text, image, empty } = LAYER_TYPES
    const isMissing = (ty === image || ty === 0) && !known.has(refId)
    // An empty layer keeps the place, which others refer to.
    if (isMissing || [audio, camera, footage].includes(Number(ty)) || (ty === text && !hasOutlines))
      layer['ty'] = empty
    if (typeof sc !== 'string' || !/^#[\da-f]{3,8}$/i.test(sc)) delete layer['sc']
  }

  const weight = weighAnimation(animation)
  if (!(weight <= MAX_WEIGHT)) throw new Error(`Too complex: ${Math.round(weight)}`)
  return JSON.stringify(animation)
}

function dropFields(value: unknown): void {
  if (typeof value !== 'object' || value === null) return
  for (const [key, inner] of Object.entries(value)) {
    const isPageName = PAGE_NAMES.has(key) && typeof inner !== 'boolean'
    // Expressions are strings, and the curves of keyframes have numbers under the same name.
    const isExpression = key === 'x' && typeof inner === 'string'
    if (DROPPED_FIELDS.has(key) || isPageName || isExpression) Reflect.deleteProperty(value, key)
    else dropFields(inner)
  }
}

async function isSafeImage(asset: Record<string, unknown>): Promise<boolean> {
  const { p: url, e: isEmbedded, t: type } = asset
  if (!isEmbedded || type || !isNonEmptyString(url) || !EMBEDDED_IMAGE.test(url)) return false
  try {
    const { naturalWidth, naturalHeight } = await loadImage(url)
    return Math.max(naturalWidth, naturalHeight) <= STICKER_MAX_SIDE
  } catch {
    return false
  }
}
