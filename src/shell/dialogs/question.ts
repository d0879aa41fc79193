import { computed, ref, shallowRef } from 'vue'
import { translate } from '@/locales'
import { useDialogFields } from './fields'
import type { ConfirmDialogOptions, DialogButton } from './queue'

/** What the questions are drawn on. One that is closing opens again only afterwards. */
export interface DialogSurface {
  open(): Promise<unknown>
  close(): Promise<unknown>
}

export interface QuestionEnd {
  role: string
  data: Record<string, unknown>
}

const LONGEST_CLOSING_MS = 600

/** One question from its opening to its answer, and then the next. */
export function useQuestion(surface: DialogSurface, onEnd: (end: QuestionEnd) => void) {
  const fields = useDialogFields()
  /** Stays while the dialog closes, so that it does not go blank. */
  const shown = shallowRef<ConfirmDialogOptions>({ title: '' })
  /** A handler runs or the dialog closes: further presses do nothing. */
  const isBusy = ref(false)
  /** Each question is an object of its own, so this tells the openings apart. */
  let unanswered: ConfirmDialogOptions | undefined

  const buttons = computed(() => (shown.value.buttons ?? [translate('common.ok')]).map(asButton))

  /** Answers whether the question still stands once the dialog is open. */
  async function ask(question: ConfirmDialogOptions): Promise<boolean> {
    unanswered = question
    shown.value = question
    isBusy.value = false
    fields.begin(question)
    await surface.open()
    return unanswered === question
  }

  async function press(button: DialogButton): Promise<void> {
    const question = unanswered
    if (!question || isBusy.value) return
    isBusy.value = true
    const data = fields.filledIn()
    const mayClose = await allowsClosing(button, data)
    if (unanswered !== question) return // closed while the handler ran
    if (!mayClose) {
      isBusy.value = false
      return
    }
    await Promise.race([surface.close(), pause(LONGEST_CLOSING_MS)])
    if (unanswered === question) end({ role: button.role ?? 'confirm', data })
  }

  /** Presses the first button of a role. False when there is none to press. */
  function pressFirst(role: string): boolean {
    const button = buttons.value.find((each) => (each.role ?? 'confirm') === role)
    if (!unanswered || !button) return false
    if (role !== 'cancel' && !fields.isComplete.value) return false
    void press(button)
    return true
  }

  /** The dialog was closed without a button. */
  function leave(): void {
    if (unanswered) end({ role: 'backdrop', data: fields.filledIn() })
  }

  function end(answer: QuestionEnd): void {
    unanswered = undefined
    fields.begin({})
    onEnd(answer)
  }

  return { fields, shown, buttons, isBusy, ask, press, pressFirst, leave }
}

const asButton = (button: DialogButton | string): DialogButton =>
  typeof button === 'string' ? { text: button, role: 'confirm' } : button

async function allowsClosing(button: DialogButton, data: QuestionEnd['data']): Promise<boolean> {
  try {
    return (await button.handler?.(data)) !== false
  } catch (error) {
    console.error('[Dialog]', error)
    return false
  }
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
