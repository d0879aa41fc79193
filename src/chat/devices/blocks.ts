import { stripKeyPrefix, type PersonalRecordStore } from '@/collections/personal/record-store'
import { hasNonEmptyStrings, isRecord } from '@/protocol/encoding'

/** The name of the account collection that lists blocked chats and users. */
export const BLOCKED = 'blocked'

const CHAT = 'chat:'
const PERSON = 'did:'

export const blockKey = (chatId: string): string => CHAT + chatId
export const personBlockKey = (did: string): string => PERSON + did

export const chatOfBlockKey = (key: string): string | undefined => stripKeyPrefix(CHAT, key)
export const personOfBlockKey = (key: string): string | undefined => stripKeyPrefix(PERSON, key)

/** Blocks or unblocks a chat. Since blocking erases the chat, its name is kept in the list. */
export const setBlocked = (
  access: PersonalRecordStore,
  chatId: string,
  on: boolean,
  name?: string,
): Promise<void> => setBlock(access, blockKey(chatId), { y: 'chat', i: chatId }, on, name)

export async function setPersonBlocked(
  access: PersonalRecordStore,
  did: string,
  on: boolean,
): Promise<void> {
  if (!did) throw new Error('блок человека: не назван DID')
  await setBlock(access, personBlockKey(did), { y: 'account', i: did }, on)
}

async function setBlock(
  access: PersonalRecordStore,
  key: string,
  subject: { y: string; i: string },
  on: boolean,
  name?: string,
): Promise<void> {
  const { chat, owner } = await access.where()
  if (Boolean(await access.value(chat, owner, key)) === on) return
  // An empty body removes the value.
  const body = on ? { t: subject, s: { t: access.nowMicros(), ...(name && { n: name }) } } : {}
  await access.write(chat, { owner, name: BLOCKED, key, body })
}

export const isChatBlockedIn = async (
  access: PersonalRecordStore,
  chatId: string,
): Promise<boolean> => chatId !== '' && holds(access, blockKey(chatId))

export const isPersonBlockedIn = async (
  access: PersonalRecordStore,
  did: string,
): Promise<boolean> => did !== '' && holds(access, personBlockKey(did))

async function holds(access: PersonalRecordStore, key: string): Promise<boolean> {
  const { chat, owner } = await access.where()
  return Boolean(await access.value(chat, owner, key))
}

/** An entry of the block list. `state.t` is the time of blocking, in microseconds. */
export interface BlockValue {
  key: string
  state: unknown
}

/** Maps each blocked chat's id to the time it was blocked. */
export const blockedByChat = (values: readonly BlockValue[]): Map<string, number> =>
  blockTimes(values, chatOfBlockKey)

/** Returns the name that a blocked chat had, if the entry tells it. */
export const nameInBlock = (values: readonly BlockValue[], chatId: string): string | undefined => {
  const state = values.find(({ key }) => key === blockKey(chatId))?.state
  return hasNonEmptyStrings(state, ['n']) ? state.n : undefined
}

/** Maps each blocked user's DID to the time they were blocked. */
export const blockedByPerson = (values: readonly BlockValue[]): Map<string, number> =>
  blockTimes(values, personOfBlockKey)

function blockTimes(
  values: readonly BlockValue[],
  idIn: (key: string) => string | undefined,
): Map<string, number> {
  const times = new Map<string, number>()
  for (const { key, state } of values) {
    const id = idIn(key)
    const at = isRecord(state) ? state.t : undefined
    if (id && typeof at === 'number') times.set(id, at)
  }
  return times
}
