const CLOSED_PICKER_WAIT_MS = 2000

/** Opens the system's picker. Resolves to undefined if the user closes it without a choice. */
export function pickFile(accept: string): Promise<File | undefined> {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept })
  input.style.cssText = 'position: fixed; left: -9999px; opacity: 0'
  document.body.append(input)

  return new Promise((resolve) => {
    const finishSoon = () => setTimeout(finish, CLOSED_PICKER_WAIT_MS)
    function finish(): void {
      window.removeEventListener('focus', finishSoon)
      input.remove()
      resolve(input.files?.[0])
    }
    input.addEventListener('change', finish)
    input.addEventListener('cancel', finish)
    // The timer would drop a photo that is slow to arrive, so it only stands in for "cancel".
    // Browsers gained that event for file inputs no earlier than `showPicker`.
    if (!('showPicker' in HTMLInputElement.prototype)) window.addEventListener('focus', finishSoon)
    input.click()
  })
}
