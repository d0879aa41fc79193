/*
 * Runs the dialogs and toasts in a real Ionic app, with real focus, keys and layout. Before each
 * test an app is mounted with the global dialog host and two pages; a test then asks for a dialog,
 * waits with opened until it has the focus, acts on it and awaits the answer. That wait matters,
 * because keys typed earlier would go to the page behind. The press tests dispatch clicks with
 * chosen time stamps instead, so that they can set the gap between two presses without waiting for
 * it.
 */
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import '@/styles/buttons.css'
import { IonApp, IonHeader, IonicVue, IonPage } from '@ionic/vue'
import { type App, createApp, h, ref } from 'vue'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { sleep } from '@/base/sleep'
import AppDialog from '@/shell/dialogs/AppDialog.vue'
import { copyText } from '@/shell/dialogs/clipboard'
import ConfirmDialogGlobal from '@/shell/dialogs/ConfirmDialogGlobal.vue'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { createToast } from '@/shell/dialogs/toast'
import { useNarrowScreen } from '@/platform/window/use-narrow-screen'
import { escapeHtml } from '@/text/escape-html'
import { until } from '../support/until'

const { present, confirm, confirmDestructive, prompt } = confirmDialog

let app: App

beforeEach(() => {
  const pageWith = (id: string, height: number) =>
    h(IonPage, { id }, () => h(IonHeader, { style: `height: ${height}px` }, () => id))
  app = createApp(() =>
    h(IonApp, () => [h(ConfirmDialogGlobal), pageWith('first', 60), pageWith('second', 140)]),
  )
  app.use(IonicVue, { mode: 'ios' })
  app.mount(document.body.appendChild(document.createElement('main')))
})

afterEach(() => {
  app.unmount()
  // Also removes the buttons, fields and overlays that a test has added, so they can't be found by
  // the next one.
  document.body.replaceChildren()
  vi.restoreAllMocks()
})

/**
 * Locators are resolved anew at each use, so these three serve each dialog in turn. The field is
 * found by the input's name, which is why unrelated dialogs here also call an input "password".
 */
const title = page.getByTestId('confirm-dialog-title')
const cancel = page.getByTestId('confirm-dialog-button-cancel-0')
const field = page.getByTestId('confirm-dialog-input-password')

/** Waits until the dialog with this title is open and has the focus. */
const opened = async (text: string) => {
  await expect.element(title).toHaveTextContent(text)
  await until(() =>
    expect(document.activeElement?.closest('[data-testid=confirm-dialog-container]')).toBeTruthy(),
  )
}

it('masks the password field again in the next dialog', async () => {
  const inputs = [
    {
      name: 'password',
      type: 'password' as const,
      revealable: true,
      attributes: { required: true },
    },
  ]
  const buttons = [{ text: 'Cancel', role: 'cancel' }, 'OK']
  const first = present({ title: 'Old password', inputs, buttons })
  // Asked for while the first is still unanswered, so it has to wait its turn and must not inherit
  // the first one's value or revealed state.
  const second = present({ title: 'New password', inputs, buttons })

  await opened('Old password')
  await expect.element(page.getByText('OK')).toBeDisabled()
  // The first Enter comes while the required field is empty and must not confirm; the text typed
  // after it must still arrive in the field.
  await userEvent.keyboard('{Enter}secret')
  await page.getByTestId('confirm-dialog-reveal-password').click()
  await expect.element(field).toHaveAttribute('type', 'text')
  // Pressing the reveal button may have moved the focus to it, where Enter would press it again
  // instead of confirming.
  await field.click()
  await userEvent.keyboard('{Enter}')
  expect(await first).toEqual({ role: 'confirm', data: { password: 'secret' } })

  await opened('New password')
  await expect.element(field).toHaveAttribute('type', 'password')
  await expect.element(field).toHaveValue('')
  await cancel.click()
  expect((await second).role).toBe('cancel')
})

it('keeps a dialog closed that was closed in the frame before its first appearance', async () => {
  const isOpen = ref(true)
  const props = { title: 'New chat', testId: 'new-chat' }
  const dialog = createApp(() => h(AppDialog, { ...props, isOpen: isOpen.value }))
  dialog.use(IonicVue, { mode: 'ios' })
  dialog.mount(document.querySelector('ion-app')!.appendChild(document.createElement('div')))
  onTestFinished(() => dialog.unmount())
  const modal = document.querySelector('[data-testid=new-chat]')!
  // The listener is added before the wait below, so the event can't be missed.
  const presented = new Promise((resolve) => modal.addEventListener('didPresent', resolve))
  // Stencil sets this class once the component has rendered. Closing right then falls between the
  // request to open and the first appearance, and the modal must still end up hidden after it has
  // been presented.
  while (!modal.classList.contains('hydrated')) await new Promise(requestAnimationFrame)
  isOpen.value = false
  await presented
  await expect.element(page.getByTestId('new-chat')).not.toBeVisible()
})

