import type { ChatContext } from '../context'

/** Opens the database and takes up what an earlier run of the page left. */
export async function initialize(context: ChatContext): Promise<void> {
  await context.db.open()
}
