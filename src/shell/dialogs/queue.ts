import { readonly, shallowRef } from 'vue'

export interface DialogInput {
  name: string
  type: 'text' | 'password' | 'color' | 'select'
  label?: string
  placeholder?: string
  value?: string
  attributes?: { maxlength?: number; minlength?: number; required?: boolean }
  minLength?: number
  minLengthMessage?: string
  /** The input that this one repeats. */
  confirmsField?: string
  mismatchMessage?: string
  awaitedMessage?: string
  revealable?: boolean
  generate?: { label: string; length?: number }
  options?: { value: string; label: string }[]
}

export interface DialogCheckbox {
  name: string
  label: string
  checked?: boolean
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
  /** Markup: names that go in must be escaped. */
  message?: string
  inputs?: DialogInput[]
  checkboxes?: DialogCheckbox[]
  buttons?: (DialogButton | string)[]
  verticalButtons?: boolean
  defaultRole?: string
  testId?: string
}

export interface DialogAnswer {
  /** "backdrop" when no button ended the dialog. */
  role: string
  data: Record<string, string>
}

const current = shallowRef<ConfirmDialogOptions | null>(null)

/** One question at a time, whoever asks. */
export const useConfirmDialog = () => ({
  present: async (_options: ConfirmDialogOptions): Promise<DialogAnswer> => ({
    role: 'backdrop',
    data: {},
  }),
  confirm: async (_title: string, _message?: string, _confirmText?: string): Promise<boolean> =>
    false,
  confirmDestructive: async (
    _title: string,
    _message?: string,
    _confirmText?: string,
    _extra?: { testId?: string; enterConfirms?: boolean },
  ): Promise<boolean> => false,
  prompt: async (
    _title: string,
    _extra?: {
      inputType?: DialogInput['type']
      placeholder?: string
      defaultValue?: string
      message?: string
    },
  ): Promise<string | null> => null,
  alert: async (_title: string, _message?: string): Promise<void> => {},
  currentDialog: readonly(current),
  handleDismiss(_answer: DialogAnswer): void {},
})

export const confirmDialog = useConfirmDialog()
