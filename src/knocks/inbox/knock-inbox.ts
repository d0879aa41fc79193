import { omitNullish } from '@/base/values'
import type { KnockKey, MailboxRules } from '@/chat/ports'
import { isCardPass } from '@/protocol/contact/cards'
import {
  CHATKEY_ASK_KIND,
  CHATKEY_GIVE_KIND,
  DIRECT_REQUEST_KIND,
} from '@/protocol/contact/knock-messages'
import { isKnockTransport, type KnockEnvelope, openSealedKnock } from '@/protocol/contact/knocks'
import { computeMailboxChatId } from '@/protocol/crypto/vault-keys'
import { hasNonEmptyStrings } from '@/protocol/encoding'
import { readName } from '@/protocol/events/event-to-message'
import type { TransportEnvelope } from '@/protocol/types'
import { type ChatDatabase, db as pageDatabase } from '@/storage/database'
import { accountTimeNow } from '@/storage/messages/relay-clock'
import type { KnockRecord } from '@/storage/schema'
import { KNOCK_CONTENT_MAX_BYTES, knockContentBytes } from '../send-knock'
import { storeKnock, sweepExpiredKnocks } from './knock-rows'

/** The largest encrypted knock that we try to open, in characters. */
export const KNOCK_SEALED_MAX_BYTES = 16_384
export const KNOCK_SWEEP_INTERVAL_MS = 3_600_000
/** Knocks meant for the engine. They are stored only if it cannot handle them yet. */
const KNOCK_PROTOCOL_KINDS: readonly string[] = [CHATKEY_ASK_KIND, CHATKEY_GIVE_KIND]

type OptionalRule = 'otherKeys' | 'isPersonBlocked' | 'refuseBlocked' | 'onProtocolKnock'

export type KnockInboxDeps = Omit<MailboxRules, OptionalRule> &
  Partial<Pick<MailboxRules, OptionalRule>>

/** Checks the knocks that arrive at our mailbox, and keeps the valid ones until they are answered. */
export class KnockInbox {
  #deps: KnockInboxDeps | null = null
  #mailboxChatId = ''
  #sweptAt = 0

  constructor(private readonly db: ChatDatabase) {}

  /** Empty while the inbox is closed. */
  get mailboxChatId(): string {
    return this.#mailboxChatId
  }

  /** Starts accepting knocks under these rules, or stops if they are null. */
  configure(deps: KnockInboxDeps | null): string {
    this.#deps = deps
    this.#mailboxChatId = deps ? computeMailboxChatId(deps.mailboxPublicKey) : ''
    if (deps)
      this.sweepExpired().catch((error: unknown) =>
        console.warn('[KnockInbox] Expired knocks were not deleted:', error),
      )
    return this.#mailboxChatId
  }

  isForUs(frame: TransportEnvelope): boolean {
    return (
      Boolean(this.#mailboxChatId) && isKnockTransport(frame) && frame.c === this.#mailboxChatId
    )
  }

  /** Returns the stored row, or null if the knock was dropped or handled by the engine. */
  async accept(frame: TransportEnvelope): Promise<KnockRecord | null> {
    const deps = this.#deps
    if (!deps || !this.isForUs(frame)) return null
    const mailboxChatId = this.#mailboxChatId
    const knock = await this.#open(frame, deps)
    if (!knock || !(await this.#isWanted(knock, deps))) return null

    const now = Date.now()
    if (now - this.#sweptAt > KNOCK_SWEEP_INTERVAL_MS) await this.sweepExpired(now)
    const { m: content } = knock
    return storeKnock(this.db, {
      id: `sig:${knock.sig}`,
      mailboxChatId,
      senderDid: knock.S,
      senderHotPublicKey: knock.pk,
      recipientHotPublicKey: knock.to,
      ...(hasNonEmptyStrings(content, ['name']) &&
        omitNullish({ senderName: readName(content.name) })),
      kind: content.kind,
      content,
      receivedAt: new Date(now),
    })
  }

  /** Decrypts and verifies a knock. Returns null if it is invalid or too large. */
  async #open(frame: TransportEnvelope, deps: KnockInboxDeps): Promise<KnockEnvelope | null> {
    const drop = (reason: string) => {
      console.warn(`[KnockInbox] Knock dropped: ${reason}`)
      return null
    }
    // Check this before decrypting, so that large junk costs nothing.
    if (frame.e.length > KNOCK_SEALED_MAX_BYTES)
      return drop(`${frame.e.length} characters of ${KNOCK_SEALED_MAX_BYTES}`)
    const mailboxChatId = this.#mailboxChatId
    const nowMicros = accountTimeNow()
    const open = (key: KnockKey) => openSealedKnock(frame, { ...key, mailboxChatId, nowMicros })
    let opened = await open(deps)
    const isForOtherKey = () => !opened.ok && opened.reason === 'not_for_me'
    const others = (isForOtherKey() && (await deps.otherKeys?.())) || []
    for (const key of others) {
      opened = await open(key)
      if (!isForOtherKey()) break
    }
    if (!opened.ok) return drop(opened.reason)
    const size = knockContentBytes(opened.knock.m)
    return size > KNOCK_CONTENT_MAX_BYTES
      ? drop(`${size} bytes of ${KNOCK_CONTENT_MAX_BYTES}`)
      : opened.knock
  }

  /** Whether the knock is for the user, and its sender may knock. */
  async #isWanted({ S: did, pk, to, m }: KnockEnvelope, deps: KnockInboxDeps): Promise<boolean> {
    if (await deps.isPersonBlocked?.(did)) {
      console.log(`[KnockInbox] Knock of a blocked person dropped: ${did.slice(-12)}`)
      // The current identity answers. It must not do so for another one.
      const isForCurrent = to === deps.hotPublicKey
      if (isForCurrent && hasNonEmptyStrings(m, ['replyTo'])) await this.#refuse(did, m.replyTo, pk)
      return false
    }
    if (KNOCK_PROTOCOL_KINDS.includes(m.kind) && (await deps.onProtocolKnock?.(m.kind, did, m)))
      return false
    if (m.kind !== DIRECT_REQUEST_KIND || deps.strangersMayKnock() || (await deps.isKnown(did)))
      return true
    if ('pass' in m && (await isCardPass(m.pass, to))) return true
    console.log(`[KnockInbox] Knock of a stranger dropped, as the user chose: ${did.slice(-12)}`)
    return false
  }

  async #refuse(did: string, replyTo: string, hotPublicKey: string): Promise<void> {
    try {
      await this.#deps?.refuseBlocked?.(did, replyTo, hotPublicKey)
    } catch (error) {
      console.warn('[KnockInbox] The refusal was not sent:', error)
    }
  }

  /** Deletes expired rows and returns their number. */
  sweepExpired(now = Date.now()): Promise<number> {
    this.#sweptAt = now
    return sweepExpiredKnocks(this.db, now)
  }
}

/** The page's own inbox. */
export const knockInbox = new KnockInbox(pageDatabase)
