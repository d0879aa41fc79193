/**
 * Two errors for refused invites, one past its time and one meant for somebody else, which callers
 * can tell apart by `code`.
 */
export class ExpiredInviteError extends Error {
  override readonly name = 'ExpiredInviteError'
  readonly code = 'invite-expired'

  constructor(message = 'Invite has expired') {
    super(message)
  }
}

export class ForeignPersonalInviteError extends Error {
  override readonly name = 'ForeignPersonalInviteError'
  readonly code = 'invite-foreign'

  constructor(message = 'This invite is for a different user') {
    super(message)
  }
}
