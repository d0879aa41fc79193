import type { ChatRow } from '@/client/contract/types'
import type { Translate } from '@/locales/refusal-words'
import type { OpenChat } from '@/stores/chat'

export interface DisabledReasonInput {
  chat: OpenChat
  /** The chat's row in the chat list. It may load after the chat itself. */
  row: ChatRow | undefined
  routeState: string
  mayPost: boolean
  /** Whether only another of the user's devices has the key with which the members know them. */
  awaitsOtherDevice?: boolean
}

const isPoolMissing = (routeState: string): boolean => routeState === 'pool-missing'

/** Returns a translated reason why the composer is disabled, or undefined if the user can write. */
export function composerDisabledReason(
  { chat, row, routeState, mayPost, awaitsOtherDevice }: DisabledReasonInput,
  t: Translate,
): string | undefined {
  const isChannel = [chat.type, row?.classHint?.form].includes('channel')
  if (!mayPost && !isChannel)
    return t(awaitsOtherDevice ? 'refusal.hot_key_pending' : 'chat.input.disabled_outside')
  if (row?.assemblyMissing === 'genesis' || !chat.formKnown) {
    const hint = row?.classHint
    if (!hint || hint.encryption === 'enhanced') return t('chat.input.disabled_assembling')
    return hint.form === 'channel' ? t('chat_view.channel_viewer') : undefined
  }
  if (isPoolMissing(routeState)) return t('chat.input.disabled_pool_missing')
  // Our own direct chats always have a peer.
  if (row?.type === 'direct' && !row.peer) return t('chat.dm.foreign_chat')
  return mayPost ? undefined : t('chat_view.channel_viewer')
}
