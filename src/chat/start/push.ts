import { isRecord } from '@/protocol/encoding'
import { ensureLocalUser, firstLocalUser } from '@/storage/user/local-user'
import type { ChatContext } from '../context'

/** How this device is reached while the app is closed. Its kind is `s`. */
export type PushBinding = Record<string, unknown>

/** Without a binding, the stored one goes. */
export async function setPushBinding(
  { db, ports }: ChatContext,
  binding?: PushBinding | null,
): Promise<void> {
  const { id } = await ensureLocalUser(db)
  // Only this room reads the field; the table's type does not name it.
  await db.localUsers.update(id, { pushBinding: binding ?? undefined } as object)
  await ports.account.publishDevice()
}

export async function getPushBinding({ db }: ChatContext): Promise<PushBinding | undefined> {
  const { pushBinding } = { ...(await firstLocalUser(db)) } as { pushBinding?: unknown }
  return isRecord(pushBinding) ? pushBinding : undefined
}
