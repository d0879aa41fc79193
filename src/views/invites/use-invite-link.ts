import { shallowRef } from 'vue'
import type { CommandAnswer } from '@/client/contract/types'
import { caughtWords, type Translate } from '@/locales/refusal-words'

export interface GeneratedLink {
  url: string
  /** Translation key that describes how the link protects the chat key. */
  method: 'invite.encryption_open'
  /** Image URL of the QR code. Null if generating it failed. */
  qrCode?: string | null
}

export interface InviteLinkDeps {
  createInvite(params: { chat: string }): Promise<CommandAnswer<{ url: string }>>
  drawCode(text: string): Promise<string>
  /** Resolves with true if the text was copied to the clipboard. */
  copy(text: string): Promise<boolean>
  notify(message: string, how: 'success' | 'danger'): void
}

/** Generates an invite link and its QR code for the invite dialog, and copies the link. */
export function useInviteLink(t: Translate, deps: InviteLinkDeps) {
  const link = shallowRef<GeneratedLink | null>(null)
  const isBusy = shallowRef(false)
  let run = 0

  /** Resets the state and ignores pending results, whose link could belong to another chat. */
  function begin(): void {
    run++
    link.value = null
    isBusy.value = false
  }

  async function generate(chat: string): Promise<void> {
    if (isBusy.value) return
    const own = run
    const isStale = () => own !== run
    isBusy.value = true
    try {
      const answer = await deps.createInvite({ chat })
      if (isStale()) return
      if (!answer.ok) throw new Error(answer.message)
      const made: GeneratedLink = { url: answer.value.url, method: 'invite.encryption_open' }
      link.value = made
      const qrCode = await tryDrawCode(made.url)
      if (isStale()) return
      link.value = { ...made, qrCode }
      if ((await deps.copy(made.url)) && !isStale())
        deps.notify(t('invite.toast_copied'), 'success')
    } catch (error) {
      if (!isStale()) deps.notify(caughtWords(error, t, 'invite.toast_failed'), 'danger')
    } finally {
      if (!isStale()) isBusy.value = false
    }
  }

  async function tryDrawCode(url: string): Promise<string | null> {
    try {
      return await deps.drawCode(url)
    } catch (error) {
      console.warn('[InviteModal] The link goes without a QR code:', error)
      return null
    }
  }

  return { link, isBusy, begin, generate }
}
