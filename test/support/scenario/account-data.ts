/*
 * Supplies the random steps that players with an account take on their settings, contacts,
 * folders, pins, read position, name and account file, and reads the resulting state back for
 * comparison. Each step draws its choices from the round's dice and hands a description and an
 * action to `act`, which passes them to the round under the player's name. New values carry the
 * length of the story, which helps to trace a wrong value back to its step.
 */
import type { OpenedAccountFile } from '@/account/file/open-account-file'
import type { AccountDevice } from '../chat/account-device'
import type { Operation, Operations } from './operations'
import type { Player } from './player'
import type { Round } from './round'

const PEOPLE = ['olga', 'pavel', 'rita'].map((name) => ({
  avatarDid: `did:kiv:${name}`,
  currentName: name,
}))

type AccountOperation = (
  round: Round,
  device: AccountDevice,
  act: (what: string, action: () => Promise<unknown>) => Promise<unknown>,
) => unknown

/** Limits an operation to players with several devices. */
function onAccount(operation: AccountOperation): Operation {
  // Returns `undefined` without acting when the player has no account or is not open, so the
  // operations below can rely on a device.
  return (round, player) => {
    const { account } = player
    if (!account || !player.isOpen) return undefined
    return operation(round, account, (what, action) => round.act(player, what, action))
  }
}

const owner = ({ client }: AccountDevice) => client.avatar.id

const changeSetting: AccountOperation = ({ dice, story }, device, act) => {
  const key = dice.pick(['composerFormat', 'ringtone'] as const)
  // A throw of 0, one in five, passes `undefined` instead of a value. Otherwise a story of length
  // 12 gives `v12`.
  const value = dice.between(0, 4) ? `v${story.length}` : undefined
  return act(`sets ${key} to ${value}`, () => device.changeSettings({ [key]: value }))
}

const editContact: AccountOperation = ({ dice, story }, device, act) => {
  const person = dice.pick(PEOPLE)!
  const field = dice.pick(['nickname', 'note'] as const)
  const text = `n${story.length}`
  return act(`gives ${person.currentName} the ${field} ${text}`, async () => {
    // Adding comes first, because nothing guarantees that an earlier step has already added this
    // person.
    await device.contacts.addToContacts(owner(device), person)
    await device.contacts.updateContact(owner(device), person.avatarDid, { [field]: text })
  })
}

const removeContact: AccountOperation = ({ dice }, device, act) => {
  const { avatarDid, currentName } = dice.pick(PEOPLE)!
  return act(`removes the contact ${currentName}`, () =>
    device.contacts.removeFromContacts(owner(device), avatarDid),
  )
}

const editFolder: AccountOperation = async ({ dice, story }, { client, folders }, act) => {
  const own = await client.db.chatFolders.filter(({ isSystem }) => !isSystem).toArray()
  // Sorting by `order` makes the pick depend on the folders' places and not on the order in which
  // the table returns them. Without any folder of the user's own, the pick is `undefined` and one
  // is created.
  const folder = dice.pick(own.sort((a, b) => a.order - b.order))
  const name = `f${story.length}`
  if (!folder) return act(`makes the folder ${name}`, () => folders.createFolder({ name }))
  // One throw in four deletes the folder; the others rename it.
  if (!dice.between(0, 3))
    return act(`deletes the folder ${folder.name}`, () => folders.deleteFolder(folder.id))
  return act(`calls the folder ${folder.name} ${name}`, () =>
    folders.updateFolder(folder.id, { name }),
  )
}

const pinChat: AccountOperation = ({ chat, dice }, device, act) => {
  // The choice ignores the present state, so a chat may be pinned twice in a row.
  const pinned = dice.pick([true, false])
  return act(pinned ? 'pins the chat' : 'unpins the chat', () =>
    device.command('chat.pin', { chat, pinned }),
  )
}

/** Reads the chat and turns to another one, which tells the other devices at once. */
const readChat: AccountOperation = ({ chat }, { client: { service } }, act) =>
  act('reads the chat', async () => {
    await service.markChatAsRead(chat)
    await service.state.readPosition.sendAndClear(chat)
  })

const renameSelf: AccountOperation = ({ story }, device, act) => {
  const name = `${device.client.avatar.name} ${story.length}`
  return act(`is called ${name} now`, () => device.command('profile.name', { name }))
}

/**
 * Holds one file per round, shared by all who act in it. The weak keys let a finished round be
 * collected together with its file.
 */
const oldFiles = new WeakMap<Round, OpenedAccountFile>()

/** The first time, only saves the file. */
const mergeOldFile: AccountOperation = (round, device, act) => {
  // The file stays in the map after a merge, so any later step may merge the same old state again,
  // over newer changes.
  const file = oldFiles.get(round)
  if (file) return act('merges an old account file', () => device.importFile(file))
  return act('saves the account file', async () => {
    // The entry is set only once the export has succeeded; after a failure the next step tries to
    // save again.
    oldFiles.set(round, await device.exportFile())
  })
}

/** What the devices of one account do with what belongs to the account. */
export const ACCOUNT_DATA: Operations = [
  [4, onAccount(changeSetting)],
  [4, onAccount(editContact)],
  [1, onAccount(removeContact)],
  [3, onAccount(editFolder)],
  [2, onAccount(pinChat)],
  [3, onAccount(readChat)],
  [2, onAccount(renameSelf)],
  [1, onAccount(mergeOldFile)],
]

/** Reads what the devices of one account must agree on. */
export async function accountDataOf({ account }: Player, chat: string) {
  // Players without an account yield `undefined`, which the comparison of devices leaves out.
  if (!account) return undefined
  const { client, contacts } = account
  const [identity, people, folders, pinned, readMark, { composerFormat, ringtone }] =
    await Promise.all([
      client.db.avatars.get(client.avatar.id),
      contacts.forceReload(owner(account)),
      client.db.chatFolders.toArray(),
      account.values('pinned'),
      client.service.state.readCursors.loadCursor(chat),
      account.settings(),
    ])
  // Lists are sorted, so devices that hold the same entries in a different order still agree. Of
  // the settings, only the two that the steps above change are compared, and a folder counts by id
  // and name, not by its place. The avatar row must exist, or reading its name throws.
  return {
    name: identity!.name,
    people: people
      .map(({ avatarDid, nickname, note }) => `${avatarDid} ${nickname} ${note}`)
      .sort(),
    folders: folders.flatMap(({ id, isSystem, name }) => (isSystem ? [] : `${id} ${name}`)).sort(),
    pinned: pinned.map(({ key }) => key).sort(),
    readAt: readMark?.lastReadTs,
    settings: { composerFormat, ringtone },
    hotKey: await client.service.keys.hotKeys.publicKey(client.avatar.id),
  }
}
