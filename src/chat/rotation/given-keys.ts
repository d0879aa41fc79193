import { type ChatKeyRecord, GIVEN_ON_REQUEST, UNANNOUNCED } from '@/keys/epochs/chat-key-records'
import { parseTransport } from '@/protocol/events/envelope'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { storedEventOf } from '../membership/membership-storage'

// A member who missed a key rotation requests the new key from others. Nothing in the answer proves where the
// key comes from, and any member can send one unasked. The others could not read what we write under a made-up
// key, but its maker could, even after a removal. So a given key only decrypts at first. It encrypts once its
// epoch has been announced by a rotation event, under a key that we had or that was itself announced.

type GivenKeysContext = Pick<ChatContext, 'db' | 'keys'>

/** The version of a chat's first epoch, which no rotation event announces. */
const FIRST_VERSION = 1

/** Returns, by the id of each given key, the members whose rotations lead to it. */
export async function findAnnouncers(
  { db, keys }: GivenKeysContext,
  chatId: string,
): Promise<ReadonlyMap<string, readonly string[]>> {
  const chain = await keys.chatKeys.getChatKeyChain(chatId)
  const given = chain.filter(isGiven)
  const announcers = new Map(given.map(({ id }): [string, string[]] => [id, []]))
  if (!given.length) return announcers

  /** Whether we have another key of the epoch that nobody can have made up. */
  const isSurplus = ({ keyType, version }: ChatKeyRecord) =>
    chain.some((key) => !isGiven(key) && key.keyType === keyType && key.version === version)
  const candidates = given.filter((key) => !isSurplus(key))
  const announce = (version: number, did: string) => {
    for (const key of candidates) if (key.version === version) announcers.get(key.id)!.push(did)
  }

  const rotations: { version: number; did: string; sealed: string }[] = []
  for (const { envelope } of await db.eventsOfTypes(chatId, ['CK'])) {
    const event = await storedEventOf(chatId, envelope, keys.chatKeys)
    const sealed = parseTransport(envelope)?.e
    if (event && sealed) rotations.push({ version: Number(event.nv), did: event.S, sealed })
  }
  // Nobody announces the first epoch.
  announce(FIRST_VERSION, '')
  for (const { version, did, sealed } of rotations.sort((a, b) => a.version - b.version)) {
    const opener = await keys.envelopes.epochThatOpens(chatId, sealed)
    if (opener && announcers.get(opener.id)?.length !== 0) announce(version, did)
  }
  return announcers
}

/** Lets given keys encrypt that have been announced since they came. Returns whether there were any. */
export async function acceptAnnouncedKeys(
  context: GivenKeysContext,
  chatId: string,
): Promise<boolean> {
  const chain = await context.keys.chatKeys.getChatKeyChain(chatId)
  return chain.some(({ reason }) => reason === UNANNOUNCED) && reviewGivenKeys(context, chatId)
}

/**
 * Decides anew which given keys may encrypt: those announced by a member who has not been removed since.
 * Returns whether there are new ones.
 */
export async function reviewGivenKeys(context: GivenKeysContext, chatId: string): Promise<boolean> {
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
  return changed.some(({ reason }) => reason === GIVEN_ON_REQUEST)
}

const isGiven = ({ reason }: ChatKeyRecord): boolean =>
  reason === GIVEN_ON_REQUEST || reason === UNANNOUNCED
