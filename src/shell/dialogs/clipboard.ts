import { translate } from '@/locales'
import { createToast } from './toast'

/** Whether the text reached the clipboard. */
export async function copyText(text: string): Promise<boolean> {
  // Pages that did not come over a secure line have no clipboard of their own.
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

/** Says how it went, too. */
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
  // An open dialog would take the focus back, and something else would be copied.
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