it('leaves the focus in a field that was chosen while the dialog was opening', async () => {
  const presented = new Promise((resolve) =>
    document.addEventListener('ionModalDidPresent', resolve, { once: true }),
  )
  const inputs = ['first', 'second'].map((name) => ({ name, type: 'text' as const }))
  const answer = present({ title: 'Names', inputs, buttons: [{ text: 'Cancel', role: 'cancel' }] })
  // Takes the focus as soon as the second field exists, which is before the dialog has finished
  // opening.
  await until(() => {
    const second = page.getByTestId('confirm-dialog-input-second').element()
    if (second instanceof HTMLElement) second.focus()
    expect(document.activeElement).toBe(second)
  })
  await presented
  // Leaves time for a late attempt to focus another field, which would send the typed name there.
  await sleep(100)
  await userEvent.keyboard('Anna')
  await expect.element(page.getByTestId('confirm-dialog-input-second')).toHaveValue('Anna')
  await cancel.click()
  await answer
})

it('activates the focused button on Enter, and otherwise the default button', async () => {
  const erase = () => confirmDestructive('Erase?', '', 'Erase', { enterConfirms: true })
  // The key press that opens the dialog must not also confirm it.
  let answer = Promise.resolve(true)
  const row = document.querySelector<HTMLElement>('#first')
  row?.addEventListener('keydown', () => (answer = erase()), { once: true })
  row?.setAttribute('tabindex', '0')
  row?.focus()
  await userEvent.keyboard('{Enter}')
  await opened('Erase?')
  // With Cancel focused, Enter must press Cancel even though enterConfirms is set.
  cancel.element().focus()
  await userEvent.keyboard('{Enter}')
  expect(await answer).toBe(false)

  answer = erase()
  await opened('Erase?')
  // Enter with Shift must not confirm. The plain Enter that follows does, as no button was focused
  // by hand this time.
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}')
  await expect.element(title).toBeVisible()
  await userEvent.keyboard('{Enter}')
  expect(await answer).toBe(true)
})

it('asks once if its button is pressed twice', async () => {
  const answers: Promise<boolean>[] = []
  const button = document.querySelector('#first')!.appendChild(document.createElement('button'))
  button.addEventListener('click', () => void answers.push(confirm('Leave?')))
  // The second press comes before the dialog covers the button.
  for (let press = 0; press < 2; press++) button.click()
  await opened('Leave?')
  // The listener adds an answer at each call, so a length of 1 shows that the second press never
  // reached the button, not that two questions were merged into one.
  expect(answers).toHaveLength(1)
  await cancel.click()
  expect(await answers[0]).toBe(false)
  // Once the dialog has closed, the same button must work again at once.
  button.click()
  await opened('Leave?')
  expect(answers).toHaveLength(2)
  await cancel.click()
  expect(await answers[1]).toBe(false)
})

/** Presses with a mouse, or with a key if `detail` is 0. */
const pressAt = (target: Element, timeStamp: number, { detail = 1 } = {}) => {
  // With a detail of 0 this is 0 as well, and spreading a number adds no properties, so a key
  // press carries no position.
  const place = detail && { clientX: 50, clientY: 50 }
  // It must be composed to leave a shadow root, since one of the targets is the backdrop inside
  // the modal.
  const press = new MouseEvent('click', { bubbles: true, composed: true, detail, ...place })
  // An event's time stamp is read-only on its prototype, so an own property is defined to hide it.
  target.dispatchEvent(Object.defineProperty(press, 'timeStamp', { value: timeStamp }))
}

it('stays open if the button that opened it is pressed twice', async () => {
  const button = document.querySelector('#first')!.appendChild(document.createElement('button'))
  let answer: Promise<boolean> | undefined
  button.addEventListener('click', () => void (answer = confirm('Leave?')))
  pressAt(button, 1000)
  await opened('Leave?')
  const backdrop = document.querySelector('ion-modal')!.shadowRoot!.querySelector('ion-backdrop')!
  const onTap = vi.fn()
  backdrop.addEventListener('ionBackdropTap', onTap)
  // 500 ms after the opening press this counts as its second half and must not reach the backdrop.
  // The press at 3000 is a new one, which closes the dialog and answers false.
  pressAt(backdrop, 1500)
  expect(onTap).not.toHaveBeenCalled()
  pressAt(backdrop, 3000)
  expect(onTap).toHaveBeenCalledOnce()
  expect(await answer).toBe(false)
})

