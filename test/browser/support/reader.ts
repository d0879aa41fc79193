import { ReadCursorManager } from '@/chat/signals/cursors'
import { ChatDatabase } from '@/storage/database'

/** What one tab has of its own: a connection to the database, and its cursors. */
export function openReader(database: string, did: string) {
  const db = new ChatDatabase(database)
  const cursors = new ReadCursorManager()
  cursors.init(db, did, 'avatar')
  return { db, cursors }
}
