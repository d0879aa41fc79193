import { shallowRef } from 'vue'
import { omitNullish } from '@/base/values'
import type { CommandAnswer, CommandParams } from '@/client/contract/types'
import type { PoolHints } from '@/invites/link'
import { caughtWords, type Translate } from '@/locales/refusal-words'
import type { InviteKind } from './invite-kinds'

export interface Recipient {
  did: string
  /** The name that the chat's members get. */
  name?: string | undefined
  /** The name on the user's own screens, which may be a nickname. */
  label?: string | undefined
  /** A pasted business card. It holds the key that the invite is encrypted to. */
  card?: string
}

/** What the user asked for in the invite dialog. */
export interface InviteOrder {
  chat: string
  kind: InviteKind
  password?: string
  recipient?: Recipient | undefined
  expiresInHours?: number | undefined
  poolHints?: PoolHints | undefined
}

/** A link, and the order that it was generated for. The form may have changed since. */
export interface GeneratedLink extends InviteOrder {
  url: string
  /** Image URL of the QR code. Null if generating it failed. Only an open link gets one. */
  qrCode?: string | null
}

export interface InviteLinkDeps {
  /** Adds the owner of a business card to the contacts. Resolves with the reason if that failed. */
  addContactByCard(card: string): Promise<string | undefined>
  createInvite(params: CommandParams['invite.create']): Promise<CommandAnswer<{ url: string }>>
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

  async function generate(order: InviteOrder): Promise<void> {
    if (isBusy.value) return
    const own = run
    const isStale = () => own !== run
    isBusy.value = true
    try {
      const card = order.recipient?.card
      const problem = card && (await deps.addContactByCard(card))
      if (isStale()) return
      if (problem) return deps.notify(problem, 'danger')
      const answer = await deps.createInvite(paramsOf(order))
      if (isStale()) return
      if (!answer.ok && answer.code === 'unknown-recipient')
        return deps.notify(t('invite.toast_key_unknown'), 'danger')
      if (!answer.ok) throw new Error(answer.message)
      const made: GeneratedLink = { ...order, url: answer.value.url }
      link.value = made
      if (order.kind === 'open') {
        const qrCode = await tryDrawCode(made.url)
        if (isStale()) return
        link.value = { ...made, qrCode }
      }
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

/**
 * Whether a link has the protection that the form shows now, and is for the same person. Otherwise the user
 * would take it for the one that the form describes, and pass it on.
 */
export function isLinkFor(
  link: GeneratedLink,
  { kind, password, recipient }: Pick<InviteOrder, 'kind' | 'password' | 'recipient'>,
): boolean {
  if (link.kind !== kind) return false
  if (kind === 'password') return link.password === password
  return !link.recipient || !recipient || link.recipient.did === recipient.did
}

function paramsOf(order: InviteOrder): CommandParams['invite.create'] {
  const { chat, kind, password, recipient, expiresInHours, poolHints } = order
  const options = omitNullish({ expiresInHours: expiresInHours || undefined, poolHints })
  if (kind === 'open') return { chat, ...options }
  if (kind === 'password') return { chat, password: password!, ...options }
  const { did, name } = recipient!
  return { chat, personalFor: did, ...omitNullish({ personalName: name }), ...options }
}