it('lets no second half of a double press through to the page once it has closed', async () => {
  const onPress = vi.fn()
  const below = document.querySelector('#first')!.appendChild(document.createElement('button'))
  below.addEventListener('click', onPress)
  const answer = confirm('Leave?')
  await opened('Leave?')
  pressAt(cancel.element(), 1000)
  expect(await answer).toBe(false)
  // The reverse case: the button in the dialog is gone by now, so the second half of the press
  // lands on the page at the same place. It is held back at 1500 and let through at 3000.
  pressAt(below, 1500)
  expect(onPress).not.toHaveBeenCalled()
  pressAt(below, 3000)
  expect(onPress).toHaveBeenCalledOnce()
})

it('takes an answer by keyboard right after the key press that opened it', async () => {
  const button = document.querySelector('#first')!.appendChild(document.createElement('button'))
  let answer: Promise<boolean> | undefined
  button.addEventListener('click', () => void (answer = confirm('Leave?')))
  pressAt(button, 1000, { detail: 0 })
  await opened('Leave?')
  // Just 300 ms later, less than the gap at which a second mouse press is stopped, but key presses
  // must not be held back.
  pressAt(cancel.element(), 1300, { detail: 0 })
  expect(await answer).toBe(false)
})

it('opens the next dialog right after one closes, including by a backdrop tap', async () => {
  const answer = confirm('First')
  await opened('First')
  // This corner is outside the dialog box, so the click lands on the backdrop and counts as a
  // refusal.
  await userEvent.click(document.body, { position: { x: 5, y: 5 } })
  expect(await answer).toBe(false)
  const next = prompt('Second', { defaultValue: 'An' })
  await opened('Second')
  // End puts the caret behind "An" even if the default text was selected, so the typed letters are
  // added and don't replace it.
  await userEvent.keyboard('{End}na{Enter}')
  expect(await next).toBe('Anna')
  const last = confirm('Third')
  await opened('Third')
  await cancel.click()
  expect(await last).toBe(false)
})

it('does not steal the focus from a field focused during the closing animation', async () => {
  const field = document.querySelector('#first')!.appendChild(document.createElement('textarea'))
  // Waits one frame after the dismissal begins, so the field takes the focus while the closing
  // animation is running. This local field hides the locator of the same name.
  const write = () => requestAnimationFrame(() => field.focus())
  document.addEventListener('ionModalWillDismiss', write, { once: true })
  const gone = new Promise((done) =>
    document.addEventListener('ionModalDidDismiss', done, { once: true }),
  )
  const answer = confirm('Sure?')
  await opened('Sure?')
  await cancel.click()
  // The answer may arrive before the modal has gone. Waiting for both makes sure that a focus
  // returned at the very end would be noticed.
  await Promise.all([answer, gone])
  expect(document.activeElement).toBe(field)
})

it('returns the focus to an element that was scrolled away, without scrolling back', async () => {
  const list = document.querySelector('#first')!.appendChild(document.createElement('div'))
  list.innerHTML = '<p tabindex="0">Row</p><div style="height: 2000px"></div>'
  list.style.cssText = 'height: 200px; overflow: auto'
  const row = list.querySelector('p')!
  row.focus()
  // The row is at the top of a list 200 px high, so at 900 it is far out of view. Focusing it in
  // the ordinary way would scroll the list back to it.
  list.scrollTop = 900
  const answer = confirm('Sure?')
  await opened('Sure?')
  await cancel.click()
  await answer
  await until(() => expect(document.activeElement).toBe(row))
  // Checked after the focus has returned, because that is the step that could scroll.
  expect(list.scrollTop).toBe(900)
})

it('keeps the focused field clear of the buttons on a low screen and above a keyboard', async () => {
  await page.viewport(360, 640)
  const names = ['password', 'again', 'file']
  const inputs = names.map((name) => ({ name, type: 'text' as const, label: name }))
  const buttons = [{ text: 'Cancel', role: 'cancel' }, 'Export to this device']
  // The message of 250 characters makes the content too high for the low window, so the fields
  // have to be scrolled into view.
  const answer = present({ title: 'Backup', message: 'Why? '.repeat(50), inputs, buttons })
  await opened('Backup')
  const isFocusedInView = () => {
    const { x, y, width, height } = document.activeElement!.getBoundingClientRect()
    // Looks up what is on top at the middle of the focused field. If the buttons cover it, or it
    // lies outside the window, another element or null comes back.
    return document.elementFromPoint(x + width / 2, y + height / 2) === document.activeElement
  }
  await field.click()
  // The lower window stands for an open keyboard. It shrinks after the field got the focus, so the
  // dialog must react to the resize as well as to focus changes.
  await page.viewport(360, 350)
  await until(() => expect(isFocusedInView()).toBe(true))
  for (const name of names.slice(1)) {
    await userEvent.keyboard('{Tab}')
    await until(() => expect(document.activeElement?.id).toContain(name))
    await until(() => expect(isFocusedInView()).toBe(true))
  }
  await cancel.click()
  await answer
  // The viewport outlives the test, so it is set back to a large size for those that follow.
  await page.viewport(1280, 800)
})

