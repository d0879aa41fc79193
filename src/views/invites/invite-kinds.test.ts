/*
 * Checks which kinds of link a chat offers for its type, encryption and invite mode. An undefined
 * encryption or invite mode must give an empty list.
 */
import { expect, it } from 'vitest'
import { offeredKinds } from './invite-kinds'

it.each([
  ['direct', 'enhanced', 'closed', 'personal'],
  ['channel', 'none', 'open', 'open'],
  ['group', 'enhanced', 'closed', 'personal'],
  ['group', 'basic', 'closed', 'personal'],
  ['group', 'basic', 'open', 'open password personal'],
  ['group', 'basic', undefined, ''],
  ['group', undefined, 'open', ''],
])('offers for a %s with encryption "%s" and invites "%s": %s', (...chat) => {
  const [chatType, encryptionMode, inviteMode, kinds] = chat
  const offered = (hasPasswords: boolean) =>
    offeredKinds({ chatType, encryptionMode, inviteMode }, hasPasswords).join(' ')
  expect(offered(true)).toBe(kinds)
  // The table assumes that passwords are available. Without them just `password` disappears, and
  // the order stays.
  expect(offered(false)).toBe(kinds!.replace('password ', ''))
})
