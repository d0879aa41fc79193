/*
 * Builds the list of objects through which the engine exchanges hot keys, the name, pools, the
 * mailbox relay and read marks with the account's records. Read marks go both ways: a writer
 * handed to the read position state sends local ones out, and callbacks bring remote ones into the
 * read cursors.
 */
import { SharedName } from '@/account/identity/shared-name'
import type { AccountRecords, SharedThing } from '@/collections/personal/account-records'
import { sharedHotKeys } from '@/collections/personal/shared-devices'
import { SharedMailboxRelay } from '@/collections/personal/shared-mailbox-relay'
import { SharedPools } from '@/collections/personal/shared-pools'
import { SharedReadMarks } from '@/collections/personal/shared-positions'
import type { HotKeyEntry } from '@/keys/ports'
import type { ChatService } from '../chat-service'

/** Lists what the page's engine shares with the account's other devices. A local node does so itself. */
export function engineThings(
  chats: ChatService,
  records: AccountRecords,
  adoptHotKeys: (entries: HotKeyEntry[]) => Promise<void>,
): SharedThing[] {
  const { db, state, wsAdapter } = chats
  const router = wsAdapter.getPoolRouter()
  return [
    sharedHotKeys(adoptHotKeys),
    new SharedName({ db, records, seats: chats.seatAnnouncer() }),
    new SharedPools({ db, records, router }),
    new SharedMailboxRelay({ records, router }),
    new SharedReadMarks({
      records,
      setReadWriter: (writer) => state.readPosition.setCollectionWriter(writer),
      onLate: state.readCursors.onLate,
      advanceReadCursor: (chatId, readAt) => remoteReadAdvance(chats, chatId, readAt),
      async followLate(chatId, late) {
        await chats.whenServicesUp()
        await state.readCursors.followLateElsewhere(chatId, late)
      },
      async readMarks(owner) {
        // Loads the whole table and keeps the rows of one DID, so marks of the account's other
        // identities stay out of this owner's map.
        const own = (await db.readCursors.toArray()).filter(({ avatarDid }) => avatarDid === owner)
        return new Map(own.map(({ chatId, lastReadTs }) => [chatId, lastReadTs]))
      },
    }),
  ]
}

/** Applies a read mark of another device. In an open chat, the "new messages" divider follows. */
async function remoteReadAdvance(chats: ChatService, chatId: string, readAt: number) {
  await chats.whenServicesUp()
  const { readCursors } = chats.state
  // Compares before advanceCursor runs, while the position is still the local one. With a position
  // of 500, a mark of 700 moves the snapshot and a mark of 400 leaves it, but both go on to
  // advanceCursor.
  if (readCursors.getOpenedAt(chatId) && readAt > readCursors.position(chatId))
    readCursors.moveOpenSnapshot(chatId, readAt)
  await readCursors.advanceCursor(chatId, readAt, `read-collection-${readAt}`, 'remote')
}
