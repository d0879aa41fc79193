import { i18n } from '@/locales'

// The middle part of a chat's id, which its creator chooses.

export const SLUG_MAX_LENGTH = 32
export const SLUG_ALPHABET = 'abcdefghijklmnopqrstuvwxyz0123456789'

export function randomSlug(length = SLUG_MAX_LENGTH): string {
  const bytes = crypto.getRandomValues(new Uint8Array(length))
  return Array.from(bytes, (byte) => SLUG_ALPHABET[byte % SLUG_ALPHABET.length]).join('')
}

/** What is left of a typed text. Hyphens at its edges stay: they may be about to get a neighbour. */
export const normalizeSlug = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9-]/g, '')
    .replace(/-+/g, '-')
    .slice(0, SLUG_MAX_LENGTH)

/** What is wrong with a slug, for the person; nothing when it will do. */
export function validateSlug(slug: string): string | undefined {
  const { t } = i18n.global
  if (!slug) return t('chat.create.slug_error_empty')
  if (slug.length > SLUG_MAX_LENGTH)
    return t('chat.create.slug_error_long', { max: SLUG_MAX_LENGTH })
  if (/^-|-$/.test(slug)) return t('chat.create.slug_error_edges')
  if (/[^a-z0-9-]/.test(slug)) return t('chat.create.slug_error_characters')
  return undefined
}
