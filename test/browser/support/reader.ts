import { ReadCursorManager } from '@/chat/signals/cursors'
import { ChatDatabase } from '@/storage/database'

/** Creates one tab's state: a database connection and a read cursor manager. */
export function openReader(database: string, did: string) {
  const db = new ChatDatabase(database)
  const cursors = new ReadCursorManager()
  cursors.init(db, { current: () => ({ id: 'avatar', did, name: '' }) })
  return { db, cursors }
}
