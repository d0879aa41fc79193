/*
 * Mounts the real message composer in a browser and drives it with keyboard, mouse and DevTools
 * input, while a faked contract stands in for the node. Before each test a fresh app is opened on
 * chat 'tea'; the test then types into the field or calls the list events for replies and edits,
 * as a message list would. Results are read from the page, from the drafts store and from the
 * commands that the contract was asked to run. The refs for the current chat and the send hold,
 * the drafts and the message lists live outside the app, so they outlast a mount and have to be
 * reset between tests.
 */
import '@ionic/vue/css/core.css'
import '@/styles/base.css'
import '@/styles/colours.css'
import { IonApp, IonicVue } from '@ionic/vue'
import { type App, createApp, h, shallowRef, toHandlers } from 'vue'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { until } from '../support/until'
import { cdp, page, userEvent } from 'vitest/browser'
import { setCurrentIdentity } from '@/account/current-user'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { chatState } from '@/chat/chat-state'
import type { CommandAnswer, NodeClient } from '@/client/contract/types'
import { setCurrentNode } from '@/client/node/current-node'
import ConfirmDialogGlobal from '@/shell/dialogs/ConfirmDialogGlobal.vue'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import type { AvatarRow } from '@/storage/schema'
import { ComposerDrafts } from '@/stores/drafts'
import { whileSendingFiles } from '@/shell/files-in-flight'
import { type Composer, useComposer } from '@/views/chat/screen/use-composer'
import type { MainScreenContext } from '@/views/chat/screen/main-screen-context'
import MessageInput from '@/views/messages/composer/MessageInput.vue'
import { fakeStores } from '../support/fakes/stores'

/**
 * These three are assigned anew by open() for each test, so read them inside a test body and not
 * while the module loads.
 */
let app: App
let composer: Composer
let contract: ReturnType<typeof fakeStores>['contract']
/**
 * Writing to these refs during a test is how it switches the chat or puts sending on hold; the
 * mounted composer reacts to them.
 */
const chat = shallowRef<string>()
const sendHold = shallowRef<string>()
const { activityService, messageListRegistry: lists } = chatState()

/**
 * The sender decides whose message it is: 'anna' is the id of the identity set before each test.
 * Leave out ms and the message dates from the epoch, so give it wherever the order of messages
 * matters.
 */
const message = (id: string, senderAvatarId: string, content: string, ms = 0): MessageRow =>
  ({
    id,
    chatId: 'tea',
    senderAvatarId,
    content,
    type: 'text',
    status: 'sent',
    createdAt: new Date(ms),
  }) as MessageRow

function open(): void {
  const { store, pinia, contract: fake } = fakeStores()
  contract = fake
  // Messages that are stored, but not loaded.
  contract.push('timeline', ({ around = '' }) => ({
    messages: [
      {
        ...message(around, 'anna', 'Tea'),
        ...(around === 'photo' && { fileRefs: ['f'] }),
        isDeleted: around === 'gone',
      },
    ],
    chatId: 'tea',
    hasOlder: false,
    hasNewer: false,
  }))
  // The cast through unknown hides missing members from the type checker. If the composer starts
  // to read another member of the context, it has to be added here by hand.
  const screen = {
    store,
    composerChat: chat,
    sendHold,

    openState: shallowRef('open'),
    routeState: shallowRef('ok'),
    rowOf: () => undefined,
    // Names are simply the ids, which is why the previews below read 'boris' directly followed by
    // the text.
    nameOf: (_: unknown, id: string) => id,
  } as unknown as MainScreenContext
  app = createApp({
    setup() {
      // Called inside setup so that whatever it ties to the component's lifetime ends with
      // app.unmount(). Mounting is synchronous, so tests can use the variable as soon as open()
      // has returned.
      composer = useComposer(screen, () => {})
      const { inputs, events } = composer
      // Reading inputs.value inside the render function makes each change of the inputs render
      // again. toHandlers turns the event names into the on… props that h() expects. The dialog
      // component is mounted alongside because several tests click buttons in it.
      return () =>
        h(IonApp, () => [
          h(ConfirmDialogGlobal),
          h(MessageInput, { ...inputs.value, ...toHandlers(events) }),
        ])
    },
  })
  app.use(pinia).use(IonicVue, { mode: 'ios' })
  app.mount(document.body.appendChild(document.createElement('main')))
}

