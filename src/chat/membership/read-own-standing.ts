import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from './any-seat-of'
import { isPublicChannel } from '@/storage/is-public-channel'
import { type OwnStanding, ownStanding, type StandingFacts } from './own-standing'

/** Reads the standing of a local identity in a chat from the database. */
export async function readOwnStanding(
  { db }: Pick<ChatContext, 'db'>,
  chatId: string,
  myDid: string | undefined,
): Promise<OwnStanding> {
  const [chat, seat] = await Promise.all([
    db.chats.get(chatId),
    myDid ? anySeatOf({ db }, chatId, myDid) : undefined,
  ])
  return standingInRow(chat, seat, myDid)
}

/** Decides the standing from the stored rows of the chat and of the identity's seat in it. */
export const standingInRow = (
  chat: ChatRow | undefined,
  seat: StandingFacts['seat'],
  myDid: string | undefined,
): OwnStanding =>
  ownStanding({
    form: chat?.type ?? chat?.classHint?.form,
    isPublic: isPublicChannel(chat),
    isLeft: chatIsLeft(chat),
    myDid,
    creatorDid: seat?.roles?.includes('creator') ? myDid : chat?.creatorDid,
    seat,
  })
