import { sha256 } from '@noble/hashes/sha2.js'
import {
  isNewSyncEnvelope,
  rejected,
  senderCheckClassOf,
  suspicious,
  TrustLevel,
  verified,
} from '../codes'
import { verifyDidOwnership } from '../crypto/did'
import { base64ToUint8Array, bytesToHex, hexToBytes, utf8 } from '../encoding'
import { chatBindingHolds, isSelfKeyedEnvelope, transportBindingHolds } from '../events/envelope'
import { errorMessageOf } from '@/base/errors'
import { keyAnnouncedAtMs, JournalSenderKeyResolver } from './sender-keys'
import type { SenderKey, SenderKeyResolver } from './sender-keys'
import { envelopeSigner } from '../crypto/signatures'
import type { ProtocolEvent, IntroductionProvider, TransportEnvelope, TrustVerdict } from '../types'

export interface VerificationOptions {
  /** Applies the relaxed signature rules for sync frames and file chunks. */
  skipEphemeral?: boolean
  /** True if the event came from an authenticated decryption. */
  wasEncrypted?: boolean
}

/** Verifies an incoming event's signature and its binding to the chat and envelope. */
export class SignatureVerifier {
  constructor(
    readonly introProvider: IntroductionProvider,
    readonly resolver: SenderKeyResolver = new JournalSenderKeyResolver(introProvider),
  ) {}

  /** Returns a verdict on the event. Never throws; errors become a "rejected" verdict. */
  async verify(
    event: ProtocolEvent,
    transport: TransportEnvelope,
    options: VerificationOptions = {},
  ): Promise<TrustVerdict> {
    if (!chatBindingHolds(event, transport.c))
      return rejected('Event is bound to another chat or carries no binding it must carry')
    if (!transportBindingHolds(event, transport))
      return rejected('Signed time or id does not match the transport')

    const isSelfKeyed = isSelfKeyedEnvelope(event)
    try {
      if (isSelfKeyed) return await this.judgeSelfKeyed(event, transport)
      return await this.judge(event, transport, options)
    } catch (error) {
      console.error('[SignatureVerifier] Verification error:', error)
      const otherwise = isSelfKeyed ? 'Self-keyed verification error' : 'Verification error'
      return rejected(errorMessageOf(error) ?? otherwise)
    }
  }

  async getPublicKey(chatId: string, did: string, event?: ProtocolEvent): Promise<string | null> {
    return (await this.resolver.resolve(chatId, did, event))?.hotPublicKey ?? null
  }

  invalidateChat = (chatId: string): void => this.resolver.invalidate?.(chatId)
  invalidateDid = (chatId: string, did: string): void => this.resolver.invalidate?.(chatId, did)
  clearCache = (): void => this.resolver.clear?.()
  preloadKeys = async (chatId: string): Promise<void> => this.resolver.preload?.(chatId)
  getCacheStats = () => this.resolver.stats?.() ?? { chats: 0, totalKeys: 0 }

  private async judgeSelfKeyed(
    event: ProtocolEvent,
    { c, ts }: TransportEnvelope,
  ): Promise<TrustVerdict> {
    const { S: did, sig, pk, cpk, cps } = event
    if (!sig) return rejected('Self-keyed event has no signature')
    if (typeof pk !== 'string' || !pk) return rejected('Self-keyed event carries no pk')

    const { valid, error } = await envelopeSigner.verify(event, pk)
    if (!valid)
      return rejected(error ?? 'Self-keyed signature mismatch', {
        verifyingKey: keyFingerprint(pk),
      })

    if (typeof cpk === 'string' && typeof cps === 'string')
      return (await verifyDidOwnership(did, pk, { coldPublicKey: cpk, signature: cps }))
        ? verified('Signed by its own key, DID ownership proven')
        : rejected('DID ownership proof does not hold')

    return (await this.resolver.keysAt(c, did, ts)).includes(pk)
      ? verified('Signed by the key of its seat')
      : suspicious('Signed by its own key, DID ownership not proven yet')
  }

  private async judge(
    event: ProtocolEvent,
    transport: TransportEnvelope,
    { skipEphemeral = false, wasEncrypted = false }: VerificationOptions,
  ): Promise<TrustVerdict> {
    const checkClass = skipEphemeral ? senderCheckClassOf(event) : 'seated'
    // Readers of an unencrypted channel may request its files without a seat. In encrypted chats, a
    // signature is required.
    if (checkClass === 'unsigned' && !wasEncrypted)
      return verified('Blob protocol event, signature check skipped')

    const isDeferred = checkClass === 'deferred'
    if (!event.sig) return isDeferred ? unsignedSync(wasEncrypted) : rejected(NO_SIGNATURE)

    const key = await this.resolver.resolve(transport.c, event.S)
    if (!key)
      return isDeferred ? syncOfUnknown(wasEncrypted) : suspicious(`Unknown sender: ${event.S}`)

    const verdict = await this.judgeSignature(event, transport, key)
    // A sync frame may be signed with the very key whose rotation event it brings. Letting it pass
    // grants no more than leaving the signature out would.
    const mayBringKey = isDeferred && wasEncrypted && isNewSyncEnvelope(event)
    return mayBringKey && verdict.level === TrustLevel.REJECTED ? syncOfUnknown(true) : verdict
  }

  private async judgeSignature(
    event: ProtocolEvent,
    { c, ts }: TransportEnvelope,
    key: SenderKey,
  ): Promise<TrustVerdict> {
    const { valid, error } = await envelopeSigner.verify(event, key.hotPublicKey)
    if (valid) return verified()

    // Look up earlier keys in the log only now, because most events do not need them.
    for (const earlier of await this.resolver.keysAt(c, event.S, ts)) {
      if (earlier === key.hotPublicKey) continue
      if ((await envelopeSigner.verify(event, earlier)).valid) return verified()
    }
    return rejected(error ?? 'Signature verification failed', {
      verifyingKey: keyFingerprint(key.hotPublicKey),
      ...(keyAnnouncedAtMs(key) > Math.floor(ts / 1000) && { keyAnnouncedAfterEvent: true }),
    })
  }
}

const NO_SIGNATURE = 'Envelope has no signature'

const unsignedSync = (wasEncrypted: boolean): TrustVerdict =>
  wasEncrypted
    ? verified('Sync event authenticated via AES-GCM decryption')
    : rejected('Unsigned sync event in unencrypted channel')

const syncOfUnknown = (wasEncrypted: boolean): TrustVerdict =>
  verified(
    wasEncrypted
      ? 'Sync bootstrap — sender key not yet known; history gate re-verifies'
      : 'Public channel sync bootstrap — events verified individually',
  )

/** Returns a short hash of a key, for log messages. */
export const keyFingerprint = (key: string): string =>
  key ? bytesToHex(sha256(keyBytes(key)).subarray(0, 6)) : 'нет'

/** Decodes a key from hex or base64. Any other text is taken as it is. */
function keyBytes(key: string): Uint8Array {
  if (/^([0-9a-f]{2})+$/i.test(key)) return hexToBytes(key)
  try {
    return base64ToUint8Array(key)
  } catch {
    return utf8(key)
  }
}