// The identity and both refs are set before open(), so the composer already finds them when it
// mounts.
beforeEach(() => {
  setCurrentIdentity({ id: 'anna', did: 'did:anna', name: 'Anna' } as AvatarRow)
  chat.value = 'tea'
  sendHold.value = undefined
  open()
})

// Unmounting comes first, so that the app does not react to the clearing that follows. A test that
// uses a chat other than 'tea' and 'work', or fills the list of another chat, has to be cleaned up
// here too.
afterEach(() => {
  app.unmount()
  document.body.replaceChildren()
  for (const known of ['tea', 'work']) ComposerDrafts.clear(known)
  lists.delete('tea')
  vi.restoreAllMocks()
})

/**
 * Locators look up their element at the moment of use, so they can be created before anything is
 * mounted.
 */
const field = page.getByTestId('message-input')
const sendButton = page.getByTestId('send-button')
/**
 * Takes the newest toast, as older ones may still be in the document; undefined while there is
 * none.
 */
const toast = () => [...document.querySelectorAll('ion-toast')].at(-1)?.message
/**
 * Refused commands are listed as well, so a repeated attempt shows up twice.
 */
const sent = () => contract.asked.map(({ params }) => params)

it('sends on Enter, inserts a line break on Shift+Enter and ignores Enter during IME composition', async () => {
  await field.click()
  await userEvent.keyboard('Tea,{Shift>}{Enter}{/Shift}')
  const { send } = cdp()
  // An open composition can't be produced with ordinary key presses, so the DevTools protocol sets
  // it. The caret goes to 3, the end of the three characters.
  await send('Input.imeSetComposition', { text: 'おちゃ', selectionStart: 3, selectionEnd: 3 })
  await send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', code: 'Enter' })
  // Commits the composition, replacing the unfinished characters. The Enter before it has neither
  // sent the text nor added a second line break.
  await send('Input.insertText', { text: 'お茶 ' })
  await expect.element(field).toHaveValue('Tea,\nお茶 ')
  expect(sent()).toEqual([])
  await userEvent.keyboard('{Enter}')
  await expect.element(field).toHaveValue('')
  // A text of nothing but a space is not sent, so the list still has one entry. The space at the
  // end of the first message, by contrast, was sent as typed.
  await userEvent.keyboard(' {Enter}')
  expect(sent()).toEqual([{ chat: 'tea', text: 'Tea,\nお茶 ' }])
})

it('restores a rejected message and its reply target to the draft of the original chat', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  // Holds the answer back until the test calls refuse(). Since mockReturnValue hands the same
  // promise to each call, that one refusal also answers any command that follows.
  let refuse = (): void => {}
  const refusal = new Promise<CommandAnswer<never>>((resolve) => {
    refuse = () => resolve({ ok: false, code: 'denied', message: '' })
  })
  const command = vi.spyOn(contract.client, 'command').mockReturnValue(refusal)
  composer.listEvents('tea').reply(message('m1', 'boris', 'Tea?'))
  await expect.element(page.getByTestId('reply-preview')).toHaveTextContent('borisTea?')
  // Starting a reply has already focused the field.
  await userEvent.keyboard('Yes{Enter}Black{Enter}And milk')
  // 'Black' has been entered too, but it waits until 'Yes' has its answer. The reply target
  // belongs to the first message alone, hence the preview is gone.
  expect(command.mock.calls).toEqual([['send', { chat: 'tea', text: 'Yes', replyTo: 'm1' }]])
  await expect.element(page.getByTestId('reply-preview')).not.toBeInTheDocument()

  chat.value = 'work'
  // An edit is opened in another chat before the refusal arrives, so a restore that went to the
  // chat on screen would overwrite it.
  composer.listEvents('work')['request-edit']('m2', 'Old')
  await expect.element(field).toHaveValue('Old')
  refuse()
  // The texts return in the order they were entered, with what was still being typed at the end.
  await until(() => expect(ComposerDrafts.draft('tea')).toBe('Yes\nBlack\nAnd milk'))
  expect(ComposerDrafts.replyTo('tea')).toMatchObject({ id: 'm1' })
  expect(ComposerDrafts.entry('work')).toMatchObject({ replyTo: null, editing: { text: 'Old' } })
  await expect.element(field).toHaveValue('Old')
  await until(() => expect(toast()).toMatch(/^Message was not sent: .* back in the input$/))

  chat.value = 'tea'
  await expect.element(field).toHaveValue('Yes\nBlack\nAnd milk')
  expect(ComposerDrafts.editing('work')).toBeTruthy()
})

