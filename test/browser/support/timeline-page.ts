import { onTestFinished, vi } from 'vitest'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import { orderKeyOf } from '@/storage/messages/order'
import type { MessageListInputs } from '@/views/messages/contracts'
import { makeIdentity } from '../../support/identity'
import { openTimelines, type TimelinesOptions } from '../../support/chat/timelines'

const MINUTE = 60_000
const CHAT = 'dev:tea:2NEpo7TZRRrL'
const OTHER = 'dev:walk:2NEpo7TZRRrL'
const WORDS = 'Would you like some more tea this morning, or shall we go for a walk first? '

/** A chat in a browser, from the database to the rows. Its messages are numbered from 1. */
export async function openTimelinePage(options: {
  messages: number
  /** The last one that is read; without it, all are. */
  read?: number
  height?: number
  materialize?: TimelinesOptions['materialize']
}) {
  const { messages, read = messages, height = 600, materialize = async () => 0 } = options
  const db = new ChatDatabase(`timeline-${Math.random()}`)
  const me = await makeIdentity(db, 'Anna')
  const start = Date.now() - messages * MINUTE - MINUTE
  let last = 0

  /** Every seventh is the person's own. Heights differ, and are no whole pixels. */
  const message = (number: number, more: Partial<MessageView> = {}): MessageView => {
    const createdAt = new Date(Math.min(start + number * MINUTE, Date.now()))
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
    await db.chats.put({
      id,
      name: 'Tea',
      createdAt,
      lastActivity: createdAt,
      unreadCount: messages - read,
      isArchived: false,
      isPinned: false,
    })
  await write(messages)
  if (read) await db.advanceReadCursor(CHAT, me.did!, orderKeyOf(message(read)), `m${read}`)

  const seen = vi.fn<(ids: readonly string[]) => void>()
  const page = await openTimelines({ db, me, width: 390, height, onSeen: seen, materialize })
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
    open: (more?: Partial<MessageListInputs>) => page.open(CHAT, more),
    leave: () => page.open(OTHER),
    message,
    /** More messages arrive. */
    async arrive(count: number, more?: Partial<MessageView>): Promise<void> {
      await write(count, more)
      state.readCursors.queueRecount(CHAT)
    },

    unread: () => store.ownerUnread(CHAT),
    /** How far the chat is read. */
    position: () => state.readCursors.position(CHAT),
    keyOf: (number: number) => orderKeyOf(message(number)),
    /** Whose authors were told that they were seen. */
    seen: () => seen.mock.calls.flat(2).map((id) => Number(id.slice(1))),

    /** The numbers of all rows, as they stand. */
    numbers: () => slots().map(numberOf),
    /** The numbers of the rows in view, if only in part. */
    touched() {
      const { top, bottom } = scroller().getBoundingClientRect()
      const isIn = (each: HTMLElement) => {
        const row = each.getBoundingClientRect()
        return row.bottom > top && row.top < bottom
      }
      return slots().filter(isIn).map(numberOf)
    },
    /** Those in view as a whole. */
    inView() {
      const { top, bottom } = scroller().getBoundingClientRect()
      const isIn = (each: HTMLElement) => {
        const row = each.lastElementChild!.getBoundingClientRect()
        return row.top >= top - 1 && row.bottom <= bottom + 1
      }
      return slots().filter(isIn).map(numberOf)
    },
    /** Where the text of a row stands on the screen. */
    topOf: (number: number) =>
      slot(number).querySelector('[data-testid="msg-text"]')!.getBoundingClientRect().top,
    textOf: (number: number) => slot(number).textContent,

    /** Scrolls as a person does. Answers how far that went; whatever else moves rows is not in it. */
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
