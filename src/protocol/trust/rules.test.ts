/*
 * Checks the authorization and chat class rules with tables of facts and expected answers. Each
 * result is shortened to one string, the granting permission or the reason for refusal, so the
 * rows also fix which reason is given when several would fit. Names such as 'toString' and
 * 'constructor' appear as roles and chat forms to show that inherited object properties are not
 * mistaken for entries.
 */
import { expect, test } from 'vitest'
import {
  checkClassDeclaration,
  mayPublishDurable,
  parseGenesisClass,
  resolveChatClass,
  resolveDeleteRight,
  resolveEditRight,
  resolveInviteRight,
  resolveRemoveRight,
  roleLevel,
} from './rules'
import type { ClassFields } from '../types'

/**
 * Undefined stands for a missing seat, which the rules treat differently from a seat with an empty
 * role list.
 */
const seat = (role: string | undefined) => (role ? [role] : undefined)
/**
 * A decision carries either grantedBy or reason, so the fallback picks whichever is there.
 */
const answerOf = (decision: { allowed: boolean; grantedBy?: string; reason?: string }) =>
  decision.grantedBy ?? decision.reason

test("roleLevel returns the highest built-in role's level and ignores unknown roles", () => {
  // In the last list the levels are 5 and 50, and the higher one counts.
  expect([[], null, ['owner', 'toString'], ['restricted', 'mod']].map(roleLevel)).toEqual([
    0, 0, 0, 50,
  ])
})

test.each([
  [undefined, 'actor_not_member'],
  [['member'], 'mbr:invite'],
  [['viewer'], 'no_invite_permission'],
  [['constructor'], 'no_invite_permission'],
])('an invite by a member with roles %j resolves to %s', (roles, answer) => {
  expect(answerOf(resolveInviteRight(roles))).toBe(answer)
})

// Anna always acts on Boris, and the third column says who invited him. Two admins share level
// 100, so 'mbr:remove_any' does not apply between them, but 'mbr:remove_own' accepts an equal
// level if the actor invited the target.
test.each([
  ['mod', 'member', 'anna', 'mbr:remove_own'],
  ['mod', 'member', 'clara', 'not_inviter'],
  ['member', 'mod', 'anna', 'target_not_below'],
  ['admin', 'member', 'clara', 'mbr:remove_any'],
  ['admin', 'admin', 'clara', 'target_not_below'],
  ['admin', 'admin', 'anna', 'mbr:remove_own'],
  ['admin', 'creator', 'anna', 'creator_immutable'],
  ['viewer', 'viewer', 'anna', 'no_remove_permission'],
  [undefined, 'member', 'anna', 'actor_not_member'],
  ['admin', undefined, 'anna', 'target_not_member'],
])(
  'role %s removing role %s (invited by %s) resolves to %s',
  (actor, target, targetInviterDid, answer) => {
    const decision = resolveRemoveRight({
      actorDid: 'anna',
      actorRoles: seat(actor),
      targetDid: 'boris',
      targetRoles: seat(target),
      targetInviterDid,
    })
    expect(answerOf(decision)).toBe(answer)
  },
)

test('nobody can remove themselves, not even the creator', () => {
  // Two refusals fit here, and the check for self-removal comes before the one for creators.
  const creator = { actorDid: 'anna', actorRoles: ['creator'], targetDid: 'anna' }
  expect(answerOf(resolveRemoveRight({ ...creator, targetRoles: ['creator'] }))).toBe(
    'self_removal',
  )
})

// The last two columns are the answers for editing and deleting. The deleted flag affects only
// editing, and authorship is checked first, so a deleted message by Boris gives 'not_author'.
test.each([
  ['viewer', 'anna', false, 'no_edit_permission', 'msg:delete_own'],
  ['restricted', 'anna', false, 'msg:edit_own', 'msg:delete_own'],
  ['member', 'anna', true, 'message_deleted', 'msg:delete_own'],
  ['member', 'boris', true, 'not_author', 'no_delete_permission'],
  ['mod', 'boris', false, 'not_author', 'msg:delete_any'],
  [undefined, 'anna', false, 'actor_not_member', 'actor_not_member'],
])(
  'edit and delete rights of anna as %s on a message by %s (deleted: %s)',
  (role, authorDid, deleted, edit, removal) => {
    const facts = { actorDid: 'anna', actorRoles: seat(role), authorDid }
    expect(answerOf(resolveEditRight({ ...facts, deleted }))).toBe(edit)
    expect(answerOf(resolveDeleteRight(facts))).toBe(removal)
  },
)