it('follows a message that is edited and deleted while the user replies to it', async () => {
  const original = message('m1', 'boris', 'Tea?')
  // The preview follows the row in the list and not the object passed to reply(), so the message
  // has to be in the list for the updates to be seen.
  lists.getOrCreate('tea').insert(original)
  composer.listEvents('tea').reply(original)
  await expect.element(page.getByTestId('reply-preview')).toHaveTextContent('borisTea?')
  lists.getOrCreate('tea').update('m1', { content: 'Tea at **six**?', format: 'md' })
  // The preview shows the text without its Markdown marks: '**six**' becomes 'six'.
  await expect.element(page.getByTestId('reply-preview')).toHaveTextContent('borisTea at six?')
  lists.getOrCreate('tea').update('m1', { isDeleted: true })
  await expect.element(page.getByTestId('reply-preview')).toHaveTextContent('borisDeleted message')
})

it('puts no message back that is in the timeline when its command times out', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const timeout = { ok: false, code: 'timeout', message: '' } as const
  // Both commands time out, but for 'Tea' the row reaches the timeline first. That proves it was
  // stored, so 'Coffee' alone goes back into the field.
  vi.spyOn(contract.client, 'command').mockImplementation(async (_, params) => {
    const { text } = params as { text: string }
    // The factor turns milliseconds into microseconds.
    const row = { ...message('m1', 'anna', text), ts: Date.now() * 1000 }
    if (text === 'Tea') lists.getOrCreate('tea').insert(row)
    return timeout
  })
  await field.click()
  await userEvent.keyboard('Tea{Enter}Coffee{Enter}')
  await until(() => expect(toast()).toContain('not sent'))
  await expect.element(field).toHaveValue('Coffee')
})

it('puts a lost message back although a later one says the same', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  let giveUp: (() => void) | undefined
  const link = { onReopen: () => () => {}, close() {}, checkLink: async () => 'alive' as const }
  // The first call reports its answer as lost and stays open until giveUp() is called. Because
  // giveUp is set by then, later calls go on to the faked contract and succeed.
  const command: NodeClient['command'] = (name, params, options) => {
    if (giveUp) return contract.client.command(name, params)
    options?.onAnswerLost?.()
    return new Promise((resolve) => {
      giveUp = () => resolve({ ok: false, code: 'timeout', message: '' })
    })
  }
  setCurrentNode({ ...contract.client, ...link, command }, null)
  // The current node is shared by the whole module and afterEach does not reset it, so the test
  // has to do so itself.
  onTestFinished(() => setCurrentNode(null, null))
  contract.answer('send', ({ text }) => {
    lists.getOrCreate('tea').insert({ ...message('m1', 'anna', text), ts: Date.now() * 1000 })
    return { messageId: 'm1' }
  })
  await field.click()
  await userEvent.keyboard('Yes{Enter}Yes{Enter}')
  // One 'Yes' is left: the second was stored as 'm1', while the first still waits. When that one
  // times out, the equal text in the timeline must not be taken for it, as it belongs to the
  // second message.
  await until(() => expect(ComposerDrafts.textsInFlight('tea')).toEqual(['Yes']))
  await expect.element(field).toHaveValue('')
  giveUp?.()
  await expect.element(field).toHaveValue('Yes')
})

