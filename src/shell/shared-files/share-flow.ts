import { until } from '@vueuse/core'
import { computed, readonly, shallowRef } from 'vue'
import { isAccountFileName, isAccountFileText } from '@/account/file/account-file-names'
import { identityPending, ownIdentities } from '@/account/current-user'
import { initialize as readIdentities } from '@/account/identity/identities'
import { logError } from '@/base/errors'
import type { ChatRow } from '@/client/contract/types'
import { pickedFromPath } from '@/files/describe/picked-file'
import { translate } from '@/locales'
import { escapeHtml } from '@/text/escape-html'
import { listNames } from '@/text/list-names'
import { useChatStore } from '@/stores/chat'
import { sendFilesAwaitingOutcome } from '@/stores/chat/file-sending'
import { mayPostIn } from '@/stores/chat/use-own-standing'
import { confirmDialog } from '../dialogs/dialog-queue'
import { showOutcome } from '../dialogs/toast'
import { whileSendingFiles } from '../files-in-flight'
import { navigate } from '../navigation'
import { unlockAnswered } from '../unlock-prompt'
import { readSharedFile, releaseSharedFile, type SharedFile } from './native-shared-files'

/** The largest file that is read to find out whether it is an account file. */
const MAX_UNNAMED_BYTES = 8 * 1024 * 1024
/** The same for one whose name says so. Reading a video under such a name would end the app. */
const MAX_NAMED_BYTES = 256 * 1024 * 1024

/** The files that wait for the user to choose a chat. */
const pending = shallowRef<readonly SharedFile[]>([])
const isPickerOpen = shallowRef(false)

export const sharedFilesPickerOpen = readonly(isPickerOpen)

const chatsToSendTo = () => useChatStore().chats.filter(mayPostIn)

/** Copied when the picker opens, so that a new message cannot move a chat under the user's finger. */
const chatsOffered = shallowRef<readonly ChatRow[]>([])
export const sharedFilesPickerChats = computed(() => chatsOffered.value)

export type SharedFilesDecision =
  | { kind: 'nothing' | 'import' | 'ask-import-or-send' | 'pick-chat' }
  | { kind: 'error'; reason: 'no-chats' | 'no-avatar' }

export function decideOnSharedFiles(facts: {
  files: number
  isAccountFile: boolean
  identities: number
  chats: number
}): SharedFilesDecision {
  if (!facts.files) return { kind: 'nothing' }
  if (facts.isAccountFile) return { kind: facts.chats ? 'ask-import-or-send' : 'import' }
  if (!facts.identities) return { kind: 'error', reason: 'no-avatar' }
  return facts.chats ? { kind: 'pick-chat' } : { kind: 'error', reason: 'no-chats' }
}

/** Imports or sends files that another app has shared, after asking the user what they want. */
export async function handleSharedFiles(files: readonly SharedFile[]): Promise<void> {
  // The app may have been started by the share, so the account may not have been read yet. A local node
  // names its identity later still, or only once the user has unlocked it.
  await readIdentities()
  await until(identityPending).toBe(false)
  const identities = ownIdentities().length
  if (identities) await useChatStore().chatsReady
  const decision = decideOnSharedFiles({
    files: files.length,
    isAccountFile: await isAccountFile(files),
    identities,
    chats: chatsToSendTo().length,
  })
  switch (decision.kind) {
    case 'nothing':
      return
    case 'error': {
      const key = decision.reason === 'no-avatar' ? 'share.no_avatar' : 'share.no_chats'
      showOutcome('danger', translate(key))
      return releaseAll(files)
    }
    case 'import':
      return importShared(files[0]!)
    case 'ask-import-or-send':
      return askAboutAccountFile(files[0]!)
    case 'pick-chat':
      return openPicker(files)
  }
}

async function isAccountFile([file, another]: readonly SharedFile[]): Promise<boolean> {
  if (!file || another) return false
  if (file.size > (isAccountFileName(file.name) ? MAX_NAMED_BYTES : MAX_UNNAMED_BYTES)) return false
  try {
    return isAccountFileText(await (await readSharedFile(file)).text())
  } catch (error) {
    console.warn('[SharedFiles] Not read, so not an account file:', error)
    return false
  }
}

async function askAboutAccountFile(file: SharedFile): Promise<void> {
  const { role } = await confirmDialog.present({
    title: translate('share.account_file.header'),
    // The message may contain markup, and the name comes from another app.
    message: translate('share.account_file.message', { name: escapeHtml(file.name) }),
    buttons: [
      { text: translate('share.account_file.import'), role: 'import' },
      { text: translate('share.account_file.send'), role: 'send', isQuiet: true },
      { text: translate('common.cancel'), role: 'cancel' },
    ],
    verticalButtons: true,
    outlivesScreen: true,
    testId: 'shared-file-question',
  })
  if (role === 'import') await importShared(file)
  else if (role === 'send') await openPicker([file])
  else await releaseSharedFile(file)
}

async function importShared(file: SharedFile): Promise<void> {
  try {
    const text = await (await readSharedFile(file)).text()
    const { runAccountImport } = await import('../account/run-account-import')
    await runAccountImport(text, 'intent')
  } catch (error) {
    console.error('[SharedFiles]', error)
    const message = translate('profile.backup.read_failed')
    showOutcome('danger', message)
  } finally {
    await releaseSharedFile(file)
  }
}

// ── Choosing a chat ──

/** A second share replaces the files that still wait for a chat. */
async function openPicker(files: readonly SharedFile[]): Promise<void> {
  // Nothing can be sent before, and the picker would lie above the question.
  await unlockAnswered.when()
  const replaced = pending.value
  pending.value = files
  chatsOffered.value = chatsToSendTo()
  isPickerOpen.value = true
  await releaseAll(replaced)
}

function takePending(): readonly SharedFile[] {
  const files = pending.value
  pending.value = []
  isPickerOpen.value = false
  return files
}

export const cancelSharedFiles = (): Promise<void> => releaseAll(takePending())

/** Sends each waiting file as a message of its own, and reports once all have left or failed. */
export async function sendSharedFilesTo(chatId: string): Promise<void> {
  const chat = chatsOffered.value.find(({ id }) => id === chatId)?.title || chatId
  const files = takePending()
  if (!files.length) return
  await navigate({ type: 'open-chat', chat: chatId, from: 'share' }).catch(
    logError('[SharedFiles] The chat did not open:'),
  )
  const store = useChatStore()
  const failed: string[] = []
  for (const [index, file] of files.entries()) {
    const unsent = files.slice(index).map(({ name }) => name)
    try {
      await whileSendingFiles(chatId, unsent, (onTaken) =>
        sendFilesAwaitingOutcome(store.facade, chatId, async () => {
          const answer = await store.sendFilesTo(chatId, [pickedFromPath(file)])
          if (answer.ok) onTaken(unsent.slice(1))
          return answer
        }),
      )
    } catch (error) {
      console.error(`[SharedFiles] ${file.name}:`, error)
      failed.push(file.name)
    }
    await releaseSharedFile(file)
  }
  if (failed.length)
    return showOutcome('danger', translate('share.send_failed', { files: listNames(failed) }))
  // During an outage the files have reached nobody yet. Their messages show that they are waiting.
  await until(() => store.isConnected && !store.isOutOfReach(chatId)).toBe(true)
  showOutcome('success', translate('share.sent', { count: files.length, chat }))
}

async function releaseAll(files: readonly SharedFile[]): Promise<void> {
  for (const file of files) await releaseSharedFile(file)
}
