/*
 * Mounts the real notice card in a browser page and checks how it appears and goes. The tests show
 * cards through the shared `inAppNotice` and steer them through two other pieces of shared state,
 * the focus of the composer and the list of visible chats. Because that state outlives a test,
 * cards are dismissed and the visible chats cleared when a test finishes.
 */
import { createApp, h } from 'vue'
import { expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { composerFocus } from '@/shell/notices/composer-focus'
import { inAppNotice } from '@/shell/notices/in-app-notice'
import InAppNotice from '@/shell/notices/InAppNotice.vue'
import { visibleChats } from '@/stores/panes'

/** Shows a card that stays: on a busy machine, a click can take longer than a card is shown. */
function showLasting(notice: Parameters<typeof inAppNotice.show>[0]): void {
  // Just the timeout started while the card is being shown gets a fake clock, which nobody
  // advances afterwards. Everything later in the test runs on real timers.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  inAppNotice.show(notice)
  vi.useRealTimers()
  onTestFinished(() => inAppNotice.dismiss(notice.chatId))
}

it('lets the press through that ends the writing and thereby brings a card', async () => {
  const goBack = vi.fn()
  const { set } = composerFocus
  const app = createApp(() => [
    h(
      'button',
      { onClick: goBack, style: 'position: fixed; inset: 0 0 auto; height: 40px' },
      'Back',
    ),
    h('input', { onFocus: () => set(true), onBlur: () => set(false), style: 'margin-top: 90px' }),
    h(InAppNotice),
  ])
  app.mount(document.body.appendChild(document.createElement('main')))
  await userEvent.click(page.getByRole('textbox'))
  const notice = { chatId: 'tea', chatName: 'Tea', senderName: 'Anna', preview: 'Hi', key: 'm1' }
  showLasting(notice)
  // The press takes the focus from the input, which brings the card while the click is still under
  // way. The click must reach the button all the same.
  await userEvent.click(page.getByText('Back'))
  await expect.element(page.getByText('Anna')).toBeVisible()
  expect(goBack).toHaveBeenCalledOnce()
  app.unmount()
})

it('names the other person of a direct chat once, and goes when that chat is opened', async () => {
  const app = createApp(InAppNotice)
  app.mount(document.body.appendChild(document.createElement('main')))
  // Chat and sender share a name. A card that printed both would give `getByText` two matches, and
  // the check below would fail.
  const notice = { chatId: 'vera', chatName: 'Vera', senderName: 'Vera', preview: 'Hi', key: 'm2' }
  showLasting(notice)
  await expect.element(page.getByText('Vera')).toBeVisible()
  visibleChats.set(['vera'])
  onTestFinished(visibleChats.clear)
  await expect.element(page.getByText('Vera')).not.toBeInTheDocument()
  app.unmount()
})