it('edits the last own message on ArrowUp, and keeps the typed text if the edit is rejected', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const list = lists.getOrCreate('tea')
  list.insert(message('m1', 'anna', 'Tea'))
  // This is the message that ArrowUp should find. It counts as the user's own through the did
  // instead of the id; 'm3' is by someone else and 'm4' is still pending, so both are passed over
  // although they are newer.
  list.insert(message('m2', 'did:anna', 'Is read', 2000))
  list.insert(message('m3', 'boris', 'Yes', 3000))
  list.insert({ ...message('m4', 'anna', 'Waits', 4000), status: 'pending' })
  ComposerDrafts.setDraft('tea', 'Draft')
  await field.click()
  await userEvent.keyboard('{ArrowUp}')
  // With text in the field, ArrowUp keeps its normal meaning and starts no edit.
  expect(ComposerDrafts.editing('tea')).toBe(null)
  await field.clear()
  await userEvent.keyboard('{ArrowUp}')
  await expect.element(field).toHaveValue('Is read')

  // One refusal: the first Enter fails and the second, with the same text, is accepted. Both
  // appear in sent().
  contract.refuse('message.edit', 'denied', 1)
  await userEvent.keyboard('y{Enter}')
  await until(() => expect(toast()).toContain('edit'))
  await expect.element(field).toHaveValue('Is ready')
  await expect.element(page.getByTestId('edit-preview')).toHaveTextContent('Is read')

  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByTestId('edit-preview')).not.toBeInTheDocument()
  expect(sent()).toEqual(Array(2).fill({ chat: 'tea', message: 'm2', text: 'Is ready' }))
})

it('edits what another device has made of the message, until something is typed', async () => {
  const list = lists.getOrCreate('tea')
  list.insert(message('m1', 'anna', 'Tea at five'))
  await field.click()
  await userEvent.keyboard('{ArrowUp}')
  await expect.element(field).toHaveValue('Tea at five')
  list.update('m1', { content: 'Tea at six' })
  await expect.element(field).toHaveValue('Tea at six')
  // One typed character is enough to detach the edit from the list. The later update to 'Tea' is
  // therefore ignored, and the field keeps 'Tea at six' plus '?'.
  await userEvent.keyboard('?')
  list.update('m1', { content: 'Tea' })
  await expect.element(field).toHaveValue('Tea at six?')
})

it('keeps a rejected edit as a draft if the user has begun a reply meanwhile', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  contract.refuse('message.edit', 'denied', 1)
  // The delay leaves time for the reply to begin before the refusal arrives.
  contract.delay('message.edit', 100)
  composer.listEvents('tea')['request-edit']('m1', 'Tea')
  await field.fill('Tea and cake')
  // Replying after `keyboard` has resolved would sometimes be too late.
  const reply = () => composer.listEvents('tea').reply(message('m2', 'boris', 'Yes'))
  // The timeout puts the reply in a later task, after the handlers of this keydown have run, so
  // the edit has been submitted before the reply starts.
  field.element().addEventListener('keydown', () => setTimeout(reply), { once: true })
  await userEvent.keyboard('{Enter}')
  await expect.element(field).toHaveValue('Tea and cake')
  await expect.element(page.getByTestId('reply-preview')).toHaveTextContent('Yes')
})

