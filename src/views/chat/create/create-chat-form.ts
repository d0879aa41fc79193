import { hasVisibleText } from '@/base/has-visible-text'

export interface CreateChatForm {
  name: string
  slug: string
  /** The slug's validation message. Empty if the slug is valid. */
  slugError: string
  /** Empty when no pool is selected. */
  poolId: string
  poolCount: number
  direct?: boolean
  /** The recipient of a direct chat. Empty when none is chosen. */
  dmDid?: string
}

export type CreateChatBlocker =
  | 'no-pools'
  | 'pool-not-picked'
  | 'no-recipient'
  | 'no-name'
  | 'no-slug'
  | 'bad-slug'

/**
 * Returns the first reason why the chat cannot be created yet, or undefined if the form is
 * complete.
 */
export function createChatBlocker(form: CreateChatForm): CreateChatBlocker | undefined {
  if (!form.poolCount) return 'no-pools'
  if (!form.poolId) return 'pool-not-picked'
  if (form.direct) return form.dmDid ? undefined : 'no-recipient'
  if (!hasVisibleText(form.name)) return 'no-name'
  if (!form.slug) return 'no-slug'
  return form.slugError ? 'bad-slug' : undefined
}

export const canCreateChat = (form: CreateChatForm): boolean => !createChatBlocker(form)
