import { shallowRef } from 'vue'
import type { CommandAnswer } from '@/client/contract/types'
import { caughtWords, type Translate } from '@/locales/refusal-words'

export interface ShownLink {
  url: string
  /** How the chat's key travels in it: a text key. */
  method: 'invite.encryption_open'
  /** Address of the QR code; null when it could not be drawn. */
  qrCode?: string | null
}

export interface InviteCalls {
  createInvite(params: { chat: string }): Promise<CommandAnswer<{ url: string }>>
  drawCode(text: string): Promise<string>
  /** Whether the text was really copied. */
  copy(text: string): Promise<boolean>
  tell(message: string, how: 'success' | 'danger'): void
}

/** The link that the dialog makes for its chat, one run of the dialog after the other. */
export function useInviteLink(t: Translate, calls: InviteCalls) {
  const link = shallowRef<ShownLink | null>(null)
  const isBusy = shallowRef(false)
  let run = 0

  /** What an earlier run still brings is dropped: its link leads into another chat. */
  function begin(): void {
    run++
    link.value = null
    isBusy.value = false
  }

  async function generate(chat: string): Promise<void> {
    if (isBusy.value) return
    const own = run
    const isOver = () => own !== run
    isBusy.value = true
    try {
      const answer = await calls.createInvite({ chat })
      if (isOver()) return
      if (!answer.ok) throw new Error(answer.message)
      const made: ShownLink = { url: answer.value.url, method: 'invite.encryption_open' }
      link.value = made
      const qrCode = await drawn(made.url)
      if (isOver()) return
      link.value = { ...made, qrCode }
      if ((await calls.copy(made.url)) && !isOver()) calls.tell(t('invite.toast_copied'), 'success')
    } catch (error) {
      if (!isOver()) calls.tell(caughtWords(error, t, 'invite.toast_failed'), 'danger')
    } finally {
      if (!isOver()) isBusy.value = false
    }
  }

  async function drawn(url: string): Promise<string | null> {
    try {
      return await calls.drawCode(url)
    } catch (error) {
      console.warn('[InviteModal] The link goes without a QR code:', error)
      return null
    }
  }

  return { link, isBusy, begin, generate }
}