// A channel accepts its creator without a seat, and others only with an active seat of at least
// admin level. A direct chat compares the sender with the two participants and ignores seats. A
// group looks at the seat alone, so even its creator is refused without one.
test.each([
  ['channel', { senderDid: 'anna', creatorDid: 'anna' }, true],
  ['channel', { senderDid: 'b', creatorDid: 'a', hasActiveSeat: true, seatRoles: ['admin'] }, true],
  ['channel', { senderDid: 'b', creatorDid: 'a', hasActiveSeat: true, seatRoles: ['mod'] }, false],
  ['channel', { senderDid: 'b', creatorDid: 'a', seatRoles: ['admin'] }, false],
  ['channel', {}, false],
  ['direct', { senderDid: 'b', creatorDid: 'a', targetDid: 'b' }, true],
  ['direct', { senderDid: 'c', creatorDid: 'a', targetDid: 'b', hasActiveSeat: true }, false],
  ['direct', { creatorDid: 'a' }, false],
  ['group', { senderDid: 'b', hasActiveSeat: true }, true],
  ['group', { senderDid: 'a', creatorDid: 'a' }, false],
  ['toString', { senderDid: 'a', creatorDid: 'a', hasActiveSeat: true }, false],
])('mayPublishDurable in a %s chat with %j is %s', (form, facts, may) => {
  expect(mayPublishDurable(form, facts)).toBe(may)
})

/**
 * Words missing at the end become undefined: 'group basic' leaves both im and td undeclared.
 */
const fields = (text: string): ClassFields => {
  const [ct, em, im, td] = text.split(' ')
  return { ct, em, im, td }
}
const reasonOf = (result: ReturnType<typeof parseGenesisClass>) =>
  result.ok ? 'ok' : result.reason

// Each rejected row gets past the checks before the one it names. 'group none open' fails because
// groups do not allow 'none', while 'group enhanced open' is an allowed pair whose invite mode
// does not fit.
test.each([
  ['direct enhanced closed boris', 'ok'],
  ['group basic open', 'ok'],
  ['group basic closed', 'ok'],
  ['group enhanced closed', 'ok'],
  ['channel none open', 'ok'],
  ['channel basic closed', 'ok'],
  ['channel enhanced closed', 'ok'],
  ['', 'ct_missing'],
  ['constructor none open', 'ct_unknown'],
  ['group', 'em_missing'],
  ['group weak open', 'em_unknown'],
  ['group basic', 'im_missing'],
  ['group basic ajar', 'im_unknown'],
  ['group none open', 'combination_forbidden'],
  ['direct basic closed boris', 'combination_forbidden'],
  ['channel none closed', 'im_conflicts_class'],
  ['group enhanced open', 'im_conflicts_class'],
  ['direct enhanced closed', 'td_missing'],
  ['group basic open boris', 'td_forbidden'],
])('parsing the chat class "%s" gives %s', (text, reason) => {
  expect(reasonOf(parseGenesisClass(fields(text)))).toBe(reason)
})

test('a class declaration can only fill in fields that the genesis left out', () => {
  const whole = fields('group basic open')
  const part = { ct: 'group' }
  const rest = { em: 'basic', im: 'open' }
  const check = (genesis: ClassFields, declaration: ClassFields) =>
    reasonOf(checkClassDeclaration(genesis, declaration))

  expect(check(part, { ct: '', em: null })).toBe('declaration_empty')
  // A genesis that is already complete refuses a declaration before any fields are compared.
  expect(check(whole, whole)).toBe('class_immutable')
  // Repeating ct is refused even though the value is the same as in the genesis.
  expect(check(part, whole)).toBe('class_field_declared')
  // The merged class is still incomplete, so the reason comes from the parser.
  expect(check(part, { em: 'basic' })).toBe('im_missing')
  // The two declarations differ only in a null td, which counts as undeclared, so they are
  // duplicates and not a conflict.
  expect(resolveChatClass(part, [rest, { ...rest, td: null }])).toEqual({
    ok: true,
    declaration: { form: 'group', encryption: 'basic', invite: 'open' },
  })
  // Each of these declarations would be valid alone; they fail because they disagree on im.
  expect(reasonOf(resolveChatClass(part, [rest, { em: 'basic', im: 'closed' }]))).toBe(
    'declaration_conflict',
  )
})
