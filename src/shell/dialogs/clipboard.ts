/** Whether the text reached the clipboard. */
export async function copyText(_text: string): Promise<boolean> {
  return false
}

export async function copyWithToast(
  text: string,
  _successMessage: string,
  _failureMessage?: string,
): Promise<boolean> {
  return copyText(text)
}
