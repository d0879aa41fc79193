import { computed, shallowRef } from 'vue'
import { translate } from '@/locales'

export interface DialogInput {
  name: string
  type: 'text' | 'password' | 'select'
  label?: string
  placeholder?: string
  value?: string
  attributes?: { maxlength?: number; minlength?: number; required?: boolean }
  minLength?: number
  /** Shown with "{min}" and "{left}", the characters still missing. */
  minLengthMessage?: string
  /** The input that this one repeats. */
  confirmsField?: string
  mismatchMessage?: string
  awaitedMessage?: string
  revealable?: boolean
  options?: { value: string; label: string }[]
}

export interface DialogCheckbox {
  name: string
  label: string
  checked?: boolean
  /** What the answer holds while the box is checked. */
  value?: string
}

export interface DialogButton {
  text: string
  /** "confirm" unless given. */
  role?: string
  /** The dialog stays open when it answers false. */
  handler?: (values: Record<string, unknown>) => unknown
  testId?: string
}

export interface ConfirmDialogOptions {
  title: string
  subtitle?: string
  /** Markup: names go in through `escapeMarkup`. */
  message?: string
  inputs?: DialogInput[]
  checkboxes?: DialogCheckbox[]
  buttons?: (DialogButton | string)[]
  verticalButtons?: boolean
  /** Enter outside the fields presses the first button of this role. */
  defaultRole?: string
  testId?: string
}

export interface DialogAnswer {
  /** "backdrop" when no button ended the dialog. */
  role: string
  data: Record<string, string>
}

interface Asked {
  question: ConfirmDialogOptions
  answer: (answer: DialogAnswer) => void
}

/** Between two questions, so that a person sees that there is a new one. */
const GAP_MS = 100

/** One question at a time, whoever asks. */
export function createDialogQueue() {
  const waiting: Asked[] = []
  const currentDialog = shallowRef<ConfirmDialogOptions | null>(null)
  let answerCurrent: Asked['answer'] | undefined

  function showNext(): void {
    if (currentDialog.value) return
    const next = waiting.shift()
    if (!next) return
    answerCurrent = next.answer
    // A copy: also the same question, asked again, is a new one.
    currentDialog.value = { ...next.question }
  }

  const present = (question: ConfirmDialogOptions): Promise<DialogAnswer> =>
    new Promise((answer) => {
      waiting.push({ question, answer })
      showNext()
    })

  /** Ends the current question. Of what was filled in, only texts reach the caller. */
  function handleDismiss({ role, data }: { role: string; data: Record<string, unknown> }): void {
    const texts = Object.entries(data).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string',
    )
    answerCurrent?.({ role, data: Object.fromEntries(texts) })
    answerCurrent = undefined
    currentDialog.value = null
    setTimeout(showNext, GAP_MS)
  }

  async function confirm(
    title: string,
    message = '',
    confirmText = translate('common.confirm'),
  ): Promise<boolean> {
    const buttons = [cancelButton(), { text: confirmText, role: 'confirm' }]
    return (await present({ title, message, buttons })).role === 'confirm'
  }

  async function confirmDestructive(
    title: string,
    message = '',
    confirmText = translate('common.delete'),
    { testId, enterConfirms }: { testId?: string; enterConfirms?: boolean } = {},
  ): Promise<boolean> {
    const { role } = await present({
      title,
      message,
      buttons: [cancelButton(), { text: confirmText, role: 'destructive' }],
      ...(testId && { testId }),
      ...(enterConfirms && { defaultRole: 'destructive' }),
    })
    return role === 'destructive'
  }

  /** What was typed, or null when the person did not want to answer. */
  async function prompt(
    title: string,
    extra: {
      inputType?: DialogInput['type']
      placeholder?: string
      defaultValue?: string
      message?: string
    } = {},
  ): Promise<string | null> {
    const { inputType = 'text', placeholder = '', defaultValue = '', message = '' } = extra
    const { role, data } = await present({
      title,
      message,
      inputs: [{ name: 'value', type: inputType, placeholder, value: defaultValue }],
      buttons: [cancelButton(), { text: translate('common.ok'), role: 'confirm' }],
    })
    return role === 'confirm' ? (data.value ?? '') : null
  }

  async function alert(title: string, message = ''): Promise<void> {
    await present({ title, message })
  }

  return {
    present,
    confirm,
    confirmDestructive,
    prompt,
    alert,
    currentDialog: computed(() => currentDialog.value),
    handleDismiss,
  }
}

/** The page's own. */
export const confirmDialog = createDialogQueue()

export const useConfirmDialog = () => confirmDialog

/** Makes a name or another foreign text safe inside a dialog's message. */
export const escapeMarkup = (text: string): string =>
  text.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`)

const cancelButton = (): DialogButton => ({ text: translate('common.cancel'), role: 'cancel' })