it('keeps what was typed into an edit as a draft if the user replies or edits another message instead', async () => {
  const { reply, 'request-edit': edit } = composer.listEvents('tea')
  await field.fill('Draft')
  edit('m1', 'Tea')
  // Nothing was typed into the edit of 'm1', so leaving it adds nothing to the draft.
  edit('m2', 'Milk')
  await field.fill('Milk and honey')
  // Asking to edit the message that is already being edited keeps what was typed, instead of
  // starting over from 'Milk'.
  edit('m2', 'Milk')
  await expect.element(field).toHaveValue('Milk and honey')
  edit('m1', 'Tea')
  await expect.element(field).toHaveValue('Tea')
  await field.fill('Tea and cake')
  reply(message('m3', 'boris', 'Yes'))
  await expect.element(page.getByTestId('reply-preview')).toHaveTextContent('Yes')
  // Edits that were left are kept in the order they were left, and all of them stand before the
  // draft that was there first.
  await expect.element(field).toHaveValue('Milk and honey\nTea and cake\nDraft')

  edit('m1', 'Tea')
  // An edit that was emptied leaves no blank line in the draft.
  await field.clear()
  reply(message('m3', 'boris', 'Yes'))
  await expect.element(field).toHaveValue('Milk and honey\nTea and cake\nDraft')
})

it('keeps an edit on disk until it has been accepted', async () => {
  const kept = () => ComposerDrafts.textsInFlight('tea')
  // Called from within the contract's answer, so its recorded return value shows what was kept at
  // the moment the command was being handled, before the composer had the result.
  const keptMeanwhile = vi.fn<() => readonly string[]>(kept)
  contract.answer('message.edit', () => {
    keptMeanwhile()
    return { messageId: 'm1' }
  })
  lists.getOrCreate('tea').insert(message('m1', 'anna', 'Tea'))
  composer.listEvents('tea')['request-edit']('m1', 'Tea')
  await field.fill('Tea and cake')
  await userEvent.keyboard('{Enter}')
  await until(() => expect(keptMeanwhile).toHaveReturnedWith(['Tea and cake']))
  await until(() => expect(kept()).toEqual([]))
})

const draftNotice = page.getByText('Your changes are kept as a draft.')
/**
 * Matches a button of a dialog by prefix, whatever its role. It suits dialogs with a single
 * button, because a click needs exactly one match.
 */
const okButton = page.getByTestId(/^confirm-dialog-button-/)

it('keeps what was typed into an edit as a draft if the message is deleted meanwhile, and says so first', async () => {
  const list = lists.getOrCreate('tea')
  list.insert(message('m1', 'anna', 'Tea'))
  await field.fill('Draft')
  composer.listEvents('tea')['request-edit']('m1', 'Tea')
  await field.fill('Tea and cake')
  list.update('m1', { isDeleted: true })
  await expect.element(draftNotice).toBeVisible()
  // The edit stays open behind the notice; the text moves to the draft once the user has
  // confirmed.
  await expect.element(page.getByTestId('edit-preview')).toBeInTheDocument()
  await okButton.click()
  await expect.element(page.getByTestId('edit-preview')).not.toBeInTheDocument()
  await expect.element(field).toHaveValue('Tea and cake\nDraft')
})

it('keeps an edit as a draft if its message was deleted after it had left the loaded list', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  // For the id 'gone' the timeline set up in open() returns a deleted message. The loaded list is
  // empty, so the deletion can be learned from there alone.
  composer.listEvents('tea')['request-edit']('gone', 'Tea')
  await field.fill('Tea and cake')
  contract.refuse('message.edit', 'denied', 1)
  await userEvent.keyboard('{Enter}')
  await until(() => expect(ComposerDrafts.draft('tea')).toBe('Tea and cake'))
  await expect.element(field).toHaveValue('Tea and cake')
  await expect.element(page.getByTestId('edit-preview')).not.toBeInTheDocument()
  await expect.element(draftNotice).toBeVisible()
  await okButton.click()
  // The dialog queue is shared between tests, so wait until it is empty before the next one
  // starts.
  await until(() => expect(confirmDialog.currentDialog.value).toBe(null))
})

