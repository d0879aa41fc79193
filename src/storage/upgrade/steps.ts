/*
 * Rewrites stored rows to fit newer schemas, one function per version. upgradeOldDatabase looks
 * the functions up by version number and hands them to Dexie, which runs them in ascending order.
 * Row-by-row steps go through changeRows, while others read rows, build new ones and put them.
 * Some lean on earlier steps: version 36 reads what 34 copied, and 64 finishes what 57 left.
 * UPGRADE_STEPS names functions declared further down, which works because function declarations
 * are hoisted; a const arrow listed there would throw on import.
 */
import type { Transaction } from 'dexie'
import { isBuddyGrantMessage } from '@/protocol/contact/knock-messages'
import { computeChunkId, MUTE_FOREVER } from '@/protocol/time'
import type { MessageView, StreamType } from '@/protocol/types'
import { DEFAULT_AUTO_DOWNLOAD, DEFAULT_STORAGE_LIMITS } from '../settings/registry'
import { storagePorts } from '../ports'
import type { ChunkChatsRow, FileMetadataRow, LooseChunksRow } from '../schema'
import { orderKeyOrReceived, sanitizedOrderKey } from '../db/row-rules'

/** A row in the shape of some older schema version. */
type OldRow = Record<string, unknown>

/**
 * The data migration for each schema version. Steps write only the rows they change, to keep large
 * upgrades fast. They all run in one transaction, so a failure leaves the database untouched.
 */
export const UPGRADE_STEPS: ReadonlyMap<number, (upgrade: Transaction) => Promise<unknown>> =
  new Map([
    [2, nameSendersByAvatar],
    [7, turnMessagesIntoEvents],
    [16, putEventsIntoDays],
    [18, splitChatKeys],
    [21, addDownloadSettings],
    [27, addSystemFolders],
    [28, addHoursToDays],
    [34, copyThemesByKey],
    [36, bringThemesBack],
    [38, muteSeatsInsteadOfChats],
    [49, namePartsOwner],
    [50, recordDepartures],
    [54, markKeeperGrants],
    [57, placeMessages],
    [58, nameRemovedMember],
    [61, flagUnfinishedRows],
    [62, dateEvents],
    [64, placeRemainingMessages],
    [66, recordChunkChats],
    [67, moveLooseChunks],
  ])

/**
 * Calls `change` on every row and saves it, unless `change` returns false. Returns the number of
 * rows saved.
 */
async function changeRows(
  upgrade: Transaction,
  table: string,
  change: (row: OldRow) => false | void,
): Promise<number> {
  let changed = 0
  await upgrade
    .table<OldRow>(table)
    .toCollection()
    .modify((row) => {
      const unchanged = change(row)
      // Dexie skips the write when the callback returns false, so exactly that value counts as
      // unchanged. A callback that returns nothing counts as a change.
      if (unchanged !== false) changed++
      return unchanged
    })
  return changed
}

/**
 * An invalid Date is still an instance of Date, but its time is NaN, which would spread into chunk
 * ids and order keys.
 */
const isDate = (value: unknown): value is Date =>
  value instanceof Date && !Number.isNaN(value.getTime())

async function nameSendersByAvatar(upgrade: Transaction): Promise<void> {
  console.log('Migrating from version 1 to version 2...')
  await changeRows(upgrade, 'messages', (row) => {
    // A row with neither an avatar nor a user id counts as named, because there is nothing to
    // build a sender from. A row with user id u1 and no avatar gets legacy-u1.
    const named = Boolean(row.senderAvatarId) || !row.userId
    if (named && row.status && row.encryptionLevel) return false
    if (!named) row.senderAvatarId = `legacy-${String(row.userId)}`
    row.status ??= 'delivered'
    row.encryptionLevel ??= 'none'
  })
  await changeRows(upgrade, 'chats', (row) => {
    if ('participantAvatarId' in row && 'createdBy' in row) return false
    row.participantAvatarId ??= null
    row.createdBy ??= null
  })
  console.log('Migration to version 2 completed')
}

