import { computed, shallowRef } from 'vue'
import { translate } from '@/locales'

export interface DialogInput {
  name: string
  type: 'text' | 'password' | 'color' | 'select'
  label?: string
  placeholder?: string
  value?: string
  attributes?: { maxlength?: number; minlength?: number; required?: boolean }
  /** Tells password managers what the field is for. They ignore it by default. */
  autocomplete?: 'new-password' | 'current-password'
  minLength?: number
  /** May contain "{min}" (the minimum length) and "{left}" (the number of characters missing). */
  minLengthMessage?: string
  /** Name of the input whose value this one must repeat. */
  confirmsField?: string
  mismatchMessage?: string
  awaitedMessage?: string
  revealable?: boolean
  /** Adds a button with this label, which fills the input with a random password. */
  generate?: { label: string; length?: number }
  options?: { value: string; label: string }[]
}

export interface DialogCheckbox {
  name: string
  label: string
  checked?: boolean
  /** The value included in the answer when the box is checked. */
  value?: string
}

export interface DialogButton {
  text: string
  /** Defaults to "confirm". */
  role?: string
  /** Return false to keep the dialog open. */
  handler?: (values: Record<string, unknown>) => unknown
  testId?: string
  /** For one of several equal choices, none of which is the main action. */
  isQuiet?: boolean
}

export interface ConfirmDialogOptions {
  title: string
  subtitle?: string
  /** Rendered as HTML: pass names and other untrusted text through `escapeHtml`. */
  message?: string
  inputs?: DialogInput[]
  checkboxes?: DialogCheckbox[]
  buttons?: (DialogButton | string)[]
  verticalButtons?: boolean
  /** Pressing Enter triggers the first button with this role. In a field, the default is "confirm". */
  defaultRole?: string
  /** Closes the dialog when the question has become pointless. The answer's role is then "backdrop". */
  withdrawal?: AbortSignal
  /** Keeps the dialog open when the URL changes. For questions that concern no screen or chat. */
  outlivesScreen?: boolean
  testId?: string
}

export interface DialogAnswer {
  /** The role of the pressed button, or "backdrop" if the dialog was dismissed without one. */
  role: string
  data: Record<string, string>
}

interface Asked {
  question: ConfirmDialogOptions
  answer: (answer: DialogAnswer) => void
}

/** Pause between two dialogs, so that the user notices that there is a new one. */
const GAP_MS = 100

/** Creates a queue that shows dialogs one at a time, in the order they were requested. */
export function createDialogQueue() {
  const waiting: Asked[] = []
  const currentDialog = shallowRef<ConfirmDialogOptions | null>(null)
  let answerCurrent: Asked['answer'] | undefined

  function showNext(): void {
    if (currentDialog.value) return
    const next = waiting.shift()
    if (!next) return
    answerCurrent = next.answer
    // Copy it, so that asking the same question again counts as a new one.
    currentDialog.value = { ...next.question }
  }

  /** Shows a question when its turn comes. */
  const present = (question: ConfirmDialogOptions): Promise<DialogAnswer> =>
    new Promise((answer) => {
      waiting.push({ question, answer })
      showNext()
    })

  /** Ends the current question. Only string values are passed on to the caller. */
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
    {
      testId,
      enterConfirms,
      withdrawal,
    }: { testId?: string; enterConfirms?: boolean; withdrawal?: AbortSignal } = {},
  ): Promise<boolean> {
    const { role } = await present({
      title,
      message,
      buttons: [cancelButton(), { text: confirmText, role: 'destructive' }],
      ...(testId && { testId }),
      ...(enterConfirms && { defaultRole: 'destructive' }),
      ...(withdrawal && { withdrawal }),
    })
    return role === 'destructive'
  }

  /** Asks for a string. Returns null if the user cancels. */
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

/** The page's shared dialog queue. */
export const confirmDialog = createDialogQueue()

export const useConfirmDialog = () => confirmDialog

const cancelButton = (): DialogButton => ({ text: translate('common.cancel'), role: 'cancel' })