it('sends no edit that changes nothing, and clears the caption of a photo that is not loaded', async () => {
  const edit = composer.listEvents('tea')['request-edit']
  edit('m1', 'Tea ')
  await expect.element(field).toHaveValue('Tea ')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByTestId('edit-preview')).not.toBeInTheDocument()
  // For the id 'photo' the timeline returns a message with a file. Emptying its text therefore
  // sends an edit with an empty text, where a message without files would be offered for deletion.
  edit('photo', 'Tea')
  await expect.element(field).toHaveValue('Tea')
  await field.clear()
  await userEvent.keyboard('{Enter}')
  await until(() => expect(sent()).toEqual([{ chat: 'tea', message: 'photo', text: '' }]))
})

it('deletes a message edited to empty text, after a confirmation', async () => {
  lists.getOrCreate('tea').insert(message('m1', 'anna', 'Tea'))
  composer.listEvents('tea')['request-edit']('m1', 'Tea')
  await expect.element(field).toHaveValue('Tea')
  // Cancel must leave the edit open, so that the second round can empty the field and submit
  // again. The command sent at the end carries no text, which tells a deletion from an edit.
  for (const answer of ['cancel', 'destructive']) {
    await field.clear()
    await userEvent.keyboard('{Enter}')
    await page.getByTestId(new RegExp(`confirm-dialog-button-${answer}`)).click()
    if (answer === 'cancel') await expect.element(page.getByTestId('edit-preview')).toBeVisible()
  }
  await until(() => expect(sent()).toEqual([{ chat: 'tea', message: 'm1' }]))
})

it('offers to send a text over the size limit as a file, and keeps the draft on Cancel', async () => {
  // Each line has 1024 characters, so the text has 1024 × 1026 = 1,050,624; in UTF-8 it takes 3070
  // × 1026 = 3,149,820 bytes. If the limit is raised above this, the dialog no longer appears and
  // the text has to grow.
  const text = `${'茶'.repeat(1023)}\n`.repeat(1026)
  ComposerDrafts.setDraft('tea', text)
  await sendButton.click()
  await page.getByTestId('text-as-file').getByRole('button', { name: 'Cancel' }).click()
  await until(() => expect(confirmDialog.currentDialog.value).toBeNull())
  // Compares first and asserts on the boolean, so that a failure does not print a million
  // characters.
  expect([ComposerDrafts.draft('tea') === text, sent()]).toEqual([true, []])
})

it('blocks sending and shows a notice until the chat is open', async () => {
  const notice = page.getByTestId('send-hold-notice')
  sendHold.value = 'Still opening'
  await field.fill('Tea')
  // The hold by itself shows nothing; the notice appears when the user tries to send.
  await expect.element(notice).not.toBeInTheDocument()
  await userEvent.keyboard('{Enter}')
  await expect.element(notice).toHaveTextContent('Still opening')
  sendHold.value = 'It failed'
  await expect.element(notice).toHaveTextContent('It failed')
  sendHold.value = undefined
  await expect.element(notice).not.toBeInTheDocument()
  // Lifting the hold does not send the text by itself; it stays in the field for the user.
  await expect.element(field).toHaveValue('Tea')
})

it('shows a text that was sent just before sending was put on hold, until it is stored', async () => {
  const answers: (() => void)[] = []
  vi.spyOn(contract.client, 'command').mockImplementation(
    () =>
      new Promise((resolve) =>
        answers.push(() => resolve({ ok: true, value: { messageId: 'm1' } })),
      ),
  )
  const held = page.getByTestId('held-text')
  await field.fill('Are you still there?')
  await userEvent.keyboard('{Enter}')
  // Wait until the command has really gone out, since the hold must begin after that and not
  // before.
  await until(() => expect(answers).toHaveLength(1))
  await expect.element(held).not.toBeInTheDocument()
  sendHold.value = 'Connecting'
  await expect.element(held).toHaveTextContent('Are you still there?')
  answers[0]!()
  await expect.element(held).not.toBeInTheDocument()
})