async function turnMessagesIntoEvents(upgrade: Transaction): Promise<void> {
  console.log('Migrating from version 6 to version 7: Adding Event Sourcing...')
  const messages = await upgrade.table<OldRow>('messages').toArray()
  messages.sort((a, b) => Number(a.createdAt) - Number(b.createdAt))
  const events = messages.flatMap((message) => {
    const { id, chatId, createdAt, senderAvatarId, status } = message
    const event = (name: string, type: string, payload: unknown) => ({
      id: `evt-migrated-${name}`,
      type,
      aggregateId: chatId,
      aggregateType: 'chat',
      wallClockTime: createdAt,
      actorId: senderAvatarId,
      payload,
      version: 1,
    })
    const created = event(String(id), 'MESSAGE_CREATED', message)
    // A message yields one or two events. A sent message followed by a pending one gives three
    // events, numbered 1, 2 and 3 in order of creation time.
    if (status !== 'sent' && status !== 'delivered') return [created]
    return [created, event(`sent-${String(id)}`, 'MESSAGE_SENT', { messageId: id })]
  })
  const numbered = events.map((event, at) => ({ ...event, timestamp: at + 1 }))
  await upgrade.table('eventLog').bulkPut(numbered)
  console.log(`Migration to version 7 completed: ${numbered.length} events created`)
}

async function putEventsIntoDays(upgrade: Transaction): Promise<void> {
  console.log('Migrating to version 16: Unified Chunks Architecture...')
  const count = await changeRows(upgrade, 'rawEvents', (row) => {
    const { chatId, streamType, wallClockTime } = row
    if (row.chunkId || !streamType || !isDate(wallClockTime)) return false
    row.chunkId = computeChunkId(chatId as string, streamType as StreamType, wallClockTime)
  })
  console.log(`Migration to version 16 completed: ${count} events put into chunks`)
}

async function splitChatKeys(upgrade: Transaction): Promise<void> {
  const keys = upgrade.table<OldRow, string>('chatKeys')
  // Holds the ids in the table plus the copies made below, so that neither a stored key nor an
  // earlier copy is overwritten.
  const taken = new Set(await keys.toCollection().primaryKeys())
  const whole = await keys.filter((row) => !row.keyType || row.keyType === 'full').toArray()
  const pairs = whole.flatMap((row) => {
    const id = row.id as string
    // The original keeps its id and becomes the meta key, so the copy needs another. Both a-key-1
    // and a-content-1 lead to a-content-1-dup, the latter through the loop. If both rows exist,
    // the second copy gets a further -dup.
    let copy = id.replace('-key-', '-content-') + (id.includes('-content-') ? '' : '-dup')
    while (taken.has(copy)) copy += '-dup'
    taken.add(copy)
    return [
      { ...row, keyType: 'meta' },
      { ...row, id: copy, keyType: 'content' },
    ]
  })
  await keys.bulkPut(pairs)
  console.log(`Migration v18: ${whole.length} keys split into meta+content pairs`)
}

async function addDownloadSettings(upgrade: Transaction): Promise<void> {
  await changeRows(upgrade, 'localUsers', (row) => {
    const settings = row.settings as OldRow | undefined
    if (!settings || settings.mediaAutoDownload) return false
    // The old on/off choice carries over: false stays false, and a user without one gets true. It
    // comes last in the object below, so it overrides the default's own value.
    const enabled = settings.autoDownloadMedia ?? true
    settings.mediaAutoDownload = { ...structuredClone(DEFAULT_AUTO_DOWNLOAD), enabled }
    settings.storageLimits = { ...DEFAULT_STORAGE_LIMITS }
  })
}

async function addSystemFolders(upgrade: Transaction): Promise<void> {
  const folder = { isSystem: true, includedChatIds: [], excludedChatIds: [] }
  await upgrade.table('chatFolders').bulkPut([
    {
      ...folder,
      id: 'system-sticker-packs',
      name: 'Стикеры',
      icon: '🎭',
      order: 9000,
      systemType: 'sticker-packs',
      conditions: [{ type: 'sticker-pack' }],
    },
    {
      ...folder,
      id: 'system-sync',
      name: 'Синк',
      icon: '🔄',
      order: 9001,
      systemType: 'sync',
      conditions: [{ type: 'system' }],
    },
  ])
  console.log(`[DB v27] Created system folders (sticker-packs, sync) at ${Date.now()}`)
}

async function addHoursToDays(upgrade: Transaction): Promise<void> {
  await changeRows(upgrade, 'chunkCache', (row) => {
    if (row.hours) return false
    Object.assign(row, { hours: {}, dirty: true })
  })
  const count = await upgrade.table('chunkCache').count()
  console.log(`Migration v28: ${count} chunkCache entries upgraded with hours+dirty`)
}

