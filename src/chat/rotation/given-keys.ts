import {
  type ChatKeyRecord,
  GIVEN_ON_REQUEST,
  isGiven,
  readExportedKey,
  storedKeyId,
  UNANNOUNCED,
} from '@/keys/epochs/chat-key-records'
import { TrustLevel } from '@/protocol/codes'
import { parseTransport } from '@/protocol/events/envelope'
import type { ProtocolEvent } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { type LoggedChange, loggedChanges } from './logged-changes'

// A member who missed a key rotation requests the new key from others. Nothing in the answer proves where the
// key comes from, and any member can send one unasked. The others could not read what we write under a made-up
// key, but its maker could, even after a removal. So a given key only decrypts at first. It encrypts once a
// member's rotation event has announced its epoch.
//
// It does not matter under which key that event is encrypted: an earlier rotation may be missing here for good,
// and without the later keys we would go on writing under one that removed members have.

type GivenKeysContext = Pick<ChatContext, 'db' | 'keys' | 'verifier'>
type ReviewContext = GivenKeysContext & Pick<ChatContext, 'membershipChanges'>

/** The version of a chat's first epoch, which no rotation event announces. */
const FIRST_VERSION = 1

/**
 * Returns, by the id of each given key, the members whose rotations announce its epoch. Reads the chat's
 * rotations from the log unless they are given.
 */
export async function findAnnouncers(
  context: GivenKeysContext,
  chatId: string,
  rotations?: readonly LoggedChange[],
): Promise<ReadonlyMap<string, readonly string[]>> {
  const chain = await context.keys.chatKeys.getChatKeyChain(chatId)
  const given = chain.filter(isGiven)
  const announcers = new Map(given.map(({ id }): [string, string[]] => [id, []]))
  if (!given.length) return announcers

  /** Whether we have another key of the epoch that nobody can have made up. */
  const isSurplus = ({ keyType, version }: ChatKeyRecord) =>
    chain.some((key) => !isGiven(key) && key.keyType === keyType && key.version === version)
  const candidates = given.filter((key) => !isSurplus(key))
  const announce = (version: unknown, did: string) => {
    for (const key of candidates) if (key.version === version) announcers.get(key.id)!.push(did)
  }

  // Nobody announces the first epoch.
  announce(FIRST_VERSION, '')
  const versions = new Set<unknown>(candidates.map(({ version }) => version))
  for (const { row, event } of rotations ?? (await loggedChanges(context, chatId, ['CK'])))
    if (versions.has(event.nv) && (await isAuthentic(context, row, event)))
      announce(event.nv, event.S)
  return announcers
}

/** The log also holds events that are still to be verified. Any member can have forged those. */
async function isAuthentic(
  { verifier }: GivenKeysContext,
  { materialized, envelope }: RawEventRow,
  event: ProtocolEvent,
): Promise<boolean> {
  if (materialized) return true
  const transport = parseTransport(envelope)
  return !!transport && (await verifier.verify(event, transport)).level === TrustLevel.VERIFIED
}

/**
 * Lets given keys encrypt whose epoch has been announced since they came, or only those of one epoch. Returns
 * whether there were any.
 */
export async function acceptAnnouncedKeys(
  context: ReviewContext,
  chatId: string,
  epoch?: number,
): Promise<boolean> {
  const chain = await context.keys.chatKeys.getChatKeyChain(chatId)
  const isWaiting = ({ reason, version }: ChatKeyRecord) =>
    reason === UNANNOUNCED && (epoch ?? version) === version
  return chain.some(isWaiting) && reviewGivenKeys(context, chatId)
}

/** Treats a given key like any other once a rotation event has brought the same one. */
export async function confirmGivenKey(
  { keys: { chatKeys } }: Pick<ChatContext, 'keys'>,
  chatId: string,
  keyText: string,
): Promise<void> {
  const { keyType, version, jwk } = readExportedKey(keyText)
  const id = storedKeyId(chatId, keyType, version, jwk)
  const key = (await chatKeys.getChatKeyChain(chatId)).find((each) => each.id === id)
  if (!key || !isGiven(key)) return
  const { reason: _, ...confirmed } = key
  await chatKeys.updateKeys(chatId, [confirmed])
}

/**
 * Decides anew which given keys may encrypt: those announced by a member who has not been removed since.
 * Returns whether there are new ones.
 */
export async function reviewGivenKeys(context: ReviewContext, chatId: string): Promise<boolean> {
  const { chatKeys } = context.keys
  const announcers = await findAnnouncers(context, chatId)
  const isRemoved = async (did: string) =>
    (await anySeatOf(context, chatId, did))?.leftReason === 'removed'
  const changed: ChatKeyRecord[] = []
  for (const key of (await chatKeys.getChatKeyChain(chatId)).filter(isGiven)) {
    const removed = await Promise.all((announcers.get(key.id) ?? []).map(isRemoved))
    const reason = removed.includes(false) ? GIVEN_ON_REQUEST : UNANNOUNCED
    if (reason !== key.reason) changed.push({ ...key, reason })
  }
  if (changed.length) await chatKeys.updateKeys(chatId, changed)
  const hasNew = changed.some(({ reason }) => reason === GIVEN_ON_REQUEST)
  if (hasNew) context.membershipChanges.noteKeyGiven(chatId)
  return hasNew
}