it('names files that wait while sending is on hold, in their chat only', async () => {
  // A placeholder until send() runs and puts the resolver of its promise here.
  let finish = () => {}
  const send = () => new Promise<void>((resolve) => (finish = resolve))
  const sending = whileSendingFiles('tea', ['photo.jpg'], send)
  sendHold.value = 'Connecting'
  const held = page.getByTestId('held-text')
  await expect.element(held).toHaveTextContent('photo.jpg')
  chat.value = 'work'
  await expect.element(held).not.toBeInTheDocument()
  chat.value = 'tea'
  await expect.element(held).toBeVisible()
  finish()
  await sending
  await expect.element(held).not.toBeInTheDocument()
})

it('sends a typing indicator on input, but not when a draft is restored', async () => {
  const told = vi.spyOn(activityService, 'sendActivity')
  const ended = vi.spyOn(activityService, 'sendStop')
  ComposerDrafts.setDraft('work', 'Draft')
  chat.value = 'work'
  await expect.element(field).toHaveValue('Draft')
  // Restoring a draft changes the field without any input by the user, so it must not count as
  // typing.
  expect(told).not.toHaveBeenCalled()
  await field.click()
  await userEvent.keyboard('s')
  expect(told.mock.calls).toEqual([['work', 'typing']])
  await field.clear()
  expect(ended).toHaveBeenLastCalledWith('work', 'typing')
})

it('does not open or close the on-screen keyboard when switching chats or sending', async () => {
  // The composer was mounted as on a desktop, where it takes the focus.
  await expect.element(field).toHaveFocus()
  // The field took the focus on mounting, before the media queries were faked, so it has to be
  // given up by hand.
  field.element().blur()
  // From here on every media query matches, which makes the composer behave as on a touch device,
  // where focusing the field would open the keyboard.
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList)
  const isFocused = () => document.activeElement === field.element()
  // One chat restores an edit and the other a draft, so both ways of filling the field are tried.
  ComposerDrafts.setEditing('work', { messageId: 'm1', text: 'Old' })
  ComposerDrafts.setDraft('tea', 'Tea')
  chat.value = 'work'
  await expect.element(field).toHaveValue('Old')
  chat.value = 'tea'
  await expect.element(field).toHaveValue('Tea')
  await sendButton.click()
  await expect.element(field).toHaveValue('')
  expect(isFocused()).toBe(false)

  // fill() focuses the field, as a user who is typing would have it. Neither the click on Send nor
  // the one on the record button may take that focus away.
  await field.fill('Coffee')
  await sendButton.click()
  await expect.element(field).toHaveValue('')
  await page.getByTestId('mic-button').click()
  expect(isFocused()).toBe(true)
})

it('does not take the second click of a double click on "Send" for a press on the record button', async () => {
  await field.fill('Tea')
  // The first click empties the field, and the record button then takes the place of the send
  // button under the pointer.
  await sendButton.dblClick()
  const recordButton = page.getByTestId('mic-button')
  await expect.element(recordButton).toHaveAttribute('data-record-mode', 'voice')
  expect(sent()).toEqual([{ chat: 'tea', text: 'Tea' }])
})

it('lets the user write while the browser asks whether the microphone may be used', async () => {
  // With the permission state unknown, the composer has to ask for the microphone itself. The
  // promise below never settles, like a prompt that nobody answers.
  vi.spyOn(navigator.permissions, 'query').mockRejectedValue(new Error('unknown'))
  const ask = vi
    .spyOn(navigator.mediaDevices, 'getUserMedia')
    .mockReturnValue(new Promise(() => {}))
  const recordButton = page.getByTestId('mic-button').element()
  if (recordButton instanceof HTMLElement) recordButton.focus()
  await userEvent.keyboard('{Enter}')
  await until(() => expect(ask).toHaveBeenCalled())
  await field.click()
  await userEvent.keyboard('Tea{Enter}')
  expect(sent()).toEqual([{ chat: 'tea', text: 'Tea' }])
})

