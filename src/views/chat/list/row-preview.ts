import type { ChatRow } from '@/client/contract/types'
import { chatRowPreview, type Translate } from '@/text/previews'

/** What a chat's row says under the title. */
export interface RowPreview {
  /** Who wrote the text: on a line of its own. */
  sender?: string | undefined
  text: string
  /** The text is a state of the chat, not a message. */
  isState?: boolean
  isForwarded?: boolean
}

type RowFacts = Pick<
  ChatRow,
  'assemblyMissing' | 'lastMessage' | 'lastMessagePreview' | 'lastMessageSenderName' | 'type'
>

const FORWARDED = '↩ '

/** `busy` are the names of those who write, record or send in the chat right now. */
export function rowPreview(chat: RowFacts, busy: readonly string[], t: Translate): RowPreview {
  if (chat.assemblyMissing) return { text: t('chat.sidebar.assembling'), isState: true }
  if (busy.length) return { text: `${busyText(busy, t)}…`, isState: true }

  const { lastMessage, lastMessagePreview } = chat
  const text = lastMessage ? chatRowPreview(lastMessage, t) : lastMessagePreview
  if (!text) return { text: t('chat.sidebar.no_messages'), isState: true }
  const sender = chat.type === 'group' ? chat.lastMessageSenderName : undefined
  const isForwarded = text.startsWith(FORWARDED)
  return { sender, text: isForwarded ? text.slice(FORWARDED.length) : text, isForwarded }
}

function busyText([first = '', second, ...more]: readonly string[], t: Translate): string {
  if (second === undefined) return `${first} ${t('chat.sidebar.typing_one')}`
  if (!more.length) return `${first}, ${second} ${t('chat.sidebar.typing_many')}`
  return `${first} ${t('chat.sidebar.typing_others', { count: more.length + 1 })}`
}
