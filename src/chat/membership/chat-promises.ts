import { CHAT_FEATURE_KEYS, featureFieldsForm, featureFlagsFrom } from '@/protocol/events/genesis'

export type ChatFeature = (typeof CHAT_FEATURE_KEYS)[number]

/**
 * The features (reactions, read receipts) that the creator permanently enabled or disabled in the
 * genesis.
 */
export type ChatPromises =
  | ({ known: true } & Record<ChatFeature, boolean>)
  | { known: false; reason: string }

/**
 * Whether a chat allows a feature. "wait" means that its genesis is missing or its feature flags
 * are unreadable.
 */
export type PromiseVerdict = 'allow' | 'deny' | 'wait'

export const chatPromisesOf = ({ ft }: Record<string, unknown>): ChatPromises =>
  featureFieldsForm(ft) === 'malformed'
    ? { known: false, reason: 'ft-malformed' }
    : { known: true, ...featureFlagsFrom(ft) }

export function promiseDecision(promises: ChatPromises, feature: ChatFeature): PromiseVerdict {
  if (!promises.known) return 'wait'
  return promises[feature] ? 'allow' : 'deny'
}

const FEATURE_NAMES: Record<ChatFeature, string> = {
  reactions: 'Реакции',
  readReceipts: 'Квитанции прочтения',
}

/**
 * Thrown for a reaction or read receipt in a chat that disables the feature, or whose genesis is
 * not known yet.
 */
export class ChatPromiseRefusal extends Error {
  override readonly name = 'ChatPromiseRefusal'
  readonly code: 'denied' | 'not-ready'

  constructor(verdict: Exclude<PromiseVerdict, 'allow'>, feature: ChatFeature, chatId: string) {
    const chat = chatId.slice(-12)
    super(
      verdict === 'deny'
        ? `${FEATURE_NAMES[feature]} в этом чате выключены его создателем (${chat})`
        : `Обещания чата ${chat} ещё неизвестны: genesis не разобран`,
    )
    this.code = verdict === 'deny' ? 'denied' : 'not-ready'
  }
}
