import { i18n } from '@/locales'

// A slug is the middle part of a chat id, chosen by the chat's creator.

export const SLUG_MAX_LENGTH = 32

/**
 * Reduces typed text to valid slug characters. Leading and trailing hyphens stay, since the user
 * may still be typing.
 */
export const normalizeSlug = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9-]/g, '')
    .replace(/-+/g, '-')
    .slice(0, SLUG_MAX_LENGTH)

/** Returns a translated error message, or undefined if the slug is valid. */
export function validateSlug(slug: string): string | undefined {
  const { t } = i18n.global
  if (!slug) return t('chat.create.slug_error_empty')
  if (slug.length > SLUG_MAX_LENGTH)
    return t('chat.create.slug_error_long', { max: SLUG_MAX_LENGTH })
  if (/^-|-$/.test(slug)) return t('chat.create.slug_error_edges')
  if (/[^a-z0-9-]/.test(slug)) return t('chat.create.slug_error_characters')
  return undefined
}
