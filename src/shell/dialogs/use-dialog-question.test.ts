/*
 * Runs the dialog queue and the question logic together, with stub functions in place of a modal.
 * The queue decides which question is current and resolves its caller. The question logic handles
 * button presses and reports each answer back through handleDismiss. Some tests answer through
 * handleDismiss directly, while others show the question and press buttons. Time is faked, so the
 * pause between questions and the limit on closing pass only when a test advances them.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createDialogQueue } from './dialog-queue'
import { useDialogQuestion } from './use-dialog-question'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Creates a dialog and its queue without any UI. */
function dialog(close: () => Promise<unknown> = async () => {}) {
  const queue = createDialogQueue()
  const question = useDialogQuestion({ open: async () => {}, close }, queue.handleDismiss)
  // Must be called for each new current question, because a press does nothing until ask has
  // recorded one as unanswered.
  const show = () => queue.currentDialog.value && question.ask(queue.currentDialog.value)
  return { ...queue, ...question, show }
}

it('shows questions one at a time and resolves each caller with its own answer', async () => {
  const { confirm, prompt, currentDialog, handleDismiss } = dialog()
  const first = confirm('first')
  const second = prompt('second')
  const third = confirm('third')
  expect(currentDialog.value?.title).toBe('first')

  handleDismiss({ role: 'confirm', data: {} })
  expect(currentDialog.value).toBe(null)
  expect(await first).toBe(true)
  // The next waiting question appears 100 ms after an answer: still none at 99, then there at 99 +
  // 1.
  vi.advanceTimersByTime(99)
  expect(currentDialog.value).toBe(null)
  vi.advanceTimersByTime(1)
  expect(currentDialog.value?.title).toBe('second')

  handleDismiss({ role: 'confirm', data: { value: 'Anna', all: true } })
  expect(await second).toBe('Anna')
  vi.advanceTimersByTime(100)
  handleDismiss({ role: 'backdrop', data: {} })
  expect(await third).toBe(false)

  const last = prompt('at once, since none waits')
  expect(currentDialog.value?.title).toMatch('at once')
  handleDismiss({ role: 'backdrop', data: { value: 'typed' } })
  // A dismissed prompt gives null, even though text had been typed.
  expect(await last).toBe(null)
})

it('shows every question, even one that reads like another that waits', async () => {
  const { confirm, currentDialog, handleDismiss } = dialog()
  const answers = [confirm('Hand out the key?'), confirm('Hand out the key?')]
  handleDismiss({ role: 'cancel', data: {} })
  vi.advanceTimersByTime(100)
  expect(currentDialog.value?.title).toBe('Hand out the key?')
  handleDismiss({ role: 'confirm', data: {} })
  expect(await Promise.all(answers)).toEqual([false, true])
})

it('treats a repeated question object as a new question', async () => {
  const { present, currentDialog, handleDismiss } = dialog()
  const question = { title: 'again' }
  void present(question)
  const first = currentDialog.value
  handleDismiss({ role: 'confirm', data: {} })
  void present(question)
  expect(currentDialog.value).toEqual(first)
  // Equal content is not enough, because the question logic compares objects by identity to notice
  // that a question was replaced.
  expect(currentDialog.value).not.toBe(first)
})

it('does not answer the second question when a slow handler of the first returns', async () => {
  const close = vi.fn(async () => {})
  const { present, currentDialog, show, press, leave } = dialog(close)
  let handlerReturns = () => {}
  const handler = vi.fn(() => new Promise<void>((resolve) => (handlerReturns = resolve)))
  const first = present({ title: 'Save?' })
  const second = present({ title: 'Erase everything?' })

  await show()
  const pressed = press({ text: 'Save', handler })
  // Ignored, since the first press set the busy flag before it began to wait for its handler.
  void press({ text: 'Save', handler })
  leave()
  expect((await first).role).toBe('backdrop')
  vi.advanceTimersByTime(100)
  await show()
  // The handler finishes only now, with the second question on display. The press compares the
  // question it started with to the current one and stops before closing anything.
  handlerReturns()
  await pressed
  expect(handler).toHaveBeenCalledTimes(1)
  expect(close).not.toHaveBeenCalled()
  expect(currentDialog.value?.title).toBe('Erase everything?')

  await press({ text: 'Cancel', role: 'cancel' })
  expect((await second).role).toBe('cancel')
})

it('stays open when a button handler returns false or rejects', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const { present, currentDialog, show, press } = dialog()
  const answer = present({ title: 'Password', inputs: [{ name: 'p', type: 'text', value: 'x' }] })
  await show()
  await press({ text: 'OK', handler: () => false })
  await press({ text: 'OK', handler: () => Promise.reject(new Error('offline')) })
  // Only the rejection is logged; returning false is an ordinary way to keep the dialog open. Both
  // clear the busy flag, so the next press works.
  expect(log).toHaveBeenCalledTimes(1)
  expect(currentDialog.value?.title).toBe('Password')
  await press({ text: 'OK', handler: async () => true })
  expect(await answer).toEqual({ role: 'confirm', data: { p: 'x' } })
  log.mockRestore()
})

it('resolves even if the modal never reports that it has closed', async () => {
  // The close promise never settles, so only the 600 ms limit can end the question.
  const { confirm, show, pressFirst } = dialog(() => new Promise(() => {}))
  const answer = confirm('Sure?')
  await show()
  expect(pressFirst('destructive')).toBe(false)
  expect(pressFirst('confirm')).toBe(true)
  // The async variant lets pending promises run too, which is needed because the press waits for
  // its handler check before it starts the time limit.
  await vi.advanceTimersByTimeAsync(600)
  expect(await answer).toBe(true)
})