/**
 * IndexedDB cannot change the key path of an existing store. The rows wait in themesTmp with their
 * new key, such as file:ab for the hash ab, until bringThemesBack puts them into themes.
 */
async function copyThemesByKey(upgrade: Transaction): Promise<void> {
  const themes = await upgrade.table<OldRow>('themes').toArray()
  await upgrade.table('themesTmp').bulkPut(
    themes.map((theme) => ({
      ...theme,
      key: `file:${String(theme.hash)}`,
      origin: 'file',
      updatedAt: theme.installedAt,
    })),
  )
}

async function bringThemesBack(upgrade: Transaction): Promise<void> {
  await upgrade.table('themes').bulkPut(await upgrade.table('themesTmp').toArray())
}

async function muteSeatsInsteadOfChats(upgrade: Transaction): Promise<void> {
  const muted: [chatId: string, avatarId: string][] = []
  // Collects the pairs while removing the flag, so the seats can be changed afterwards in one
  // query. Unmuted chats lose the flag too, but yield no pair.
  await changeRows(upgrade, 'chats', (row) => {
    if (!('isMuted' in row)) return false
    const { id, participantAvatarId: avatarId, isMuted } = row
    if (isMuted && typeof avatarId === 'string') muted.push([id as string, avatarId])
    delete row.isMuted
  })
  const seats = await upgrade
    .table('chatIntroductions')
    .where('[chatId+avatarId]')
    .anyOf(muted)
    .modify({ mutedUntil: MUTE_FOREVER })
  const chats = await upgrade.table('chats').count()
  console.log(`[DB v38] Мьют перенесён в участников: ${seats} из ${chats} чатов`)
}

async function namePartsOwner(upgrade: Transaction): Promise<void> {
  const moved = await changeRows(upgrade, 'fileMetadata', (row) => {
    if (!row.coverOf) return false
    row.partOf = row.coverOf
    delete row.coverOf
  })
  const files = await upgrade.table('fileMetadata').count()
  console.log(`[DB v49] Владелец части переехал в partOf: ${moved} из ${files} файлов`)
}

async function recordDepartures(upgrade: Transaction): Promise<void> {
  const left = await changeRows(upgrade, 'chats', (row) => {
    if (!row.leftAt) return false
    row.participation = { state: 'departed', since: Number(row.leftAt) }
    delete row.leftAt
  })
  console.log(`[DB v50] Покинутые чаты переведены на запись участия: ${left}`)
}

const isGrant = (text: unknown): boolean => typeof text === 'string' && isBuddyGrantMessage(text)

async function markKeeperGrants(upgrade: Transaction): Promise<void> {
  await upgrade
    .table<OldRow>('messagesView')
    .where('type')
    .equals('text')
    .modify((row) => {
      if (!isGrant(row.content)) return false
      // Grants are not searchable, so clear their terms.
      Object.assign(row, { type: 'buddy_grant', terms: [] })
    })
  const text =
    storagePorts.get().text?.('message.preview.buddy_grant') ?? 'Access given to the keeper'
  await changeRows(upgrade, 'chats', (row) => {
    if (!isGrant(row.lastMessagePreview)) return false
    row.lastMessagePreview = text
  })
}

async function placeMessages(upgrade: Transaction): Promise<void> {
  await changeRows(upgrade, 'messagesView', (row) => {
    // A row left without a numeric pos is absent from the [chatId+pos] index, and that absence is
    // how the version 64 step finds it.
    const key = sanitizedOrderKey(row)
    // Rows without a valid time are left for the version 64 step, which uses their logged event's
    // time.
    if (typeof row.pos === 'number' || !Number.isFinite(key)) return false
    row.pos = key
  })
}

async function nameRemovedMember(upgrade: Transaction): Promise<void> {
  await changeRows(upgrade, 'chats', (row) => {
    const debt = row.keyRotationDebt as OldRow | undefined
    // A missing debt or reason becomes the text "undefined", which does not match. From
    // "исключение участника X" the target is X, and the code then replaces the reason text.
    const target = /исключение участника (.+)/.exec(String(debt?.reason))?.[1]
    if (!debt || debt.code || !target) return false
    const { reason: _, ...rest } = debt
    row.keyRotationDebt = { ...rest, code: 'removal', target }
  })
}

