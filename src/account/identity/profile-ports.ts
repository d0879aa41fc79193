import { definePorts, REQUIRED } from '@/base/ports'
import type { AvatarRow } from '@/storage/schema'

/** Tells a chat about one of our identities. Both methods reject if the event is refused. */
export interface SeatAnnouncer {
  /** Sends the identity's current name, picture and language. */
  update(avatar: AvatarRow, chatId: string): Promise<void>
  leave(avatar: AvatarRow, chatId: string): Promise<void>
}

/** The calls that changes to an identity make to higher layers. */
export interface ProfilePorts {
  loadAnnouncer(): Promise<SeatAnnouncer>
}

export const profilePorts = definePorts<ProfilePorts>('profile', { loadAnnouncer: REQUIRED })
