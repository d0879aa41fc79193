import { cssVariableValue } from '@/platform/window/css-variable-value'

/** The texts of the forms that add and edit a pool. */
export type PoolFields = Record<'name' | 'slug' | 'serverUrl' | 'key' | 'icon' | 'color', string>

/** Whether a colour has the only form that a colour input accepts. */
export const isHexColor = (color: string | undefined): color is string =>
  /^#[\da-f]{6}$/i.test(color ?? '')

export function emptyPoolFields(): PoolFields {
  const brand = cssVariableValue('--kiv-brand')
  const color = isHexColor(brand) ? brand : '#8a2be2'
  return { name: '', slug: '', serverUrl: '', key: '', icon: '', color }
}

/** The rule of each required field. It returns the message key of the problem, if there is one. */
export const FIELD_RULES = {
  name: (name: string) => (name.trim() ? undefined : 'pool.add.name_required'),
  slug(slug: string) {
    if (!slug.trim()) return 'pool.add.slug_required'
    if (/^[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/.test(slug)) return undefined
    return slug.length === 1 ? 'pool.add.slug_format_strict' : 'pool.add.slug_format'
  },
  serverUrl(url: string) {
    if (!url.trim()) return 'pool.add.url_required'
    if (!URL.canParse(url)) return 'pool.add.url_invalid'
    return ['ws:', 'wss:'].includes(new URL(url).protocol) ? undefined : 'pool.add.url_format'
  },
  key: (key: string) => (key.trim() ? undefined : 'pool.add.key_required'),
}

export type RequiredField = keyof typeof FIELD_RULES