it('sends the detected format, except once after the chip was switched off', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const chip = page.getByTestId('composer-format-chip')
  await field.fill('**Tea**')
  // Switching off lasts for one message. The refusal brings the text back with the chip still off,
  // so the retry goes out without a format; the next message has the detected one again.
  await chip.click()
  contract.refuse('send', 'denied', 1)
  await userEvent.keyboard('{Enter}')
  await until(() => expect(toast()).toContain('not sent'))
  await expect.element(field).toHaveValue('**Tea**')
  await expect.element(chip).toHaveAttribute('aria-pressed', 'false')
  await userEvent.keyboard('{Enter}**Tea**{Enter}')
  await until(() =>
    expect(sent().slice(1)).toEqual([
      { chat: 'tea', text: '**Tea**' },
      { chat: 'tea', text: '**Tea**', format: 'md' },
    ]),
  )
})

it('opens the full editor once for an overflowing text, and keeps caret and undo history', async () => {
  const head = page.getByTestId('composer-head')
  const text = 'Tea\n'.repeat(20)
  await field.fill(text)
  await expect.element(head).toBeVisible()
  // After fill() the caret is on the empty line below the 20 lines. ArrowUp moves it to the start
  // of the 20th, Enter breaks the line there instead of sending, and Escape closes the editor.
  await userEvent.keyboard('{ArrowUp}{Enter}{Escape}')
  await expect.element(head).not.toBeInTheDocument()
  await userEvent.keyboard('!')
  await expect.element(head).not.toBeInTheDocument()
  await page.getByTestId('composer-open').click()
  await userEvent.keyboard('?')
  // 19 untouched lines, the empty one made by Enter, then '!' typed in the small field and '?' in
  // the editor, before the last 'Tea'. The caret has thus survived both closing and opening.
  await expect.element(field).toHaveValue(`${'Tea\n'.repeat(19)}\n!?Tea\n`)
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.element(field).not.toHaveValue(expect.stringContaining('?'))
  expect(sent()).toEqual([])
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  await expect.element(head).not.toBeInTheDocument()
  expect(sent()).toHaveLength(1)
})

it('adds text typed or pasted outside the field to the draft, unless a dialog is open', async () => {
  await expect.element(field).toHaveFocus()
  const typeOutside = (keys: string) => {
    field.element().blur()
    return userEvent.keyboard(keys)
  }
  // The leading space is dropped because the draft is still empty; the space typed next is kept,
  // as it follows 'Tea'.
  await typeOutside(' Tea')
  await typeOutside(' ')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'for two')
  document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  await expect.element(field).toHaveValue('Tea for two')

  // An empty edit asks for confirmation first. The call is not awaited, since the dialog has yet
  // to be answered below.
  void composer.events['edit-submit']('m1', '')
  const cancel = page.getByTestId(/confirm-dialog-button-cancel/)
  await expect.element(cancel).toBeVisible()
  await typeOutside('x')
  expect(ComposerDrafts.draft('tea')).toBe('Tea for two')
  await cancel.click()
  await expect.element(page.getByTestId('edit-preview')).toBeVisible()
})

it.each([true, false])(
  'grows the composer with its text (field-sizing supported: %s)',
  async (does) => {
    // The composer is already mounted, so this affects only the checks it makes from here on.
    vi.spyOn(CSS, 'supports').mockReturnValue(does)
    const shown = field.element() as HTMLTextAreaElement
    const height = () => shown.parentElement!.offsetHeight
    const heights = [height()]
    for (const lines of [3, 30]) {
      await field.fill('Tea\n'.repeat(lines))
      if (lines === 30) await userEvent.keyboard('{Escape}') // Closes the full editor.
      heights.push(height())
    }
    // In pixels: one row gives 44. Three lines and the empty one after them give 110, so a further
    // row adds 22. 31 rows would need 704, but growth stops at 176 and the rest scrolls.
    expect(heights).toEqual([44, 110, 176])
    shown.scrollTo(0, 9999)
    expect(shown.scrollTop).toBeGreaterThan(400)
    await userEvent.keyboard('{Enter}')
    await until(() => expect(height()).toBe(44))
  },
)
