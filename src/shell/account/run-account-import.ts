import type { ToastOptions } from '@ionic/vue'
import { until } from '@vueuse/core'
import { accountFileDate, isAccountFileText } from '@/account/file/account-file-names'
import type { ImportedAccount, Refusal } from '@/client/contract/types'
import { currentNodeGate } from '@/client/node/current-node'
import { currentLocale, translate } from '@/locales'
import { dateFormat } from '@/locales/dates'
import { type RefusalInfo, refusalWords } from '@/locales/refusal-words'
import { isQuotaError, STORAGE_FULL_CODE } from '@/storage/cleanup/quota'
import { useAvatarStore } from '@/stores/avatar'
import { chatContract } from '@/stores/chat/chat-contract'
import { createToast } from '../dialogs/toast'
import { unlockKeysIfNeeded } from '../key-unlock'
import { navigate } from '../navigation'
import { unlockPrompt } from '../unlock-prompt'
import { askFilePassword } from './ask-file-password'

const IDENTITY_WAIT_MS = 5000
/** Long enough to read three sentences. */
const HINT_MS = 8000

export interface AccountImportOptions {
  /** Stay on the current screen if the device had an identity before. */
  stayWhenMerged?: boolean
}

/** Imports the account file that the user has chosen. Resolves when they have been told the outcome. */
export async function runAccountImportFromFile(
  file: Blob,
  options?: AccountImportOptions,
): Promise<void> {
  let text: string
  try {
    text = await file.text()
  } catch {
    return toast('danger', translate('profile.backup.read_failed'), 2000)
  }
  await runAccountImport(text, 'picker', options)
}

/**
 * Asks for the file's password and imports the account. With origin "intent" the file was shared
 * from another app, so it may be anything.
 */
export async function runAccountImport(
  text: string,
  origin: 'intent' | 'picker',
  options?: AccountImportOptions,
): Promise<void> {
  if (!text.trim() || (origin === 'intent' && !isAccountFileText(text)))
    return toast('danger', translate('profile.backup.not_account_file'))
  const password = await askFilePassword(text)
  if (!password) return
  const present = await importAccountFile(text, password, options)
  if (!present) return
  const { offerAccountReplace } = await import('./offer-account-replace')
  await offerAccountReplace(present.name, text, password)
}

/**
 * Imports an account file and tells the user how that went. If the device belongs to somebody else,
 * it returns their identity instead, and nothing has changed.
 */
export async function importAccountFile(
  file: string,
  password: string,
  { stayWhenMerged = false }: AccountImportOptions = {},
): Promise<Refusal['present']> {
  const avatars = useAvatarStore()
  const nodeGate = currentNodeGate()
  if (nodeGate) {
    const { ensureNodeReady } = await import('./node-ready')
    if (!(await ensureNodeReady(password))) return undefined
  }
  try {
    await avatars.initialize()
  } catch (error) {
    // The database cannot even be opened, as on a full disk. The store has logged why.
    await showFailure({ code: isQuotaError(error) ? STORAGE_FULL_CODE : 'internal' })
    return undefined
  }
  const owner = avatars.currentAvatar
  // New keys are sealed like those that are here already. A node keeps its own.
  if (owner && !nodeGate && !(await unlockKeysIfNeeded(owner.id, unlockPrompt))) return undefined

  const { href } = location
  await showOnly({ message: translate('profile.backup.importing') })
  const answer = await chatContract().command('account.import', { file, password })
  if (!answer.ok) {
    if (answer.present) {
      await shown?.dismiss()
      return answer.present
    }
    console.warn('[учётка] The import was refused:', answer.code, answer.message)
    await showFailure(answer)
    return undefined
  }

  // A node's identity arrives a moment later. Until then, the form for a new one is still shown.
  await until(() => avatars.hasAvatars).toBe(true, { timeout: IDENTITY_WAIT_MS })
  await restoreGallery(file)
  // The chats are listed before the import ends, so the user may have opened one.
  const hasMovedOn = location.href !== href
  if (!hasMovedOn && (!owner || !stayWhenMerged)) await navigate({ type: 'account-imported' })
  const color = answer.value.errors ? 'warning' : 'success'
  const message = translate('profile.backup.import_success', { details: detailsOf(answer.value) })
  if (owner) await toast(color, message)
  else await toast(color, `${message}\n${laterChatsHint(file)}`, HINT_MS)
  return undefined
}

function showFailure(refusal: RefusalInfo): Promise<void> {
  const error = refusalWords(refusal, translate, 'profile.backup.import_refused')
  return toast('danger', translate('profile.backup.import_failed', { error }))
}

function detailsOf({ avatars = 1, chats, errors }: ImportedAccount): string {
  const counts = { avatars_imported: avatars, chats_restored: chats, errors_count: errors }
  return Object.entries(counts)
    .flatMap(([key, count]) => (count ? translate(`profile.backup.${key}`, { count }) : []))
    .join(', ')
}

const DAY = { dateStyle: 'long' } as const

/** Says what the file cannot know: the chats that the user has joined since. */
function laterChatsHint(file: string): string {
  const date = accountFileDate(file)
  if (!date) return translate('profile.backup.later_chats')
  const day = dateFormat(currentLocale(), DAY).format(date)
  return translate('profile.backup.later_chats_dated', { date: day })
}

async function restoreGallery(file: string): Promise<void> {
  try {
    const { restoreAvatarGallery } = await import('@/account/file/avatar-gallery')
    await restoreAvatarGallery(file)
  } catch (error) {
    console.warn('[учётка] The pictures were not restored:', error)
  }
}

const toast = (color: string, message: string, duration = 3000): Promise<void> =>
  showOnly({ message, duration, color })

let shown: HTMLIonToastElement | undefined

/** Replaces the previous toast of an import, which would lie below this one. */
async function showOnly(options: ToastOptions): Promise<void> {
  await shown?.dismiss()
  shown = await createToast({ ...options, ...placeBelowChats() })
  await shown.present()
}

/** On a phone, a toast below the header would cover the first of the restored chats for seconds. */
function placeBelowChats(): Pick<ToastOptions, 'position' | 'positionAnchor'> {
  const tabs = document.querySelector<HTMLElement>('[data-list-tabs]')
  // The list may still be opening.
  const isListWide = tabs && tabs.offsetWidth > innerWidth / 2
  return isListWide ? { position: 'bottom', positionAnchor: tabs } : {}
}
