export class ExpiredInviteError extends Error {
  override readonly name = 'ExpiredInviteError'

  constructor(message = 'Invite has expired') {
    super(message)
  }
}

export class ForeignPersonalInviteError extends Error {
  override readonly name = 'ForeignPersonalInviteError'

  constructor(message = 'This invite is for a different user') {
    super(message)
  }
}
