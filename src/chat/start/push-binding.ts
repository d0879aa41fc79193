import { isRecord } from '@/protocol/encoding'
import { ensureLocalUser, firstLocalUser } from '@/storage/user/local-user'
import type { ChatContext } from '../chat-context'

/**
 * Describes how push notifications reach this device while the app is closed. The field `s` is its
 * kind.
 */
export type PushBinding = Record<string, unknown>

/**
 * Stores this device's push binding, or removes it if none is given, and republishes the device
 * record.
 */
export async function setPushBinding(
  { db, ports }: ChatContext,
  binding?: PushBinding | null,
): Promise<void> {
  const { id } = await ensureLocalUser(db)
  // The cast is needed because only this module uses the field and the row type does not declare
  // it.
  await db.localUsers.update(id, { pushBinding: binding ?? undefined } as object)
  await ports.account?.publishDevice()
}

export async function getPushBinding({
  db,
}: Pick<ChatContext, 'db'>): Promise<PushBinding | undefined> {
  const { pushBinding } = { ...(await firstLocalUser(db)) } as { pushBinding?: unknown }
  return isRecord(pushBinding) ? pushBinding : undefined
}
