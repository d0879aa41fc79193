import type { InviteMode } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

export interface Invitee {
  inviteeDid: string
  inviteeName?: string
  inviteeHotPublicKey?: string
  role?: string
}

export const announceInvitee: (
  context: ChatContext,
  chatId: string,
  invitee: Invitee,
) => Promise<void> = notBuilt

export type OwnInvitation =
  | { ok: true; inviteToken?: string; inviterDid?: string }
  | { ok: false; reason: string }

export const inviteOwnAvatar: (
  context: ChatContext,
  chatId: string,
  avatarId: string,
) => Promise<OwnInvitation> = notBuilt

export const setChatInviteMode: (
  context: ChatContext,
  chatId: string,
  mode: InviteMode,
) => Promise<void> = notBuilt
