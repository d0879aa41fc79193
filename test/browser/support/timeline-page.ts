import { onTestFinished, vi } from 'vitest'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import { orderKeyOf } from '@/storage/messages/order'
import { newChatRow } from '@/storage/new-chat-row'
import type { MessageListProps } from '@/views/messages/component-types'
import { makeIdentity } from '../../support/identity'
import { openTimelines, type TimelinesOptions } from '../../support/chat/timelines'

export const CHAT = 'dev:tea:2NEpo7TZRRrL'
const OTHER = 'dev:walk:2NEpo7TZRRrL'
const WORDS = 'Would you like some more tea this morning, or shall we go for a walk first? '

/**
 * Renders a chat's timeline on a real database and returns helpers to drive it. Messages are
 * numbered from 1.
 */
export async function openTimelinePage(options: {
  messages: number
  /** The number of the last read message. By default, all are read. */
  read?: number
  height?: number
  minutesApart?: number
  materialize?: TimelinesOptions['materialize']
  blocked?: TimelinesOptions['blocked']
}) {
  const { messages, read = messages, height = 600, materialize = async () => 0 } = options
  const { blocked = [] } = options
  const gap = (options.minutesApart ?? 1) * 60_000
  const db = new ChatDatabase(`timeline-${Math.random()}`)
  const me = await makeIdentity(db, 'Anna')
  const start = Date.now() - messages * gap - gap
  let last = 0

  /**
   * Builds message number `number`. Every seventh is our own. Row heights vary and are fractional.
   */
  const message = (number: number, more: Partial<MessageView> = {}): MessageView => {
    const createdAt = new Date(Math.min(start + number * gap, Date.now()))
    return {
      id: `m${number}`,
      chatId: CHAT,
      senderAvatarId: number % 7 ? `did:kiv:boris-${(number >> 3) % 3}` : me.did!,
      senderName: 'Boris',
      type: 'text',
      content: `${number}. ${WORDS.repeat(number & 3)}`,
      createdAt,
      ts: createdAt.getTime() * 1000 + (number % 1000),
      status: 'sent',
      ...more,
    }
  }
  const write = (count: number, more?: Partial<MessageView>) =>
    db.persistMessages(Array.from({ length: count }, () => ({ message: message(++last, more) })))

  const createdAt = new Date(start)
  for (const id of [CHAT, OTHER])
    await db.chats.put(newChatRow(id, { name: 'Tea', createdAt, unreadCount: messages - read }))
  await write(messages)
  if (read) await db.advanceReadCursor(CHAT, me.did!, orderKeyOf(message(read)), `m${read}`)

  const seen = vi.fn<(ids: readonly string[]) => void>()
  const page = await openTimelines({
    db,
    me,
    width: 390,
    height,
    onSeen: seen,
    materialize,
    blocked,
  })
  onTestFinished(() => page.close())
  const { state, store, scroller } = page
  await state.readCursors.recountChat(CHAT)

  const slots = () => [...scroller().querySelectorAll<HTMLElement>('[data-slot]')]
  const slot = (number: number) =>
    scroller().querySelector<HTMLElement>(`[data-slot="m${number}"]`)!
  const numberOf = ({ dataset }: HTMLElement) => Number(dataset.slot!.slice(1))

  return {
    ...page,
    db,
    me,
    slot,
    open: (more?: Partial<MessageListProps>) => page.open(CHAT, more),
    leave: () => page.open(OTHER),
    message,
    /** Stores `count` new messages, as if they had just been received. */
    async arrive(count: number, more?: Partial<MessageView>): Promise<void> {
      await write(count, more)
      state.readCursors.queueRecount(CHAT)
    },

    unread: () => store.ownerUnread(CHAT),
    /** Returns the chat's read position. */
    position: () => state.readCursors.position(CHAT),
    keyOf: (number: number) => orderKeyOf(message(number)),
    /** Returns the numbers of the messages for which a read receipt was sent. */
    seen: () => seen.mock.calls.flat(2).map((id) => Number(id.slice(1))),

    /** Returns the numbers of all rendered rows, in order. */
    numbers: () => slots().map(numberOf),
    /** Returns the numbers of the rows that are at least partly visible. */
    touched() {
      const { top, bottom } = scroller().getBoundingClientRect()
      const isIn = (each: HTMLElement) => {
        const row = each.getBoundingClientRect()
        return row.bottom > top && row.top < bottom
      }
      return slots().filter(isIn).map(numberOf)
    },
    /** Returns the numbers of the rows that are fully visible. */
    inView() {
      const { top, bottom } = scroller().getBoundingClientRect()
      const isIn = (each: HTMLElement) => {
        const row = each.lastElementChild!.getBoundingClientRect()
        return row.top >= top - 1 && row.bottom <= bottom + 1
      }
      return slots().filter(isIn).map(numberOf)
    },
    /** Returns the vertical position of a row's text. */
    topOf: (number: number) =>
      slot(number).querySelector('[data-testid="msg-text"]')!.getBoundingClientRect().top,
    textOf: (number: number) => slot(number).textContent,

    /**
     * Scrolls like a user. Returns the distance scrolled, excluding later anchoring corrections.
     */
    async wheel(distance: number): Promise<number> {
      scroller().dispatchEvent(new WheelEvent('wheel', { deltaY: distance }))
      const before = scroller().scrollTop
      scroller().scrollTop += distance
      const moved = scroller().scrollTop - before
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
      return moved
    },
  }
}