it('sanitizes the dialog message down to text and basic formatting', async () => {
  // The escaped name must survive as visible text, angle brackets included. From the markup around
  // it, bold and line breaks stay but lose their attributes, the link is reduced to its word and
  // the image disappears.
  const name = escapeHtml('<i>Anna</i> & Co')
  const message = `<b class="x" onclick="alert(1)">${name}</b><br><a href="javascript:alert(1)">go</a><img src=x onerror="alert(1)">`
  const answer = confirm('Who?', message)
  await opened('Who?')
  expect(page.getByTestId('confirm-dialog-message').element().innerHTML).toBe(
    '<b>&lt;i&gt;Anna&lt;/i&gt; &amp; Co</b><br>go',
  )
  await cancel.click()
  await answer
})

it('copies from an open dialog when the Clipboard API is denied', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValue(new Error('refused'))
  const copied = vi.fn()
  const handler = async () => {
    copied(await copyText('the link'))
    // Returning false keeps the dialog open after the copy, so the field in it can be used for
    // pasting.
    return false
  }
  const buttons = [
    { text: 'Copy', handler },
    { text: 'Close', role: 'cancel' },
  ]
  const answer = present({ title: 'Link', inputs: [{ name: 'password', type: 'text' }], buttons })
  await opened('Link')
  await page.getByText('Copy').click()
  // The copy must report success although writeText rejects, and pasting then proves that the text
  // really reached the clipboard.
  await until(() => expect(copied).toHaveBeenCalledWith(true))
  await field.click()
  await userEvent.paste()
  await expect.element(field).toHaveValue('the link')
  await page.getByText('Close').click()
  await answer
})

it('lets the user scroll through a text that is longer than the toast', async () => {
  const toast = await createToast({ message: 'Not sent.\n'.repeat(100) })
  await toast.present()
  const [box, text] = ['container', 'message'].map((name) =>
    toast.shadowRoot!.querySelector(`.toast-${name}`)!,
  )
  // Measured afresh at each call, as scrolling moves the text but not the box around it.
  const edges = () => [box!, text!].map((element) => element.getBoundingClientRect())
  const [shown, first] = edges()
  expect(shown!.bottom).toBeLessThanOrEqual(innerHeight)
  // The text must begin inside the box, so the first line can be read before scrolling.
  expect(first!.top).toBeGreaterThanOrEqual(shown!.top)
  // Far more than the text is high, so the list of lines ends at its last one.
  await userEvent.wheel(box!, { delta: { y: 10_000 } })
  await until(() => {
    const [seen, last] = edges()
    expect(last!.bottom).toBeLessThanOrEqual(seen!.bottom)
  })
  await toast.dismiss()
})

it('shows a toast below the one that is still on the screen', async () => {
  const toasts = [
    await createToast({ message: 'Not sent' }),
    await createToast({ message: 'Left' }),
  ]
  // Each toast is fully presented before the next, so the second can find the first one's place.
  for (const toast of toasts) await toast.present()
  const [first, second] = toasts.map((toast) =>
    toast.shadowRoot!.querySelector('.toast-wrapper')!.getBoundingClientRect(),
  )
  expect(second!.top).toBeGreaterThanOrEqual(first!.bottom)
  for (const toast of toasts) await toast.dismiss()
})

it("anchors a toast to the visible page's header and shows its message as plain text", async () => {
  const toast = await createToast({ message: 'Hi <b>Anna</b>', duration: 200 })
  const bottom = await createToast({ message: 'Below', position: 'bottom', duration: 200 })
  // Ionic hides a page with this class. The toast has to pick the header of the first page, though
  // the second has one too.
  document.querySelector('#second')?.classList.add('ion-page-hidden')
  await Promise.all([toast.present(), bottom.present()])
  expect(toast.positionAnchor).toBe(document.querySelector('#first ion-header'))
  // A toast at the bottom has no use for a header and gets no anchor.
  expect(bottom.positionAnchor).toBe(undefined)
  expect(toast.shadowRoot?.textContent).toContain('Hi <b>Anna</b>')
  await toast.onDidDismiss()
})

it('useNarrowScreen is true below 768 px', async () => {
  await page.viewport(768, 600)
  // Gives the composable the app's context, since it is called outside a component here.
  const isNarrow = app.runWithContext(useNarrowScreen)
  expect(isNarrow.value).toBe(false)
  await page.viewport(767, 600)
  // 768 itself is not narrow and 767 is. The change reaches the ref some time after the resize, so
  // it is waited for.
  await until(() => expect(isNarrow.value).toBe(true))
})
