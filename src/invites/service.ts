import type { AvatarRow } from '../storage/schema'

export type InviteeAnnouncer = (
  chatId: string,
  invitee: { inviteeDid: string; inviteeName?: string },
) => Promise<unknown>

/** Issues invite links and reads them. */
export class InviteService {
  #avatarProvider: (() => AvatarRow | null) | undefined
  #announceInvitee: InviteeAnnouncer | undefined

  /** Says who issues links and accepts them. */
  setAvatarProvider(provider: () => AvatarRow | null): void {
    this.#avatarProvider = provider
  }

  setInviteeAnnouncer(announce: InviteeAnnouncer): void {
    this.#announceInvitee = announce
  }

  protected hooks() {
    return { avatar: this.#avatarProvider, announceInvitee: this.#announceInvitee }
  }
}

/** The page's own. */
export const inviteService = new InviteService()
