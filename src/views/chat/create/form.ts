export interface CreateChatForm {
  name: string
  slug: string
  /** In words; empty when the slug will do. */
  slugError: string
  /** Empty when none is chosen. */
  poolId: string
  poolCount: number
}

export type CreateChatBlocker = 'no-pools' | 'pool-not-picked' | 'no-name' | 'no-slug' | 'bad-slug'

/** The first reason why the chat cannot be created yet. */
export function createChatBlocker(form: CreateChatForm): CreateChatBlocker | undefined {
  if (!form.poolCount) return 'no-pools'
  if (!form.poolId) return 'pool-not-picked'
  if (!form.name.trim()) return 'no-name'
  if (!form.slug) return 'no-slug'
  return form.slugError ? 'bad-slug' : undefined
}

export const canCreateChat = (form: CreateChatForm): boolean => !createChatBlocker(form)
