import type { CallPhase } from '@/calls/service/types'
import type { MemberActivity } from '@/chat/signals/activity'
import type { ChatRow } from '@/client/contract/types'
import { isGenesisChatId } from '@/protocol/events/genesis'
import { lastMessageText, type Translate } from '@/text/previews'
import { activityText } from '../../messages/rules/activity-text'

/** The preview shown below a chat's title in the chat list. */
export interface RowPreview {
  /** The message's author, shown on a separate line. */
  sender?: string | undefined
  text: string
  /** True if the text is a status, such as "typing", rather than a message. */
  isState?: boolean
  isForwarded?: boolean
  isDownloading?: boolean
  isCall?: boolean
}

type RowFacts = Pick<
  ChatRow,
  | 'id'
  | 'assemblyMissing'
  | 'isRestoring'
  | 'awaitsMessages'
  | 'lastMessage'
  | 'lastMessagePreview'
  | 'lastMessageSenderName'
  | 'type'
>

type Busy = Pick<MemberActivity, 'senderName' | 'activity'>

const FORWARDED = '↩ '

/** The text keys of the phases in which a call takes the place of the preview. */
const CALL_TEXTS: Partial<Record<CallPhase, string>> = {
  ringing_in: 'call.incoming',
  active: 'call.in_call',
  ringing_out: 'call.in_call',
  reconnecting: 'call.in_call',
  answering: 'call.in_call',
  elsewhere: 'call.in_call',
}

interface RowStates {
  /** How many of the chat's automatic downloads run or wait. */
  downloads?: number
  callPhase?: CallPhase
  /** Whether the user has blocked the author of the last message. */
  isAuthorBlocked?: boolean
}

/** Builds a chat's preview. `busy` holds the members who are typing, recording or sending right now. */
export function rowPreview(
  chat: RowFacts,
  busy: readonly Busy[],
  t: Translate,
  { downloads = 0, callPhase = 'idle', isAuthorBlocked = false }: RowStates = {},
): RowPreview {
  if (chat.assemblyMissing) {
    const state = isGenesisChatId(chat.id) ? 'chat.sidebar.assembling' : 'folders.chat_gone'
    return { text: t(state), isState: true }
  }
  const callText = CALL_TEXTS[callPhase]
  if (callText) return { text: t(callText), isState: true, isCall: true }
  if (busy.length) return { text: `${busyText(busy, t)}…`, isState: true }
  if (downloads) {
    const text = t('chat.sidebar.downloading', { count: downloads })
    return { text, isState: true, isDownloading: true }
  }

  // A blocked person's messages still arrive with other members' history.
  if (isAuthorBlocked) return { text: t('blocked.message_hidden'), isState: true }
  const { lastMessage } = chat
  const text = lastMessageText(chat, t)
  if (!text) return { text: t(emptyState(chat)), isState: true }
  // "Anna left the chat" names her itself, and a call's last event need not be the caller's.
  const isNameless = lastMessage?.system === 'leave' || lastMessage?.kind === 'call'
  const sender = chat.type === 'group' && !isNameless ? chat.lastMessageSenderName : undefined
  const isForwarded = text.startsWith(FORWARDED)
  return { sender, text: isForwarded ? text.slice(FORWARDED.length) : text, isForwarded }
}

function emptyState({ isRestoring, awaitsMessages }: RowFacts): string {
  if (isRestoring) return 'chat.sidebar.assembling'
  return awaitsMessages ? 'chat.assembly.messages' : 'chat.sidebar.no_messages'
}

function busyText(busy: readonly Busy[], t: Translate): string {
  if (busy.some(({ activity }) => activity !== 'typing')) return activityText(busy, t)
  const [first = '', second, ...more] = busy.map(({ senderName }) => senderName)
  if (second === undefined) return `${first} ${t('chat.sidebar.typing_one')}`
  if (!more.length) return `${first}, ${second} ${t('chat.sidebar.typing_many')}`
  return `${first} ${t('chat.sidebar.typing_others', { count: more.length + 1 })}`
}
