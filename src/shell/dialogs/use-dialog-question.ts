import { computed, ref, shallowRef } from 'vue'
import { sleep } from '@/base/sleep'
import { translate } from '@/locales'
import { activatingPressTracker } from '@/platform/window/activation'
import { useDialogFields } from './use-dialog-fields'
import type { ConfirmDialogOptions, DialogButton } from './dialog-queue'

/**
 * The modal that displays questions. Opening it while it is closing waits for the close to finish.
 */
export interface DialogSurface {
  open(): Promise<unknown>
  close(): Promise<unknown>
}

export interface QuestionResult {
  role: string
  data: Record<string, unknown>
}

const LONGEST_CLOSING_MS = 600

/** Drives the dialog from opening a question to its answer. Reused for each question in turn. */
export function useDialogQuestion(surface: DialogSurface, onEnd: (end: QuestionResult) => void) {
  const fields = useDialogFields()
  /** The displayed question. Kept while the dialog closes, so that it does not go blank. */
  const shown = shallowRef<ConfirmDialogOptions>({ title: '' })
  /** True while a handler is running or the dialog is closing; further presses are ignored. */
  const isBusy = ref(false)
  /** The question awaiting an answer. Each is a distinct object, so identity tells them apart. */
  let unanswered: ConfirmDialogOptions | undefined

  const buttons = computed(() => (shown.value.buttons ?? [translate('common.ok')]).map(asButton))

  /** Opens the dialog and returns whether the question is still unanswered once it is open. */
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
    if (button.role === 'destructive' && activatingPressTracker.isActivatingPress()) return
    isBusy.value = true
    const data = fields.filledIn()
    const mayClose = await allowsClosing(button, data)
    if (unanswered !== question) return // closed while the handler ran
    if (!mayClose) {
      isBusy.value = false
      return
    }
    await Promise.race([surface.close(), sleep(LONGEST_CLOSING_MS)])
    if (unanswered === question) end({ role: button.role ?? 'confirm', data })
  }

  /** Presses the first button with this role. Returns false if there is none or it is disabled. */
  function pressFirst(role: string): boolean {
    const button = buttons.value.find((each) => (each.role ?? 'confirm') === role)
    if (!unanswered || !button) return false
    if (role !== 'cancel' && !fields.isComplete.value) return false
    void press(button)
    return true
  }

  /** Called when the dialog was dismissed without a button press. */
  function leave(): void {
    if (unanswered) end({ role: 'backdrop', data: fields.filledIn() })
  }

  function end(answer: QuestionResult): void {
    unanswered = undefined
    fields.begin({})
    onEnd(answer)
  }

  return { fields, shown, buttons, isBusy, ask, press, pressFirst, leave }
}

const asButton = (button: DialogButton | string): DialogButton =>
  typeof button === 'string' ? { text: button, role: 'confirm' } : button

async function allowsClosing(button: DialogButton, data: QuestionResult['data']): Promise<boolean> {
  try {
    return (await button.handler?.(data)) !== false
  } catch (error) {
    console.error('[Dialog]', error)
    return false
  }
}
