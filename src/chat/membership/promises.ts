import { CHAT_FEATURE_KEYS, featureFieldsForm, featureFlagsFrom } from '@/protocol/events/genesis'

export type ChatFeature = (typeof CHAT_FEATURE_KEYS)[number]

/** What the founder promised for good. */
export type ChatPromises =
  | ({ known: true } & Record<ChatFeature, boolean>)
  | { known: false; reason: string }

/** "wait": the genesis is not known yet, or tells nothing that can be read. */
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

/** A signal that its chat does not allow, or not yet. */
export class ChatPromiseRefusal extends Error {
  override readonly name = 'ChatPromiseRefusal'

  constructor(
    readonly verdict: Exclude<PromiseVerdict, 'allow'>,
    feature: ChatFeature,
    chatId: string,
  ) {
    const chat = chatId.slice(-12)
    super(
      verdict === 'deny'
        ? `${FEATURE_NAMES[feature]} в этом чате выключены его создателем (${chat})`
        : `Обещания чата ${chat} ещё неизвестны: genesis не разобран`,
    )
  }
}
