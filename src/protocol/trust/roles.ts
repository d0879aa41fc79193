/**
 * Defines the permission codes and the built-in roles that grant them. The Permission type and the
 * complete list are both derived from this object, and the roles are then collected in a map by
 * code, which the authorization rules and the permission checker use for lookups.
 */
export const PROTOCOL_PERMISSIONS = {
  MSG_SEND: 'msg:send',
  MSG_EDIT_OWN: 'msg:edit_own',
  MSG_DELETE_OWN: 'msg:delete_own',
  MSG_DELETE_ANY: 'msg:delete_any',
  MSG_PIN: 'msg:pin',
  MSG_ANNOUNCE: 'msg:announce',
  MBR_INVITE: 'mbr:invite',
  MBR_REMOVE_OWN: 'mbr:remove_own',
  MBR_REMOVE_ANY: 'mbr:remove_any',
  MBR_BAN: 'mbr:ban',
  ROLE_ASSIGN: 'role:assign',
  ROLE_REVOKE: 'role:revoke',
  ROLE_DEFINE: 'role:define',
  ROLE_DELETE: 'role:delete',
  CHAT_EDIT_INFO: 'chat:edit_info',
  CHAT_EDIT_SETTINGS: 'chat:edit_settings',
  CHAT_DELETE: 'chat:delete',
  MEDIA_SEND_IMAGE: 'media:send_image',
  MEDIA_SEND_FILE: 'media:send_file',
  MEDIA_SEND_VOICE: 'media:send_voice',
  REACTION_SEND: 'reaction:send',
} as const

/**
 * Union of the code strings, so a misspelled code in a role's list does not compile.
 */
export type Permission = (typeof PROTOCOL_PERMISSIONS)[keyof typeof PROTOCOL_PERMISSIONS]

export const ALL_PERMISSIONS: readonly Permission[] = Object.values(PROTOCOL_PERMISSIONS)

export interface Role {
  code: string
  name: string
  /** Rank of the role. A member can act on members with a lower level. */
  level: number
  permissions: readonly Permission[]
  builtin: true
  deletable: false
}

const role = (
  code: string,
  name: string,
  level: number,
  permissions: readonly Permission[],
): Role => ({ code, name, level, permissions, builtin: true, deletable: false })

const without = (...left: Permission[]) => ALL_PERMISSIONS.filter((code) => !left.includes(code))

/**
 * Defined by what is left out: a code added to PROTOCOL_PERMISSIONS goes to admins too, unless it
 * is listed here.
 */
const ADMIN = without(
  'msg:announce',
  'mbr:ban',
  'role:define',
  'role:delete',
  'chat:edit_settings',
  'chat:delete',
)
const MEMBER: readonly Permission[] = [
  'msg:send',
  'msg:edit_own',
  'msg:delete_own',
  'mbr:invite',
  'mbr:remove_own',
  'media:send_image',
  'media:send_file',
  'media:send_voice',
  'reaction:send',
]
/**
 * Everything a member has plus two codes. 'mbr:remove_any' is not among them, so moderators can
 * only remove members they invited.
 */
const MODERATOR = ALL_PERMISSIONS.filter(
  (code) => MEMBER.includes(code) || code === 'msg:delete_any' || code === 'msg:pin',
)

/**
 * Being a Map, it finds nothing for inherited object names such as 'toString'. The levels decide
 * who can remove whom, so a change to one of them shifts those results.
 */
export const BUILTIN_ROLES: ReadonlyMap<string, Role> = new Map(
  [
    role('creator', 'Creator', 1000, ALL_PERMISSIONS),
    role('admin', 'Admin', 100, ADMIN),
    role('mod', 'Moderator', 50, MODERATOR),
    role('member', 'Member', 10, MEMBER),
    role('restricted', 'Restricted', 5, [
      'msg:send',
      'msg:edit_own',
      'msg:delete_own',
      'reaction:send',
    ]),
    role('viewer', 'Viewer', 3, ['reaction:send', 'msg:delete_own']),
  ].map((each) => [each.code, each]),
)

/** The role given on joining a group or direct chat, and assumed for a seat that lists no roles. */
export const DEFAULT_MEMBER_ROLE = 'member'
export const DEFAULT_CHANNEL_VIEWER_ROLE = 'viewer'

export const isBuiltinRole = (code: string): boolean => BUILTIN_ROLES.has(code)
