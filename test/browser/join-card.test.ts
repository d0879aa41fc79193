/*
 * Mounts the card for joining a chat and changes its reactive props step by step, as a join would
 * go: the invite is read, the keys are locked for a while, the invite is there, the chat opens.
 * After each step it checks the status text and which buttons can be pressed.
 */
import { IonApp, IonicVue } from '@ionic/vue'
import { createApp, h, reactive } from 'vue'
import { expect, it, onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import type { InviteDescription } from '@/client/contract/types'
import { i18n } from '@/locales'
import JoinChatCard from '@/views/joining/JoinChatCard.vue'
import { fakeStores } from '../support/fakes/stores'

it('says for how long a new user cannot join because the invite is read, and lets the user cancel a join that takes long', async () => {
  const card = reactive({
    hasAvatars: false,
    identityPending: false,
    selectedAvatar: null,
    userName: 'Boris',
    inviteData: null as InviteDescription | null,
    linkChatName: 'Tea',
    linkInviter: null,
    inviteLoading: false,
    awaitsKeys: false,
    isJoining: false,
    inviteError: '',
    invitePassword: '',
    needsInvitePassword: false,
    busy: false,
    lockPassword: '',
  })
  const app = createApp(() => h(IonApp, () => h(JoinChatCard, card)))
  app.use(fakeStores().pinia).use(IonicVue, { mode: 'ios' }).use(i18n)
  app.mount(document.body.appendChild(document.createElement('main')))
  onTestFinished(() => app.unmount())
  const reading = page.getByTestId('invite-loading')
  const join = page.getByTestId('join-chat-button')

  await expect.element(join).toBeDisabled()
  await expect.element(reading).toHaveTextContent('Decrypting invite')
  // The invite is still unread, but the reason for the wait has changed, and the text has to
  // follow.
  card.awaitsKeys = true
  await expect.element(reading).toHaveTextContent('Keys are locked')
  card.awaitsKeys = false
  card.inviteData = { personal: false, needsPassword: false, carriesKeys: true, chatId: 'tea' }
  await expect.element(join).toBeEnabled()
  // Once the invite has been read, the status line goes and the button takes its place as the next
  // step.
  await expect.element(reading).not.toBeInTheDocument()

  // `inviteLoading` is true again, now during the join. The text must speak of opening the chat,
  // not of reading the invite, and the button for leaving has to stay usable.
  Object.assign(card, { inviteLoading: true, isJoining: true, busy: true })
  await expect.element(reading).toHaveTextContent('Opening the chat')
  await expect.element(join).toBeDisabled()
  await expect.element(page.getByTestId('leave-invite-button')).toBeEnabled()
})
