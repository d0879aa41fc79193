import { translate } from '@/locales'
import { createToast } from './toast'

/** Copies text to the clipboard and returns whether that succeeded. */
export async function copyText(text: string): Promise<boolean> {
  // `navigator.clipboard` is undefined on pages that are not served over HTTPS.
  const clipboard = navigator.clipboard as Clipboard | undefined
  try {
    if (clipboard) {
      await clipboard.writeText(text)
      return true
    }
  } catch (error) {
    console.warn('[Буфер]', error)
  }
  return copyBySelection(text)
}

/** Copies text to the clipboard and shows a success or failure toast. */
export async function copyWithToast(
  text: string,
  successMessage: string,
  failureMessage = translate('common.copy_failed'),
): Promise<boolean> {
  const isCopied = await copyText(text)
  const toast = await createToast(
    isCopied
      ? { message: successMessage, duration: 1500, color: 'success' }
      : { message: failureMessage, duration: 3000, color: 'danger' },
  )
  await toast.present()
  return isCopied
}

function copyBySelection(text: string): boolean {
  const before = document.activeElement
  const area = document.createElement('textarea')
  area.value = text
  area.readOnly = true
  area.style.cssText = 'position: fixed; top: -1000px; opacity: 0'
  // An open dialog's focus trap would take focus back, and the wrong text would be copied.
  const keepFocus = (event: Event) => event.stopImmediatePropagation()
  window.addEventListener('focus', keepFocus, { capture: true })
  try {
    document.body.append(area)
    area.focus()
    area.select()
    return document.execCommand('copy')
  } catch (error) {
    console.warn('[Буфер]', error)
    return false
  } finally {
    area.remove()
    if (before instanceof HTMLElement) before.focus()
    window.removeEventListener('focus', keepFocus, { capture: true })
  }
}
