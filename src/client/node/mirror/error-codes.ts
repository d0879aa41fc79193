/*
 * Translates a node's error frame into a refusal in the terms of the client contract. MirrorClient
 * passes the failed answers to its commands through here, so its callers can branch on contract
 * codes alone.
 */
import { asNonEmptyString } from '@/base/values'
import type { Refusal, RefusalCode } from '../../contract/types'
import { givenRecord, type NodeRecord, textOf } from '../readers'

/**
 * The keys are unknown so that a raw code can be looked up unchecked: a missing or unlisted one
 * becomes "internal". The "cancelled" entry also serves the frame that MirrorClient makes itself
 * when a command is withdrawn.
 */
const ERROR_CODES = new Map<unknown, RefusalCode>([
  ['bad_request', 'bad-params'],
  ['sealed', 'sealed'],
  ['bad_password', 'bad-password'],
  ['bad_file', 'bad-file'],
  ['password_required', 'password-required'],
  ['bad_image', 'bad-image'],
  ['not_keeper', 'not-keeper'],
  ['no_management_chat', 'no-management-chat'],
  ['identity_present', 'identity-present'],
  ['unsupported', 'unsupported'],
  ['unknown_command', 'unsupported'],
  ['not_found', 'not-found'],
  ['not_left', 'not-left'],
  ['rule_conflict', 'rule-conflict'],
  ['chat_left', 'chat-left'],
  ['key_rotated', 'key-rotated'],
  ['no_profile', 'no-profile'],
  ['denied', 'denied'],
  ['not_ready', 'not-ready'],
  ['invite_foreign', 'invite-foreign'],
  ['invite_expired', 'invite-expired'],
  ['no_access', 'no-access'],
  ['too_large', 'too-large'],
  ['cancelled', 'cancelled'],
])

/** Turns a node's error frame into the refusal of a command. */
export function refusalOf({ code, message, present }: NodeRecord): Refusal {
  const identity = givenRecord(present)
  return {
    ok: false,
    code: ERROR_CODES.get(code) ?? 'internal',
    message: asNonEmptyString(message) ?? 'Узел отказал без причины',
    ...(identity && { present: { id: textOf(identity.id), name: textOf(identity.name) } }),
  }
}
