/*
 * Runs the dialogs that create a collection in a chat or add a file or message to one. Both flows
 * ask through `pick`, which turns a dialog into the chosen value or undefined, and undefined ends
 * the flow without a further write. `addToList` can call `createList` midway and then adds to the
 * list that it returns. Errors from the client calls in these flows are shown and do not reach the
 * caller.
 */
import {
  type CollectionListKind,
  type CollectionListRef,
  CollectionsClient,
  type CollectionWriteRight,
} from '@/client/collections-client'
import { translate } from '@/locales'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome } from '@/shell/dialogs/toast'
import { useChatStore } from '@/stores/chat'
import { shownFileName } from '@/text/shown-file-name'
import { showCollectionError } from './collection-error-text'

export interface PickOption<Value extends string = string> {
  value: Value
  text: string
  testid: string
}

const MAX_TITLE_CHARS = 60
const KINDS: readonly CollectionListKind[] = ['playlist', 'selection']
const RIGHTS: readonly CollectionWriteRight[] = ['m', 'a', 'o']

/** The dialogs that create a list in a chat, and add files and messages to one. */
export const useCollectionPicker = () => ({
  lists,
  createList,
  addToList,
  showError,
  showDone,
  pick,
})

/**
 * Makes a client on each call, so the store is looked up when it is needed and not when the module
 * loads.
 */
const lists = (): CollectionsClient => new CollectionsClient(useChatStore().facade)

const showError = showCollectionError

const showDone = (message: string): void => showOutcome('success', message)

/** Lets the user choose one of the options. Returns undefined if they cancel. */
async function pick<Value extends string>(
  header: string,
  options: readonly PickOption<Value>[],
): Promise<Value | undefined> {
  // Each option's value doubles as its button's role, so the returned role identifies the choice.
  // No option may have the value `cancel`, as it could not be told from the cancel button.
  const { role } = await confirmDialog.present({
    title: header,
    verticalButtons: true,
    buttons: [
      ...options.map(({ value, text, testid }) => ({
        text,
        role: value,
        testId: testid,
        isQuiet: true,
      })),
      { text: translate('common.cancel'), role: 'cancel', testId: 'collection-pick-cancel' },
    ],
    testId: 'collection-pick',
  })
  return options.find(({ value }) => value === role)?.value
}

/** Asks for the kind, the title and who may add, and creates the list. */
async function createList(
  chat: string,
  givenKind?: CollectionListKind,
): Promise<CollectionListRef | undefined> {
  const kind =
    givenKind ?? (await pick(translate('collections.create_kind'), KINDS.map(kindOption)))
  if (!kind) return undefined
  const title = await confirmDialog.prompt(translate('collections.create_title'), {
    placeholder: translate(`collections.kind.${kind}`),
  })
  // A blank title ends the creation just as a cancelled prompt does. The placeholder is not used
  // as a title.
  if (!title?.trim()) return undefined
  const w = await pick(translate('collections.who_adds'), rightsIn(chat).map(rightOption))
  if (!w) return undefined
  try {
    return await lists().create(chat, { kind, title: title.trim(), w })
  } catch (error) {
    showError(error)
    return undefined
  }
}

/** In a channel, only authors can add items, so the right "all members" is not offered. */
const rightsIn = (chat: string): readonly CollectionWriteRight[] =>
  useChatStore().rowOf(chat)?.type === 'channel' ? RIGHTS.filter((right) => right !== 'm') : RIGHTS

const kindOption = (value: CollectionListKind) => ({
  value,
  text: translate(`collections.kind.${value}`),
  testid: `collection-kind-${value}`,
})

const rightOption = (value: CollectionWriteRight) => ({
  value,
  text: translate(`collections.right.${value}`),
  testid: `collection-right-${value}`,
})

/** Lets the user choose a list, or create one, and adds a file or else a message to it. */
async function addToList(
  chat: string,
  { file, messageId }: { file?: { fileId: string; mime: string } | undefined; messageId?: string },
): Promise<void> {
  // The file wins if both are given. With neither, the pointer names a message with an empty id.
  const pointer = file ? { y: 'file', i: file.fileId } : { y: 'message', i: messageId ?? '' }
  // Messages and files other than audio fit only a selection: `application/pdf` leaves just that
  // kind, while `audio/ogg` keeps both. Without a file the test gives undefined, which drops
  // `playlist`.
  const kinds = KINDS.filter((kind) => kind === 'selection' || file?.mime.startsWith('audio/'))
  try {
    const known = (await lists().lists(chat)).filter(
      ({ kind, mayWrite }) => mayWrite && kinds.includes(kind),
    )
    // A known list is identified by its index in `known`, and a new one by `new ` and its kind, so
    // the values cannot collide: `1` stands for the second known list, `new playlist` for creating
    // one.
    const chosen = await pick(translate('collections.add_to'), [
      ...known.map(({ name, title, kind }, index) => ({
        value: String(index),
        text: shownFileName(title, MAX_TITLE_CHARS) || translate(`collections.kind.${kind}`),
        testid: `collection-add-${name}`,
      })),
      ...kinds.toReversed().map((kind) => ({
        value: `new ${kind}`,
        text: translate(`collections.new_${kind}`),
        testid: `collection-add-new-${kind}`,
      })),
    ])
    if (chosen === undefined) return
    const newKind = kinds.find((kind) => chosen === `new ${kind}`)
    const list = newKind ? await createList(chat, newKind) : known[Number(chosen)]
    // `createList` returns undefined after a cancelled dialog or after an error that it has
    // already shown, so there is nothing left to report.
    if (!list) return
    await lists().add(chat, list, pointer)
    showDone(translate('collections.added'))
  } catch (error) {
    showError(error)
  }
}