async function flagUnfinishedRows(upgrade: Transaction): Promise<void> {
  await changeRows(upgrade, 'rawEvents', flagPending)
  await changeRows(upgrade, 'messagesView', (row) => flag(row, 'sending', row.status === 'pending'))
}

const flagPending = (row: OldRow) => flag(row, 'pending', row.materialized !== true)

/**
 * Sets the field to 1 or removes it, and returns false if nothing had to change. IndexedDB cannot
 * index booleans and leaves rows without the field out of an index, so an index on it holds just
 * the flagged rows.
 */
function flag(row: OldRow, field: string, on: boolean): false | void {
  if (row[field] === (on ? 1 : undefined)) return false
  if (on) row[field] = 1
  else delete row[field]
}

async function dateEvents(upgrade: Transaction): Promise<void> {
  let dated = 0
  await changeRows(upgrade, 'rawEvents', (row) => {
    // The flag is settled first, because a row that keeps its timestamp must still be saved if its
    // flag changed. The early return passes that answer on.
    const unchanged = flagPending(row)
    // Milliseconds become microseconds: a time of 1700000000000 gives 1700000000000000. Without a
    // valid date the value is 0, which the check below treats as nothing to use.
    const shown = isDate(row.wallClockTime) ? row.wallClockTime.getTime() * 1000 : 0
    const { timestamp } = row
    if ((typeof timestamp === 'number' && timestamp > 0) || shown <= 0) return unchanged
    row.timestamp = shown
    dated++
  })
  if (dated)
    console.log(`Migration v62: ${dated} событий без отметки порядка получили её по времени показа`)
}

async function placeRemainingMessages(upgrade: Transaction): Promise<void> {
  const messages = upgrade.table<MessageView, string>('messagesView')
  // A compound index leaves out rows in which either part is missing or not a valid key. If the
  // table holds m1, m2 and m3 but the index lists m1 and m3, the lost one is m2.
  const placed = new Set(await messages.orderBy('[chatId+pos]').primaryKeys())
  const lost = (await messages.toCollection().primaryKeys()).filter((id) => !placed.has(id))
  if (!lost.length) return

  const now = Date.now() * 1000
  // Events are looked up by the messages' own ids. The result has one entry per id in the same
  // order, undefined where there is no event, so the position pairs them below.
  const events = await upgrade.table<OldRow, string>('rawEvents').bulkGet(lost)
  const received = new Map(
    lost.map((id, at) => {
      const time = events[at]?.wallClockTime
      return [id, isDate(time) ? time.getTime() * 1000 : now]
    }),
  )
  console.warn(`[ChatDB] ключ порядка поставлен записям без годного ключа: ${lost.length}`)
  await messages
    .where('id')
    .anyOf(lost)
    .modify((row) => void (row.pos = orderKeyOrReceived(row, received.get(row.id)!)))
}

async function recordChunkChats(upgrade: Transaction): Promise<void> {
  // Turns chunks per file into chats per chunk. If a file in chat A has chunks h1 and h2 and one
  // in chat B has h2, then h1 gets A, and h2 gets A and B. The sets drop duplicates.
  const chatsOf = new Map<string, Set<string>>()
  await upgrade
    .table<FileMetadataRow>('fileMetadata')
    .toCollection()
    .each(({ chatId, chunks, downloadedChunks, isDeleted }) => {
      if (isDeleted || !downloadedChunks) return
      for (const hash of chunks) chatsOf.set(hash, (chatsOf.get(hash) ?? new Set()).add(chatId))
    })
  const rows = Array.from(chatsOf, ([hash, chats]): ChunkChatsRow => ({ hash, chats: [...chats] }))
  await upgrade.table<ChunkChatsRow>('chunkChats').bulkPut(rows)
}

/** The lists of loose chunks were rows of files that belong to no chat. */
async function moveLooseChunks(upgrade: Transaction): Promise<void> {
  const lists = upgrade.table<FileMetadataRow>('fileMetadata').where({ chatId: '' })
  const rows = (await lists.toArray()).map(({ id, chunks }): LooseChunksRow => ({ id, chunks }))
  await upgrade.table<LooseChunksRow>('looseChunks').bulkPut(rows)
  // The variable is a query and not its result, so this runs it again. It must come after the rows
  // were read, or there would be nothing left to copy.
  await lists.delete()
}
