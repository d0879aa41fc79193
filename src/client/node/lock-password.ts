export const MIN_LOCK_PASSWORD_LENGTH = 8

/** Counts characters as the node does, so an emoji is one. */
export const passwordTooShort = (password: string): boolean =>
  Array.from(password).length < MIN_LOCK_PASSWORD_LENGTH
