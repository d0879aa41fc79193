import { shallowReactive, shallowRef } from 'vue'

const chat = shallowRef('')
const ids = shallowReactive(new Set<string>())

/** Changes only the ids that differ, so that the other rows are not rendered again. */
function setRange(chatId: string, messageIds: readonly string[]): void {
  const wanted = new Set(messageIds)
  for (const id of ids) if (!wanted.has(id)) ids.delete(id)
  for (const id of wanted) ids.add(id)
  chat.value = ids.size ? chatId : ''
}

const idsIn = (chatId: string): string[] => (chatId === chat.value ? [...ids] : [])

function start(chatId: string, messageId: string): void {
  setRange(chatId, [...idsIn(chatId), messageId])
}

function deselect(chatId: string, messageIds: readonly string[]): void {
  if (chatId !== chat.value) return
  for (const id of messageIds) ids.delete(id)
  if (!ids.size) chat.value = ''
}

/** The messages that the user has selected. There is one selection per page, within one chat. */
export const MessageSelection = {
  /** The chat of the selected messages, or an empty string if nothing is selected. */
  get chatId(): string {
    return chat.value
  },
  get active(): boolean {
    return chat.value !== ''
  },
  get count(): number {
    return ids.size
  },
  isActiveFor: (chatId: string): boolean => chatId !== '' && chatId === chat.value,
  isSelected: (messageId: string): boolean => ids.has(messageId),
  /** Returns a chat's selected message ids, including those that are no longer loaded. */
  idsIn,
  /** Returns the selected messages of a list, in the list's order. */
  pick: <Row extends { id: string }>(messages: readonly Row[]): Row[] =>
    messages.filter(({ id }) => ids.has(id)),

  /** Selects a message, and drops a selection in another chat. */
  start,
  deselect,
  toggle(chatId: string, messageId: string): void {
    if (chatId === chat.value && ids.has(messageId)) deselect(chatId, [messageId])
    else start(chatId, messageId)
  },
  setRange,
  clear: (): void => setRange('', []),
}
