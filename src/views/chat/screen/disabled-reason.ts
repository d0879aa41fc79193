import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import type { OpenChat } from '@/stores/chat'
import { hasTimestamp, purgeCountdown } from '../../messages/composer/left-chat'
import { canPostInChat, isPoolMissing } from './can-post'

export interface DisabledReasonInput {
  chat: OpenChat
  /** The chat's row in the chat list. It may load after the chat itself. */
  row: ChatRow | undefined
  routeState: string
  myDid: string | undefined
}

type Translate = (key: string, named?: Record<string, unknown>, plural?: number) => string

/** Returns a translated reason why the composer is disabled, or undefined if the user can write. */
export function composerDisabledReason(
  facts: DisabledReasonInput,
  t: Translate,
): string | undefined {
  const { chat, row, routeState } = facts
  if (row && hasTimestamp(row.leftAt)) return leftText(row, t)
  if (row?.assemblyMissing === 'genesis' || !chat.formKnown) {
    const hint = row?.classHint
    if (!hint || hint.encryption === 'enhanced') return t('chat.input.disabled_assembling')
    return hint.form === 'channel' ? t('chat_view.channel_viewer') : undefined
  }
  if (isPoolMissing(routeState)) return t('chat.input.disabled_pool_missing')
  if (chat.type === 'channel' && !mayPostInChannel(facts)) return t('chat_view.channel_viewer')
  return undefined
}

function leftText({ purgeAt }: ChatRow, t: Translate): string {
  const { days } = purgeCountdown(purgeAt, Date.now()) ?? {}
  if (days === undefined) return t('chat.input.disabled_left')
  if (!days) return t('chat.input.disabled_left_today')
  return t('chat.input.disabled_left_days', { count: days }, days)
}

function mayPostInChannel({ chat, myDid }: DisabledReasonInput): boolean {
  const { membershipCache } = chatState()
  membershipCache.versionOf(chat.id) // Recompute when roles change.
  const roster = membershipCache.get(chat.id)
  return canPostInChat({
    form: 'channel',
    myDid,
    creatorDid: roster?.getCreator(),
    seat: myDid ? roster?.get(myDid) : undefined,
  })
}
